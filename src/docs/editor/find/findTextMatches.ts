import type { Node } from "@tiptap/pm/model";

/** A hit in the text, as positions in the document; `to` is after its last letter. */
export interface FindMatch {
  kind: "body";
  from: number;
  to: number;
}

/** Where these words stand, whether large or small, from top to bottom. No hit goes over the end of its block. */
export function findTextMatches(doc: Node, query: string): FindMatch[] {
  const sought = query.trim().toLocaleLowerCase();
  const matches: FindMatch[] = [];
  if (!sought) return matches;
  doc.descendants((node, position) => {
    if (!node.isTextblock) return true;
    const { letters, offsets } = readable(node);
    let at = letters.indexOf(sought);
    while (at >= 0) {
      const start = position + 1;
      matches.push({
        kind: "body",
        from: start + offsets[at]!,
        to: start + offsets[at + sought.length - 1]! + 1,
      });
      at = letters.indexOf(sought, at + sought.length);
    }
    return false;
  });
  return matches;
}

interface Readable {
  /** The letters, in small ones. */
  letters: string;
  /** For each letter of the text where it stands in its block. */
  offsets: number[];
}

/** Blocks that nobody has touched stay the same objects, so that only changed ones are read again. */
const known = new WeakMap<Node, Readable>();
/** Stands for a picture, a formula, a new line: nobody can search for it. */
const NO_LETTER = "\0";

function readable(block: Node): Readable {
  const before = known.get(block);
  if (before) return before;
  let letters = "";
  const offsets: number[] = [];
  block.forEach((child, start) => {
    let offset = start;
    for (const letter of child.text ?? NO_LETTER) {
      // some letters are longer when they are small
      const small = letter.toLocaleLowerCase();
      for (let unit = 0; unit < small.length; unit++)
        offsets.push(offset + Math.min(unit, letter.length - 1));
      letters += small;
      offset += letter.length;
    }
  });
  const read = { letters, offsets };
  known.set(block, read);
  return read;
}
