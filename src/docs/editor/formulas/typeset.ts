import "katex/dist/katex.min.css";
import { type KatexOptions, renderToString } from "katex";

/** A formula of a stranger may neither load anything nor cover the page. */
const WITHIN_LIMITS: KatexOptions = { trust: false, strict: "ignore", maxSize: 40, maxExpand: 1_000 };

/** Draws a formula. Mistakes show in the formula itself. */
export function typeset(latex: string, isDisplay: boolean, options: KatexOptions = {}): string {
  return renderToString(latex, {
    ...options,
    ...WITHIN_LIMITS,
    displayMode: isDisplay,
    throwOnError: false,
    errorColor: "hsl(var(--danger))",
  });
}

/** Draws a formula while somebody writes it, or says what is wrong with it. */
export function renderMathPreview(latex: string): { html: string } | { error: string } {
  try {
    return { html: renderToString(latex, { ...WITHIN_LIMITS, displayMode: true }) };
  } catch (error) {
    return { error: (error as Error).message.replace(/^KaTeX parse error:\s*/, "") };
  }
}
