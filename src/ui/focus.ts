import { opensUnasked, wasPointerUsedLast } from "./lastInput.ts";

/**
 * Remembers where the focus is. The function it returns brings it back there, or as near as possible when that
 * place is gone: a button that deleted its own row leaves the focus in the list. False when there is no such place, or
 * something else shows there now.
 */
export function rememberFocus(focused = document.activeElement): () => boolean {
  const path = pathOf(openerOf(focused));
  return () =>
    !path.some((element) => element.matches("[data-behind]")) &&
    path.some((element) => element.isConnected && focusOnOrIn(element));
}

/** Nothing on the page has the focus: a closed overlay took it along. */
export function isFocusLost(): boolean {
  return !document.activeElement || document.activeElement === document.body;
}

/**
 * Whether somebody types, moves a divider, or has a menu or dialog open: nothing else may take the keyboard from them.
 */
export function isFocusInUse(): boolean {
  const focused = document.activeElement;
  return focused instanceof HTMLElement && (focused.isContentEditable || focused.closest(IN_USE) !== null);
}

/**
 * Whether something that comes late, or opens by itself, may take the keyboard: it does so from nobody who has begun
 * something else by now. What follows a press at once may always have it.
 */
export const mayTakeFocus = (): boolean =>
  !isFocusInUse() || !opensUnasked() || waiting?.signal.aborted === false;

let waiting: AbortController | undefined;

/**
 * Begins to wait for what somebody has just opened: it may have the keyboard however long it takes to load. Whatever
 * they do meanwhile ends that.
 */
export function awaitOpened(): AbortController {
  const ending = new AbortController();
  for (const event of ["keydown", "pointerdown"])
    window.addEventListener(event, () => ending.abort(), { capture: true, signal: ending.signal });
  waiting = ending;
  return ending;
}

const IN_USE =
  "input, textarea, select, [role=separator], [role=dialog], [role=listbox], [role=menu], [role=combobox], [data-radix-popper-content-wrapper]";

/** Everything that the tab key reaches in an element, in order. */
export function tabStopsIn(element: Element): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (candidate) => isTabStop(candidate) && candidate.checkVisibility?.() !== false,
  );
}

/** Text that is written in is one without saying so, and `tabIndex` doesn't know. */
const isTabStop = (element: HTMLElement) =>
  element.tabIndex >= 0 || (element.isContentEditable && !element.hasAttribute("tabindex"));

/** The button behind a menu that has the focus: the menu will be gone. */
function openerOf(element: Element | null): Element | null {
  const menu = element?.closest("[role=menu][aria-labelledby]");
  const button = menu && document.getElementById(menu.getAttribute("aria-labelledby")!);
  return button ? openerOf(button) : element;
}

/** The element and those around it, without the page as a whole: its first button is no place to go back to. */
function pathOf(element: Element | null): HTMLElement[] {
  const path: HTMLElement[] = [];
  for (let at = element; at instanceof HTMLElement && at !== document.body; at = at.parentElement)
    path.push(at);
  return path.length > 1 ? path.slice(0, -1) : path;
}

function focusOnOrIn(element: HTMLElement): boolean {
  return [element, ...tabStopsIn(element).slice(0, 1)].some((candidate) => {
    focusAgain(candidate);
    return document.activeElement === candidate;
  });
}

/**
 * Gives an element the focus, without a ring for whoever closed an overlay with the mouse. The ring comes back with the
 * next key.
 */
function focusAgain(element: HTMLElement): void {
  focusInPlace(element);
  if (wasPointerUsedLast()) hideRing(element);
}

/**
 * Gives the keyboard to an element where nobody has asked for that by pressing there, as when a dialog closes. A
 * browser would scroll to it, and take a long text away from under somebody's eyes. Only a control out of sight comes
 * into sight.
 */
export function focusInPlace(element: HTMLElement): void {
  element.focus({ preventScroll: true });
  if (document.activeElement !== element || element.isContentEditable) return;
  if (element.offsetHeight <= TALLEST_CONTROL)
    element.scrollIntoView?.({ block: "nearest", inline: "nearest" });
}

const TALLEST_CONTROL = 200;

/** Hides the ring of an element until the next key, or until the focus goes on. */
export function hideRing(element: Element): void {
  element.setAttribute(QUIET_FOCUS, "");
  const end = () => {
    element.removeAttribute(QUIET_FOCUS);
    element.removeEventListener("blur", end);
    window.removeEventListener("keydown", end, true);
  };
  element.addEventListener("blur", end);
  window.addEventListener("keydown", end, true);
}

/** Marks an element whose ring is switched off in styles.css. */
const QUIET_FOCUS = "data-quiet-focus";

const FOCUSABLE =
  "a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex], [contenteditable=true]";

/**
 * Whether the person goes on elsewhere, and not only to another part of the same thing or another window; for `onBlur`.
 */
export const isLeft = ({
  currentTarget,
  relatedTarget,
}: {
  currentTarget: Element;
  relatedTarget: EventTarget | null;
}): boolean => !currentTarget.contains(relatedTarget as Node | null) && document.hasFocus();
