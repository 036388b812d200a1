/**
 * Formulas as models and other programs write them, between the signs that documents know: `\(x\)` becomes `$x$` and
 * `\[x\]` becomes `$$x$$`. For text from outside, before it is read; what stands in code is left alone.
 */
export function normalizeMarkdownMath(text: string): string {
  if (!/[$\\]/.test(text)) return text;
  return text
    .split(
      /(^ {0,3}(?:```[\s\S]*?(?:^ {0,3}```|$(?![\s\S]))|~~~[\s\S]*?(?:^ {0,3}~~~|$(?![\s\S])))|`[^`\n]+`)/m,
    )
    .map((part, place) => (place % 2 === 1 ? part : normalize(part)))
    .join("");
}

function normalize(text: string): string {
  return text
    .replace(/\\\\\[((?:(?!\\\\?[[\]])[\s\S])+)\\\\\]/g, (_, formula: string) => `$$${formula}$$`)
    .replace(/\\\[((?:(?!\\[[\]])[\s\S])+)\\\]/g, (_, formula: string) => `$$${formula}$$`)
    .replace(/\\\\\(((?:(?!\\\\?[()])[^\n])+)\\\\\)/g, (_, formula: string) => `$${formula}$`)
    .replace(/\\\(((?:(?!\\[()])[^\n])+)\\\)/g, (_, formula: string) => `$${formula}$`)
    .replace(/\$\$[\s\S]+?\$\$|(?<![\\$])\$[^$\n]+\$(?!\$)/g, withoutDoubledSigns);
}

/** Text that was escaped once too often has each backslash twice; elsewhere two of them end a row of a matrix. */
function withoutDoubledSigns(formula: string): string {
  const runs = formula.match(/\\+/g) ?? [];
  const isDoubled = runs.every((run) => run.length % 2 === 0) && /\\{4}|\\\\[a-z]{2}/i.test(formula);
  return isDoubled ? formula.replaceAll("\\\\", "\\") : formula;
}
