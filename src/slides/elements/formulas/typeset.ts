/*
 * Sets up one MathJax typesetter when the module loads and draws each formula with it as the
 * markup of an SVG. The handler has to be registered before the document is made. All calls share
 * this typesetter, and `renderLatexToSvg` lets them in one after another.
 */
import { MathJaxNewcmFont } from "@mathjax/mathjax-newcm-font/js/svg.js";
import { browserAdaptor } from "@mathjax/src/js/adaptors/browserAdaptor.js";
import { RegisterHTMLHandler } from "@mathjax/src/js/handlers/html.js";
import { TeX } from "@mathjax/src/js/input/tex.js";
import "@mathjax/src/js/input/tex/ams/AmsConfiguration.js";
import "@mathjax/src/js/input/tex/base/BaseConfiguration.js";
import "@mathjax/src/js/input/tex/boldsymbol/BoldsymbolConfiguration.js";
import "@mathjax/src/js/input/tex/cancel/CancelConfiguration.js";
import "@mathjax/src/js/input/tex/color/ColorConfiguration.js";
import "@mathjax/src/js/input/tex/mhchem/MhchemConfiguration.js";
import "@mathjax/src/js/input/tex/newcommand/NewcommandConfiguration.js";
import { mathjax } from "@mathjax/src/js/mathjax.js";
import { SVG } from "@mathjax/src/js/output/svg.js";
import { LONGEST_LATEX } from "#protocol/slides/formulas.ts";
import { RARE_LETTERS } from "./letters.ts";

const PACKAGES = ["base", "ams", "boldsymbol", "cancel", "color", "mhchem", "newcommand"];

// MathJax asks for a file by its path; the bare name is the key, so `a/b/c.js` looks up `c`. A
// name that isn't there loads nothing.
mathjax.asyncLoad = (file: string) => RARE_LETTERS[file.split("/").at(-1)!.replace(/\.js$/, "")]?.();
const adaptor = browserAdaptor();
RegisterHTMLHandler(adaptor);
// it changes nothing in the page, in which it measures letters that its own font lacks
const typesetter = mathjax.document(document, {
  InputJax: new TeX({
    packages: PACKAGES,
    maxBuffer: LONGEST_LATEX * 4,
    // Thrown on, an error makes `typeset` fail; otherwise MathJax would draw the message as if it
    // were the formula.
    formatError: (_input: unknown, error: Error) => {
      throw error;
    },
  }),
  OutputJax: new SVG({ fontCache: "local", fontData: MathJaxNewcmFont }),
});

/** The markup of an SVG in `currentColor`. Fails for what is no formula. */
export async function typeset(latex: string, display: boolean): Promise<string> {
  if (latex.length > LONGEST_LATEX) throw new Error("The formula is too long");
  // When letters have to be loaded first, MathJax breaks off, and this converts again once they
  // are there.
  const node: HTMLElement = await mathjax.handleRetriesFor(() => typesetter.convert(latex, { display }));
  const svg = node.querySelector("svg");
  if (!svg) throw new Error("The formula can't be drawn");
  return new XMLSerializer().serializeToString(svg);
}
