/**
 * Ctrl+P prints what somebody reads and nothing around it: the conversation or the file that was pressed last. The
 * styles for it are in styles.css.
 */

const printables = new Set<HTMLElement>();
let used: HTMLElement | undefined;

/** A `ref` for an element that is worth printing by itself. */
export function printable(element: HTMLElement | null): (() => void) | undefined {
  if (!element) return undefined;
  if (printables.size === 0) listen();
  printables.add(element);
  return () => void printables.delete(element);
}

let isListening = false;

function listen(): void {
  if (isListening) return;
  isListening = true;
  for (const type of ["pointerdown", "focusin"]) document.addEventListener(type, noteUse, true);
  window.addEventListener("beforeprint", prepare);
  window.addEventListener("afterprint", restore);
}

function noteUse({ target }: Event): void {
  const pane = target instanceof Element && target.closest("section");
  used = (pane && [...printables].find((element) => pane.contains(element))) || used;
}

let wasDark = false;

function prepare(): void {
  const shown = [...printables].filter((element) => element.checkVisibility({ visibilityProperty: true }));
  const chosen = shown.find((element) => element === used) ?? shown[0];
  if (!chosen) return;
  chosen.dataset.printed = "";
  // paper is white
  const { classList } = document.documentElement;
  wasDark = classList.contains("dark");
  classList.remove("dark");
}

function restore(): void {
  for (const element of document.querySelectorAll<HTMLElement>("[data-printed]"))
    delete element.dataset.printed;
  if (wasDark) document.documentElement.classList.add("dark");
  wasDark = false;
}
