import DOMPurify from "dompurify";
import { initialize, render } from "mermaid";

/** The last drawing: they are made one after the other, as the renderer has one look for all, and draws in the page. */
let last: Promise<unknown> = Promise.resolve();

/** An SVG without anything that could run or load. Fails with words on what is wrong with the source. */
export function drawDiagram(id: string, source: string, isDark: boolean): Promise<string> {
  const drawing = last.then(() => draw(id, source, isDark));
  last = drawing.catch(() => undefined);
  return drawing;
}

async function draw(id: string, source: string, isDark: boolean): Promise<string> {
  initialize({
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    theme: "base",
    darkMode: isDark,
    themeVariables: colors(isDark),
  });
  const { svg } = await render(id, source);
  return DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    // a style could fetch things from elsewhere
    FORBID_TAGS: ["image", "a", "foreignObject"],
  });
}

/** The renderer calculates with its colours, and needs them as numbers. */
function colors(isDark: boolean) {
  const style = getComputedStyle(document.documentElement);
  const token = (name: string) => `hsl(${style.getPropertyValue(name).trim().replaceAll(" ", ",")})`;
  return {
    darkMode: isDark,
    // by its name: what only a variable holds is left out
    fontFamily: style.getPropertyValue("--font-ui").trim(),
    fontSize: "13px",
    background: token("--surface"),
    primaryColor: token("--sunken"),
    primaryTextColor: token("--foreground"),
    primaryBorderColor: token("--border-strong"),
    secondaryColor: token("--raised"),
    tertiaryColor: token("--background"),
    lineColor: token("--muted-foreground"),
    textColor: token("--foreground"),
    noteBkgColor: token("--sunken"),
    noteTextColor: token("--foreground"),
    noteBorderColor: token("--border"),
  };
}
