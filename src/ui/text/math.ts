/** Formulas as people and models write them, put into the one form that Markdown can tell from prices: between two "$$". */
export function withFormulas(text: string, from: "document" | "answer"): string {
  if (!/[$\\]/.test(text)) return text;
  // what stands in code is not touched
  return text
    .split(/(```[\s\S]*?(?:```|$)|`[^`\n]+`)/)
    .map((part, place) => (place % 2 === 1 ? part : marked(part, from === "document")))
    .join("");
}

export const hasFormulas = (text: string) => text.includes("$$");

function marked(text: string, isDocument: boolean): string {
  return text
    .replace(ALONE, inLines)
    .replace(ALONE_IN_BRACKETS, inLines)
    .replace(UNCLOSED, "\\$\\$")
    .replace(/\\\[((?:[^\\]|\\[^[\]])+)\\\]/g, (_, formula: string) => `\n$$\n${formula.trim()}\n$$\n`)
    .replace(/\\\((.+?)\\\)/g, (_, formula: string) => `$$${formula.trim()}$$`)
    .replace(SINGLE, (whole, before: string, formula: string) =>
      isDocument || LOOKS_LIKE_FORMULA.test(formula) ? `${before}$$${formula}$$` : whole,
    );
}

const inLines = (_: string, begin: string, formula: string) =>
  `${begin}$$\n${begin}${formula.trim()}\n${begin}$$`;

/** Finds formulas in lines of their own, which may belong to a point or a quotation. */
const ALONE =
  /^((?:[^\S\n]|>)*)\$\$([^\S\n]*[^$\s][^$\n]*(?:\n[^\S\n]*[^$\s][^$\n]*)*)\n?[^\S\n]*\$\$[^\S\n]*$/gm;
const ALONE_IN_BRACKETS = /^((?:[^\S\n]|>)*)\\\[((?:[^\\]|\\[^[\]])+)\\\][^\S\n]*$/gm;
/**
 * Finds signs where no formula ends, as in "$$ is a number": Markdown would take the words for a name, and not show
 * them.
 */
const UNCLOSED = /(?<=^(?:[^\S\n]|>)*)\$\$(?=[^\S\n]*[^$\s][^$\n]*$)/gm;

/** "$5 and $10" are prices: a formula touches its signs, and no digit or letter follows it. */
const SINGLE = /(^|[^\\$\w])\$([^\s$](?:[^$\n]*[^\s$\\])?)\$(?![\w$])/g;
const LOOKS_LIKE_FORMULA = /[\\^_={}+*/<>]|^[A-Za-z]$/;
