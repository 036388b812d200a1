/** Nothing in it means anything in Markdown, as in most of what people write to each other: it needn't be parsed. */
export const isPlain = (text: string): boolean =>
  !/[*_`#>|[\]~<&\\$]|^\s*(?:[-+=]|\d+[.)])|^(?: {4}|\t)|\n\s*\n|:\/\/|www\.|\S@\S|^\s|\s$/m.test(text);

const CODE = "```[^]*?(?:```|$)|`[^`\\n]+`";
const TAG = "\\\\?<(?=[a-z/!?])(?!https?:|mailto:)";
const CODE_OR_TAG = new RegExp(`${CODE}|${TAG}`, "gi");

/** Who writes "<b>" to somebody means these letters. As HTML in Markdown they would show nowhere. */
export const withTags = (text: string): string =>
  text.replaceAll(CODE_OR_TAG, (found) => (found === "<" ? "\\<" : found));
