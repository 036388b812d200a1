import { type LatexDrawing, setLatexRenderer } from "#protocol/slides/formulas.ts";
import { renderLatexToSvg } from "../elements/formulas/renderLatex.ts";

const drawn = new Map<string, LatexDrawing>();
let isRegistered = false;

/**
 * Formulas that come without a drawing get the one that was made of them before. The typesetter loads with the first of
 * them, which until then is drawn where it shows.
 */
export function ensureLatexRendererRegistered(): void {
  if (isRegistered) return;
  isRegistered = true;
  setLatexRenderer((latex, color) => {
    const source = latex.trim();
    if (!source) return undefined;
    const key = `${color} ${source}`;
    const known = drawn.get(key);
    if (!known)
      renderLatexToSvg(source, { display: true, color }).then(
        ({ svg, path, viewBox }) => void drawn.set(key, { svg, viewBox, ...(path && { path }) }),
        // whoever shows it says what is wrong with it
        () => undefined,
      );
    return known;
  });
}
