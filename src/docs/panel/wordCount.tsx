import type { Node } from "@tiptap/pm/model";
import { useTranslation } from "react-i18next";
import type { Editor } from "@tiptap/core";
import { countDocumentWords } from "./words.ts";

/** The words in blocks that nobody has changed since: they stay the same objects. */
const counted = new WeakMap<Node, number>();

function countWordsIn(doc: Node): number {
  let sum = 0;
  doc.forEach((block) => {
    let count = counted.get(block);
    if (count === undefined) {
      count = countDocumentWords(block.textBetween(0, block.content.size, "\n", " "));
      counted.set(block, count);
    }
    sum += count;
  });
  return sum;
}

export function WordCount({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivdoc");
  return t("wordCount", "{{count}} 字", { count: countWordsIn(editor.state.doc) });
}
