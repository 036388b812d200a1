/** How the person last acted. What opens or closes by the mouse marks no entry and leaves no ring behind. */
let isByPointer = true;
let writtenAt = -Infinity;
let pressedAt = -Infinity;
let letters = 0;
/** When and where the last letter has arrived, by whichever way it came. */
let lastText: { at: number; element: Element | null } = { at: -Infinity, element: null };

/** Longer than between two words, also for those who look for their letters. */
const PAUSE_MS = 700;
/** How long somebody looks for the next word, and not for something else to do. */
const SENTENCE_MS = 10_000;
/** How long after a press something still answers it: it is there by then, or the person does something else. */
const ANSWER_MS = 3_000;

/** Fields for text. A grid has one for its keys, too, while nobody writes in it. */
const TEXT =
  "textarea:not([data-editing=false]), [contenteditable]:not([contenteditable=false]), input:not([type=button], [type=checkbox], [type=radio], [type=range])";
const NO_LETTER = /^(Enter|Escape|Tab|F\d+)$/;
const HELD_WITH_OTHERS = ["Shift", "Control", "Alt", "AltGraph", "Meta", "CapsLock"];

export const wasPointerUsedLast = (): boolean => isByPointer;

/** Whether the person is in the middle of a sentence: what takes the keyboard now takes its letters, too. */
export const isWriting = (): boolean => writtenAt > pressedAt && performance.now() - writtenAt < PAUSE_MS;

/** Whether the person is at a sentence in such an element, though it may have lost the keyboard, or gone. */
export const isWritingIn = (selector: string): boolean =>
  lastText.at >= pressedAt &&
  performance.now() - lastText.at < SENTENCE_MS &&
  Boolean(lastText.element?.closest(selector));

/** What opens now is nothing that the person has pressed a button or a key for. */
export const opensUnasked = (): boolean =>
  writtenAt > pressedAt || (pressedAt > 0 && performance.now() - pressedAt > ANSWER_MS);

/** How many letters they have typed by now: whoever writes meanwhile is at work. */
export const lettersWritten = (): number => letters;

/** The keyboard is in a text that somebody has begun. */
export function isAmongWords(): boolean {
  const field = document.activeElement;
  if (!field?.matches(TEXT)) return false;
  return ("value" in field ? String(field.value) : field.textContent).trim() !== "";
}

function note(event: Event): void {
  const now = performance.now();
  if (isKey(event) && HELD_WITH_OTHERS.includes(event.key)) return;
  if (isKey(event) && isWritten(event)) {
    writtenAt = now;
    letters++;
  } else pressedAt = now;
}

/** Whether an event is that of a key, also of another page, which has classes of its own. */
const isKey = (event: Event): event is KeyboardEvent => event.type === "keydown";

/** A letter, or the way to another one; also where the text has just vanished from under their hands. */
function isWritten(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, target } = event;
  const isShortcut = (ctrlKey || metaKey || altKey) && !event.getModifierState("AltGraph");
  if (isShortcut || NO_LETTER.test(key)) return false;
  return (target as Partial<Element> | null)?.matches?.(TEXT) || isWriting();
}

let enterPlace: EventTarget | null = null;

/** A button that is held down doesn't press the list or question, too, that it has brought up. */
function keepToItsPlace(event: KeyboardEvent): void {
  if (event.key !== "Enter" && event.key !== " ") return;
  if (!event.repeat) enterPlace = event.target;
  else if (event.target !== enterPlace) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

let pressed: Element | null = null;

/** Whoever presses twice, as to open a folder, means nothing that the first press has brought to the same place. */
function pressInItsPlace(event: MouseEvent): void {
  const place = event.target as Element;
  if (event.detail < 2) pressed = place;
  else if (pressed && !isThere(pressed) && wordsOf(pressed) !== wordsOf(place)) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

const isThere = (element: Element) =>
  element.isConnected && !element.closest("[data-behind]") && element.checkVisibility?.() !== false;

/** Tells a control that was only drawn anew from another one. */
const wordsOf = (element: Element) => [element.localName, element.ariaLabel, element.textContent].join("\n");

/** Browsers keep one history for all fields: it would take back words elsewhere, even out of sight. */
function undoInItsPlace(event: InputEvent): void {
  const field = event.target as Element;
  if (!event.inputType.startsWith("history") || field.contains(field.ownerDocument.activeElement)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Heard before everyone else, for as long as the page lives. A frame over a page also heeds what is done there. */
export function heedInput(page: Pick<EventTarget, "addEventListener">): void {
  for (const type of ["pointerdown", "mousedown", "keydown"])
    page.addEventListener(type, () => (isByPointer = type !== "keydown"), true);
  for (const type of ["pointerdown", "click", "keydown"]) page.addEventListener(type, note, true);
  page.addEventListener("keydown", (event) => keepToItsPlace(event as KeyboardEvent), true);
  for (const type of ["mousedown", "click", "dblclick"])
    page.addEventListener(type, (event) => pressInItsPlace(event as MouseEvent), true);
  page.addEventListener("beforeinput", (event) => undoInItsPlace(event as InputEvent), true);
  page.addEventListener(
    "input",
    ({ target }) => (lastText = { at: performance.now(), element: target as Element }),
    true,
  );
}

if ("addEventListener" in globalThis) heedInput(globalThis);
