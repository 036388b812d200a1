const POLICY =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data: blob:; font-src data:; media-src data: blob:; base-uri 'none'; form-action 'none'";

const BRINGS_MORE = "script[src], base, iframe, frame, object, embed, meta[http-equiv]";

/** How slides are marked in pages that agents write. */
const SLIDE = ".ppt-slide";

export interface SandboxedDocument {
  srcDoc: string;
  /** How many slides the page has; 0 for an ordinary page. */
  pageCount: number;
}

/**
 * A page by itself: its own scripts and styles work, and nothing else loads or leads away. Of a deck only the slide with
 * this index shows.
 */
export function buildSandboxedHtmlDocument(html: string, pageIndex = 0): SandboxedDocument {
  const page = new DOMParser().parseFromString(html, "text/html");
  for (const element of page.querySelectorAll(BRINGS_MORE)) element.remove();
  // those to a place in the same page lead nowhere else
  for (const link of page.querySelectorAll("a:not([href^='#']), area:not([href^='#'])")) {
    for (const name of ["href", "xlink:href", "target"]) link.removeAttribute(name);
  }
  const policy = page.createElement("meta");
  policy.httpEquiv = "Content-Security-Policy";
  policy.content = POLICY;
  page.head.prepend(policy);

  const slides = [...page.querySelectorAll<HTMLElement>(SLIDE)];
  if (slides.length > 0) showOne(page, slides, pageIndex);
  return { srcDoc: `<!doctype html>\n${page.documentElement.outerHTML}`, pageCount: slides.length };
}

function showOne(page: Document, slides: readonly HTMLElement[], pageIndex: number): void {
  const shown = Math.max(0, Math.min(pageIndex, slides.length - 1));
  for (const [place, { style }] of slides.entries()) {
    if (place !== shown) style.setProperty("display", "none", "important");
    else for (const name of ["margin", "left", "top"]) style.setProperty(name, "0", "important");
  }
  const edges = page.createElement("style");
  edges.textContent = "html,body { margin:0!important; padding:0!important; overflow:hidden!important; }";
  page.head.append(edges);
}
