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
    .replace(
      ALONE,
      (_, begin: string, formula = "", other = "") =>
        `${begin}$$\n${begin}${(formula || other).trim()}\n${begin}$$`,
    )
    .replace(/\\\[((?:[^\\]|\\[^[\]])+)\\\]/g, (_, formula: string) => `\n$$\n${formula.trim()}\n$$\n`)
    .replace(/\\\((.+?)\\\)/g, (_, formula: string) => `$$${formula.trim()}$$`)
    .replace(SINGLE, (whole, before: string, formula: string) =>
      isDocument || LOOKS_LIKE_FORMULA.test(formula) ? `${before}$$${formula}$$` : whole,
    );
}

/** In lines of its own, which may belong to a point or a quotation. */
const ALONE = /^((?:[^\S\n]|>)*)(?:\$\$([^$\n]+)\$\$|\\\[((?:[^\\]|\\[^[\]])+)\\\])[^\S\n]*$/gm;

/** "$5 and $10" are prices: a formula touches its signs, and no digit or letter follows it. */
const SINGLE = /(^|[^\\$\w])\$([^\s$](?:[^$\n]*[^\s$\\])?)\$(?![\w$])/g;
const LOOKS_LIKE_FORMULA = /[\\^_={}+*/<>]|^[A-Za-z]$/;
