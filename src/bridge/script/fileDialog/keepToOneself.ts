const BUBBLING = [
  "click",
  "dblclick",
  "mousedown",
  "pointerdown",
  "focusin",
  "focusout",
  "wheel",
  "touchmove",
];
const KEYS = ["keydown", "keyup", "keypress"] as const;

/**
 * Keeps the page from reacting to what happens in `host`: its own dialogs close on clicks outside, take the
 * focus back and listen for keys before anybody else. Keys go to `onKeyDown` only; typing and pressing work as
 * ever. Answers the function that ends it and takes `host` away.
 */
export function keepToOneself(host: HTMLElement, onKeyDown: (event: KeyboardEvent) => void): () => void {
  const end = new AbortController();
  for (const type of BUBBLING) {
    host.addEventListener(type, (event) => event.stopPropagation(), { signal: end.signal });
  }
  for (const type of KEYS) {
    const catchKey = (event: KeyboardEvent) => {
      event.stopImmediatePropagation();
      if (type === "keydown") onKeyDown(event);
    };
    window.addEventListener(type, catchKey, { capture: true, signal: end.signal });
  }
  return () => {
    end.abort();
    host.remove();
    // a press in there took the selection along, without which a field has the focus and takes no letters
    const { activeElement } = document;
    if (!(activeElement instanceof HTMLElement)) return;
    activeElement.blur();
    activeElement.focus({ preventScroll: true });
  };
}
