import type { Node } from "@tiptap/pm/model";
import { useTranslation } from "react-i18next";
import type { Editor } from "@tiptap/core";

/** Of blocks that nobody has changed since: they stay the same objects. */
const counted = new WeakMap<Node, number>();

/** Words where they are parted by blanks, characters in Chinese and Japanese. */
export function countDocumentWords(text: string): number {
  const characters = text.match(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu)?.length ?? 0;
  const words = text
    .replace(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu, " ")
    .match(/[\p{L}\p{N}][\p{L}\p{N}\p{M}'’_-]*/gu);
  return characters + (words?.length ?? 0);
}

export function countWordsIn(doc: Node): number {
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
