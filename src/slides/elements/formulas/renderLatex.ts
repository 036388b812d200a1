import { loadAgain } from "#src/ui/late.ts";
import { type CleanLatexSvg, cleanLatexSvg } from "./latexSvg.ts";

/** Draws a formula. Fails for one that can't be read, which callers take for no picture. */
export async function renderLatexToSvg(
  latex: string,
  { display = true, color }: { display?: boolean; color?: string } = {},
): Promise<CleanLatexSvg> {
  const { typeset } = await loadAgain(() => import("./typeset.ts"));
  return cleanLatexSvg(await typeset(latex, display), color);
}
