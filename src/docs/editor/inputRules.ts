import { type AnyExtension, Mark, markInputRule } from "@tiptap/core";
import { StarterKit } from "@tiptap/starter-kit";

/** Signs directly at the words, as in Markdown: "2 * 3 * 4" stays a product, and "这是**重点**" needs no blank. */
const SIGNS: Partial<Record<string, readonly RegExp[]>> = {
  bold: [
    /(?<![a-z\d*\\])\*\*([^\s*](?:[^*]*[^\s*])?)\*\*$/i,
    /(?<![a-z\d_\\])__([^\s_](?:[^_]*[^\s_])?)__$/i,
  ],
  italic: [/(?<![a-z\d*\\])\*([^\s*](?:[^*]*[^\s*])?)\*$/i, /(?<![a-z\d_\\])_([^\s_](?:[^_]*[^\s_])?)_$/i],
  strike: [/(?<![~\\])~~([^\s~](?:[^~]*[^\s~])?)~~$/],
};

/** The kit's own signs also take those that stand by themselves. What is pasted is read as a whole, or left as it is. */
export const TextKit = StarterKit.extend({
  addExtensions() {
    return this.parent!().map((extension: AnyExtension) => {
      const signs = SIGNS[extension.name];
      if (!signs || !(extension instanceof Mark)) return extension;
      return extension.extend({
        addInputRules() {
          return signs.map((find) => markInputRule({ find, type: this.type }));
        },
        addPasteRules: () => [],
      });
    });
  },
});
