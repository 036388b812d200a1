import { escapeHtml } from "#protocol/docs/escape.ts";

/** The words of a text that is one line; nothing for one that only the page can show. */
export function lineOf(html: string): string | undefined {
  const { body } = read(html);
  const isOneLine = body.children.length < 2 && !body.querySelector("li, br, td, hr, p + p");
  return isOneLine ? (body.textContent ?? "") : undefined;
}

/** The same text with other words. Those that stay keep their look, and new ones get that of the words before them. */
export function withLine(html: string, words: string): string {
  if (!words) return "";
  const { body } = read(html);
  const before = body.textContent ?? "";
  if (!before) return `<p>${escapeHtml(words)}</p>`;
  const most = Math.min(before.length, words.length);
  let start = 0;
  while (start < most && before[start] === words[start]) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === words.at(-1 - end)) end++;

  let [from, isWritten] = [0, false];
  for (const node of textsIn(body)) {
    const { data } = node;
    const cutFrom = Math.max(0, start - from);
    const cutTo = Math.max(cutFrom, Math.min(data.length, before.length - end - from));
    from += data.length;
    if (cutFrom > data.length) continue;
    const added = isWritten ? "" : words.slice(start, words.length - end);
    isWritten = true;
    node.data = data.slice(0, cutFrom) + added + data.slice(cutTo);
  }
  return body.innerHTML;
}

// a document of its own loads and runs nothing
const read = (html: string) => new DOMParser().parseFromString(html, "text/html");

function textsIn(body: HTMLElement): Text[] {
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts;
}
