/*
 * Reads the headings of levels 1 to 3 out of the editor's document and keeps them current for
 * React. Each top-level block is read on its own and its result remembered, then the blocks'
 * headings are joined and numbered. Changes of the text start a timer, and only a list that really
 * differs reaches the component.
 */
import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { useEffect, useState } from "react";

export interface OutlineHeading {
  id: string;
  text: string;
  level: number;
  /** The heading's place among those of these levels in the editor's DOM. */
  headingIndex: number;
}

type Heading = Pick<OutlineHeading, "text" | "level">;

/** Blocks that nobody has touched stay the same objects, so that only changed ones are read again. */
const known = new WeakMap<Node, readonly Heading[]>();
const NONE: readonly Heading[] = [];

function headingsOf(doc: Node): OutlineHeading[] {
  const headings: OutlineHeading[] = [];
  doc.forEach((block) => {
    for (const heading of headingsIn(block)) {
      const headingIndex = headings.length;
      // Headings inside one block, such as a quote, share its `blockId`, so `id` alone may not be
      // unique.
      headings.push({ ...heading, id: String(block.attrs.blockId ?? headingIndex), headingIndex });
    }
  });
  return headings;
}

function headingsIn(block: Node): readonly Heading[] {
  if (block.type.name === "paragraph") return NONE;
  const before = known.get(block);
  if (before) return before;
  const found: Heading[] = [];
  // Says whether to look further inside: a block of text holds no more headings. A missing level
  // becomes NaN, which fails the comparison.
  const read = (node: Node) => {
    const level = Number(node.attrs.level);
    if (node.type.name === "heading" && level <= 3) found.push({ text: node.textContent, level });
    return !node.isTextblock;
  };
  // `descendants` leaves out the block itself, so that is read first.
  if (read(block)) block.descendants(read);
  known.set(block, found);
  return found;
}

/** How long after the last letter the outline follows. */
const AFTER_TYPING_MS = 200;

export function useHeadings(editor: Editor): readonly OutlineHeading[] {
  const [headings, setHeadings] = useState<readonly OutlineHeading[]>(() => headingsOf(editor.state.doc));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = () => {
      const next = headingsOf(editor.state.doc);
      // Keeping the old array spares a render and the effects that depend on it.
      setHeadings((now) => (isSame(now, next) ? now : next));
    };
    const changed = ({ transaction }: { transaction: { docChanged: boolean } }) => {
      if (!transaction.docChanged) return;
      clearTimeout(timer);
      timer = setTimeout(read, AFTER_TYPING_MS);
    };
    // Catches what changed between the first render and this effect, or another editor.
    read();
    editor.on("transaction", changed);
    return () => {
      clearTimeout(timer);
      editor.off("transaction", changed);
    };
  }, [editor]);
  return headings;
}

/**
 * `headingIndex` needs no comparison, being the place in the list.
 */
const isSame = (a: readonly OutlineHeading[], b: readonly OutlineHeading[]) =>
  a.length === b.length &&
  a.every(({ id, text, level }, index) => {
    const other = b[index]!;
    return id === other.id && text === other.text && level === other.level;
  });
