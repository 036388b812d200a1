import { html, raw } from "hono/html";
import type { ShareLink } from "#protocol/api/resource.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToHtml } from "#protocol/docs/toHtml.ts";
import type { Backend } from "../core/backend.ts";
import { PALETTE } from "../core/quietPage.ts";
import { assetsOf } from "./catalog/records.ts";
import { readContent } from "./content/settle.ts";
import { addressForLink } from "./htmlBlocks.ts";
import { findDocument } from "./schema.ts";

/** Only the document's own pictures and pages show: whoever reads it tells nobody else. */
const HEADERS = {
  "Content-Type": "text/html; charset=utf-8",
  "Content-Security-Policy":
    "default-src 'none'; style-src 'unsafe-inline'; img-src 'self' data:; frame-src 'self'; " +
    "base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  "X-Content-Type-Options": "nosniff",
};

/** What people see who have a public link: the text as it is now, to read. */
export async function publicPage(backend: Backend, id: string, link: ShareLink): Promise<Response> {
  const { title, icon, cover_image, cover_position } = findDocument(backend.db, id)!;
  const assets = assetsOf(backend, id);
  const shown = withoutOthers(readContent(backend, id).json, (blockId) =>
    addressForLink(backend, id, blockId, link),
  );
  const text = await withFormulas(documentToHtml(shown, { whole: true, assets }));
  const cover = assets[cover_image]?.url;
  const page = html`<!doctype html>
    <html>
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>${title || "Norvane"}</title>
        <link rel="icon" href="data:," />
        ${raw(`<style>${STYLE}</style>`)}
      </head>
      <body class="${link.allow_copy ? "" : "fixed"}">
        ${cover && html`<img class="cover" src="${cover}" alt="" style="object-position: 50% ${cover_position}%" />`}
        <main>
          <h1 class="title">${icon.length <= ICON_LENGTH && icon} ${title}</h1>
          ${raw(text)}
        </main>
      </body>
    </html>`;
  // the page may be open under another name of this backend
  const own = String(await page).replaceAll(`src="${backend.url()}/`, 'src="/');
  return new Response(own, { headers: HEADERS });
}

/** An emoji; anything longer is the name of a drawn sign, or an address. */
const ICON_LENGTH = 8;

/** Pages get an address that this reader may open, and films a link, since playing them tells others who reads. */
function withoutOthers(node: DocumentNode, addressOf: (blockId: string) => string): DocumentNode {
  const { type, attrs = {}, content } = node;
  if (type === "htmlBlock" && attrs.fileId)
    return { ...node, attrs: { ...attrs, src: addressOf(String(attrs.blockId)) } };
  if (type === "youtube" && typeof attrs.src === "string") {
    const marks = [{ type: "link", attrs: { href: attrs.src } }];
    return { type: "paragraph", content: [{ type: "text", text: attrs.src, marks }] };
  }
  return content ? { ...node, content: content.map((child) => withoutOthers(child, addressOf)) } : node;
}

/** Formulas as browsers draw them by themselves. */
async function withFormulas(text: string): Promise<string> {
  if (!text.includes('<code class="math">')) return text;
  const { default: katex } = await import("katex");
  return text.replace(
    /<(div|span) class="math-\w+" data-latex="[^"]*"><code class="math">([^<]*)<\/code>/g,
    (_, tag: string, latex: string) =>
      `<${tag}>${katex.renderToString(unescapeHtml(latex), { output: "mathml", throwOnError: false, displayMode: tag === "div" })}`,
  );
}

const ENTITIES: Record<string, string> = { lt: "<", gt: ">", quot: '"', "#39": "'", amp: "&" };
const unescapeHtml = (text: string) =>
  text.replace(/&(lt|gt|quot|#39|amp);/g, (_, name: string) => ENTITIES[name]!);

const STYLE = `${PALETTE}
* { box-sizing: border-box; }
body {
  margin: 0; background: var(--card); color: var(--text);
  font: 16px/1.7 system-ui, -apple-system, "Segoe UI", Roboto, "PingFang SC", "Hiragino Sans", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif;
}
.fixed { user-select: none; }
.cover { display: block; width: 100%; height: 30vh; max-height: 280px; object-fit: cover; }
main { max-width: 768px; margin: 0 auto; padding: 48px 24px 96px; overflow-wrap: anywhere; }
h1, h2, h3, h4, h5, h6 { margin: 1.6em 0 0.5em; line-height: 1.3; text-wrap: balance; }
h1 { font-size: 1.75em; } h2 { font-size: 1.4em; } h3 { font-size: 1.2em; } h4, h5, h6 { font-size: 1em; }
.title { margin: 0 0 1em; font-size: 2.25em; }
p { margin: 0.6em 0; min-height: 1.7em; }
li > p, td > p, th > p, li > div > p { margin: 0.2em 0; }
a { color: var(--fill); }
main img { max-width: 100%; height: auto; border-radius: 6px; }
hr { margin: 2em 0; border: 0; border-top: 1px solid var(--line); }
blockquote { margin: 1em 0; padding-left: 16px; border-left: 3px solid var(--line); color: var(--muted); }
pre { padding: 16px; overflow-x: auto; background: var(--back); border: 1px solid var(--line); border-radius: 8px; }
code { font: 0.875em/1.6 ui-monospace, "Cascadia Code", Menlo, Consolas, monospace; }
:not(pre) > code { padding: 2px 5px; background: var(--back); border-radius: 4px; }
table { display: block; width: max-content; max-width: 100%; margin: 1em 0; overflow-x: auto; border-collapse: collapse; }
th, td { min-width: 80px; padding: 4px 12px; border: 1px solid var(--line); text-align: start; vertical-align: top; }
th { background: var(--back); }
mark { padding: 0 2px; color: inherit; background: hsl(45 95% 60% / 0.4); border-radius: 2px; }
.task-list { padding: 0; list-style: none; }
.task-list li { display: flex; gap: 8px; }
.task-list li > label { padding-top: 3px; }
.task-list li > div { flex: 1; min-width: 0; }
.kivdata-block, .html-block { margin: 1em 0; border: 1px solid var(--line); border-radius: 8px; overflow: hidden; }
.kivdata-block { padding: 4px 16px; color: var(--muted); }
.html-block iframe { display: block; background: #fff; }
`;
