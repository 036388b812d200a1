/**
 * Changes of an editable element, as if the person had made them: the browser's own undo takes them back.
 */

export function insertNodes(...nodes: Node[]): void {
  const holder = document.createElement("div");
  holder.append(...nodes);
  document.execCommand("insertHTML", false, holder.innerHTML);
}

export const insertText = (text: string): void =>
  insertNodes(document.createTextNode(text.replaceAll("\r\n", "\n")));

/** What has been typed last, to be replaced. */
export function selectBeforeCaret(text: string): void {
  const selection = getSelection();
  for (const _ of new Intl.Segmenter().segment(text)) selection?.modify("extend", "backward", "character");
}

/** Also with blanks in between, which go with it. */
export function selectElementBeforeCaret(field: HTMLElement, selector: string): boolean {
  const caret = caretIn(field);
  const element = caret && [...field.querySelectorAll(selector)].findLast((one) => caret.intersectsNode(one));
  if (!element) return false;
  caret.setStartAfter(element);
  if (/[^ \u00a0]/.test(caret.toString())) return false;
  caret.setStartBefore(element);
  getSelection()!.setBaseAndExtent(
    caret.startContainer,
    caret.startOffset,
    caret.endContainer,
    caret.endOffset,
  );
  return true;
}

/** All that stands before the caret; nothing while something is selected. */
export function caretIn(field: HTMLElement): Range | null {
  const selection = getSelection();
  if (!selection?.isCollapsed || !field.contains(selection.focusNode)) return null;
  const range = document.createRange();
  range.setStart(field, 0);
  range.setEnd(selection.focusNode!, selection.focusOffset);
  return range;
}

export function caretToEnd(field: HTMLElement): void {
  field.focus();
  getSelection()?.selectAllChildren(field);
  getSelection()?.collapseToEnd();
}
