import { typedKey } from "#src/ui/ime.ts";

const EXTENDING = new Set([
  "ArrowLeft",
  "ArrowRight",
  "ArrowUp",
  "ArrowDown",
  "Home",
  "End",
  "PageUp",
  "PageDown",
]);

/**
 * The browser selects the word on which somebody opens its menu. They have asked for that menu, not for ours: as long as
 * nothing else has been selected, `isByContextMenu` says so.
 */
export function watchContextMenuGestures(element: HTMLElement, isSelectionEmpty: () => boolean) {
  let isGesture = false;
  let wasEmpty = false;
  const begin = () => {
    isGesture = true;
    wasEmpty = isSelectionEmpty();
  };
  const forget = () => {
    isGesture = false;
    wasEmpty = false;
  };
  const listeners = {
    mousedown({ button, ctrlKey }: MouseEvent) {
      if (button === 2 || (button === 0 && ctrlKey)) begin();
      else forget();
    },
    contextmenu() {
      if (!isGesture) wasEmpty = isSelectionEmpty();
      isGesture = false;
    },
    keydown(event: KeyboardEvent) {
      const key = typedKey(event) ?? "";
      if (key === "ContextMenu" || (key === "F10" && event.shiftKey)) {
        begin();
        return;
      }
      isGesture = false;
      const selectsAll = (event.ctrlKey || event.metaKey) && key.toLowerCase() === "a";
      if (selectsAll || (event.shiftKey && EXTENDING.has(key))) wasEmpty = false;
    },
  };
  const each = (change: "addEventListener" | "removeEventListener") => {
    for (const [type, listener] of Object.entries(listeners))
      element[change](type, listener as EventListener, true);
  };
  each("addEventListener");
  return { isByContextMenu: () => wasEmpty, end: () => each("removeEventListener") };
}
