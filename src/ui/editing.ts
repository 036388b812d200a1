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

/** Selects the element before the caret, also with blanks in between, which go with it. */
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
function caretIn(field: HTMLElement): Range | null {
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

/** What stands before the caret, with one sign for each piece that is deleted as a whole. */
export function textBeforeCaret(field: HTMLElement, pieces: string): string {
  const content = caretIn(field)?.cloneContents();
  if (!content) return "";
  for (const piece of content.querySelectorAll(pieces)) piece.replaceWith("\uFFFC");
  for (const line of content.querySelectorAll("br, div")) line.prepend("\n");
  return content.textContent;
}

/** Words that somebody drops go where the pointer is. */
export function dropText(
  event: Pick<DragEvent, "dataTransfer" | "preventDefault" | "clientX" | "clientY">,
): void {
  const text = event.dataTransfer?.getData("text/plain");
  if (!text) return;
  event.preventDefault();
  const place = document.caretPositionFromPoint(event.clientX, event.clientY);
  if (place) getSelection()?.collapse(place.offsetNode, place.offset);
  insertText(text);
}

/** The words in it, and between them what `pieceOf` makes of its elements. */
export function readPieces<Piece>(
  content: Node,
  pieceOf: (element: HTMLElement) => Piece | null,
): (string | Piece)[] {
  const pieces: (string | Piece)[] = [];
  const addText = (text: string) => {
    const last = pieces.at(-1);
    if (typeof last === "string") pieces[pieces.length - 1] = last + text;
    else if (text) pieces.push(text);
  };
  const read = (node: Node) => {
    if (node instanceof Text) return addText(node.data.replaceAll("\u00a0", " "));
    if (!(node instanceof Element || node instanceof DocumentFragment)) return;
    const piece = node instanceof HTMLElement ? pieceOf(node) : null;
    if (piece) pieces.push(piece);
    else if (node instanceof HTMLBRElement) addText("\n");
    else {
      // browsers sometimes make a block of a line
      if (node instanceof HTMLDivElement && pieces.length > 0) addText("\n");
      node.childNodes.forEach(read);
    }
  };
  content.childNodes.forEach(read);
  return pieces;
}
