import { FileText, Image, LayoutTemplate, type LucideIcon } from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";

export interface SiteTemplate {
  id: string;
  icon: LucideIcon;
  label: TextKey;
  description: TextKey;
  /** The texts of the site's files by path. */
  files(name: string, words: TemplateWords): Record<string, string>;
}

/** What stands there until somebody writes something better, in their language. */
interface TemplateWords {
  intro: string;
  more: string;
  point: string;
}

export const SITE_TEMPLATES: readonly SiteTemplate[] = [
  {
    id: "blank",
    icon: FileText,
    label: "kivsite:template.blank",
    description: "kivsite:template.blankHint",
    files: (name, { intro }) => ({
      "index.html": page(name, `<main>\n      <h1>${escaped(name)}</h1>\n      <p>${intro}</p>\n    </main>`),
      "style.css": BASE,
    }),
  },
  {
    id: "landing",
    icon: LayoutTemplate,
    label: "kivsite:template.landing",
    description: "kivsite:template.landingHint",
    files: (name, { intro, more, point }) => ({
      "index.html": page(
        name,
        `<header class="hero">
      <h1>${escaped(name)}</h1>
      <p>${intro}</p>
      <a class="button" href="#more">${more}</a>
    </header>
    <main id="more" class="cards">
      <section><h2>${point} 1</h2><p>${intro}</p></section>
      <section><h2>${point} 2</h2><p>${intro}</p></section>
      <section><h2>${point} 3</h2><p>${intro}</p></section>
    </main>`,
      ),
      "style.css": `${BASE}
.hero { padding: 20vh 0 12vh; text-align: center; }
.hero h1 { font-size: clamp(2rem, 7vw, 4rem); }
.button { display: inline-block; margin-top: 1.5rem; padding: 0.6rem 1.4rem; border-radius: 0.5rem; background: CanvasText; color: Canvas; text-decoration: none; }
.cards { display: grid; grid-template-columns: repeat(auto-fit, minmax(14rem, 1fr)); gap: 1rem; }
.cards section { padding: 1rem 1.25rem; border: 1px solid color-mix(in srgb, CanvasText 15%, Canvas); border-radius: 0.75rem; }
`,
    }),
  },
  {
    id: "gallery",
    icon: Image,
    label: "kivsite:template.gallery",
    description: "kivsite:template.galleryHint",
    files: (name) => ({
      "index.html": page(
        name,
        `<main>
      <h1>${escaped(name)}</h1>
      <div id="gallery" class="gallery"></div>
    </main>
    <script src="gallery.js"></script>`,
      ),
      "gallery.js": `// Put your pictures beside this file and name them here.
const pictures = [];

for (const name of pictures) {
  const picture = new Image();
  picture.src = name;
  picture.alt = name.replace(/\\.\\w+$/, "");
  picture.loading = "lazy";
  document.getElementById("gallery").append(picture);
}
`,
      "style.css": `${BASE}
.gallery { columns: 16rem; column-gap: 1rem; margin-top: 2rem; }
.gallery img { width: 100%; margin-bottom: 1rem; border-radius: 0.5rem; }
`,
    }),
  },
];

const BASE = `:root { color-scheme: light dark; font: 1rem/1.6 system-ui, sans-serif; }
body { max-width: 64rem; margin: 0 auto; padding: 2rem 1.25rem; }
h1 { line-height: 1.2; text-wrap: balance; }
`;

const page = (name: string, body: string) => `<!doctype html>
<html>
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>${escaped(name)}</title>
    <link rel="stylesheet" href="style.css">
  </head>
  <body>
    ${body}
  </body>
</html>
`;

const escaped = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll('"', "&quot;");
