import { loadAgain } from "#src/services/loadAgain.ts";
import { type CleanLatexSvg, cleanLatexSvg } from "./latexSvg.ts";

export interface LatexRendering {
  /** Whether the formula stands by itself, as on a slide; false within a line. */
  display?: boolean;
  color?: string;
}

let last: Promise<unknown> = Promise.resolve();

/** Draws a formula. Fails for one that can't be read, which callers take for no picture. */
export async function renderLatexToSvg(latex: string, options: LatexRendering = {}): Promise<CleanLatexSvg> {
  const { display = true, color } = options;
  const { typeset } = await loadAgain(() => import("./typeset.ts"));
  // while letters of one are being loaded, the typesetter would draw the next one without them
  const drawing = last.then(() => typeset(latex, display));
  last = drawing.catch(() => undefined);
  return cleanLatexSvg(await drawing, color);
}
