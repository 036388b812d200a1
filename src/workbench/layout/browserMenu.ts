/**
 * The browser's own menu offers to reload, translate or inspect the page, which is no page to whoever works here. It
 * stays where it helps: in fields, and on text that somebody has marked. Called once a window.
 */
export function limitBrowserMenu(): () => void {
  const limit = (event: MouseEvent) => {
    if (!isOnText(event.target)) event.preventDefault();
  };
  document.addEventListener("contextmenu", limit);
  return () => document.removeEventListener("contextmenu", limit);
}

/** Whether an element is one in which people write. */
export const isInField = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  target.closest("input, textarea, [contenteditable]:not([contenteditable=false])") !== null;

function isOnText(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  if (isInField(target)) return true;
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && selection.containsNode(target, true);
}
