import type { ReplaceEdit } from "#protocol/host/files.ts";

interface Place {
  start: number;
  end: number;
  replacement: Buffer;
}

/** The file with all edits made, or nothing when one of them no longer finds its text. */
export function applyEdits(content: Buffer, edits: ReplaceEdit[]): Buffer | null {
  const places = edits.map((edit) => findPlace(content, edit));
  if (!places.every((place) => place !== null)) return null;

  const inOrder = places.toSorted((one, other) => one.start - other.start);
  const parts: Buffer[] = [];
  let position = 0;
  for (const { start, end, replacement } of inOrder) {
    if (start < position) return null; // two edits of one text
    parts.push(content.subarray(position, start), replacement);
    position = end;
  }
  return Buffer.concat([...parts, content.subarray(position)]);
}

function findPlace(content: Buffer, { expectedText, replacement, byteRange }: ReplaceEdit): Place | null {
  const expected = Buffer.from(expectedText);
  const start = byteRange ? byteRange.start : onlyIndexOf(content, expected);
  const end = start + expected.length;
  if (start < 0 || !content.subarray(start, end).equals(expected)) return null;
  return { start, end, replacement: Buffer.from(replacement) };
}

/** -1 also when the text stands there more than once: nobody could tell which one was meant. */
function onlyIndexOf(content: Buffer, text: Buffer): number {
  const first = text.length > 0 ? content.indexOf(text) : -1;
  return first === content.lastIndexOf(text) ? first : -1;
}
