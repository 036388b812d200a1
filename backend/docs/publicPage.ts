import { html, raw } from "hono/html";
import type { ShareLink } from "#protocol/api/resource.ts";
import { documentToHtml } from "#protocol/docs/toHtml.ts";
import { languageIn } from "#protocol/language.ts";
import type { Backend } from "../core/backend.ts";
import { assetsOf } from "./catalog/records.ts";
import { readContent } from "./content/settle.ts";
import { addressForLink } from "./htmlBlocks.ts";
import { findDocument } from "./schema.ts";
import { STYLE, withFormulas, withoutOthers, withWholeWords } from "./textPage.ts";

/** The headers of a public document. Only its own pictures and pages show: whoever reads it tells nobody else. */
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
  const text = withWholeWords(await withFormulas(documentToHtml(shown, { whole: true, assets })));
  const cover = assets[cover_image]?.url;
  const page = html`<!doctype html>
    <html lang="${languageIn(title + text) ?? "zh-CN"}">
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
