/**
 * Documents name fonts that few computers have. Without a word on their kind, the browser draws all of them in the same
 * letters: code as text, and a novel as a form.
 */
export function addFallbackFonts(): void {
  for (const { cssRules } of document.styleSheets)
    for (const rule of cssRules) if (rule instanceof CSSStyleRule) completeFonts(rule.style);
  for (const { style } of document.querySelectorAll<HTMLElement>("[style*='font-family']"))
    completeFonts(style);
}

function completeFonts(style: CSSStyleDeclaration) {
  const { fontFamily } = style;
  if (!fontFamily || GENERIC.test(fontFamily)) return;
  // those of the document's theme have names of their own
  const named = fontFamily.replace(/var\((--[\w-]+)\)/g, (_, name: string) => themeFont(name));
  style.fontFamily = `${fontFamily}, ${kindOf(named.split(",")[0]!)}`;
}

const GENERIC = /(^|,\s*)(serif|sans-serif|monospace|inherit)$/;

const themeFont = (name: string) =>
  getComputedStyle(document.querySelector("section.docx") ?? document.body).getPropertyValue(name);

export function kindOf(font: string): "serif" | "sans-serif" | "monospace" {
  if (/mono|courier|consolas|menlo|typewriter|\bcode\b/i.test(font)) return "monospace";
  return SERIF.test(font) ? "serif" : "sans-serif";
}

const SERIF =
  /\bserif|times|roman|cambria|georgia|garamond|palatino|antiqua|bookman|century(?! gothic)|constantia|minion|caslon|baskerville|didot|bodoni|mincho|明朝|simsun|songti|宋|mingliu|明體|fangsong|kaiti|楷|batang|바탕/i;
