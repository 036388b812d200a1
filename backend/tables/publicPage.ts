/*
 * Draws one part of a table as a complete HTML page without scripts. `publicPage` settles the
 * fields first, asks for the records of that part with the role of a viewer, and fills the
 * template. The same list of fields serves the question, the head of the table and the cells, so
 * columns and values stay in step. `createCells` prepares the drawing of cells once per page, and
 * `partsAround` with `drawPart` makes the links to other parts.
 */
import { html, raw } from "hono/html";
import type { ShareLink } from "#protocol/api/resource.ts";
import { type Language, languageIn } from "#protocol/language.ts";
import { CHOICE_COLOR_HEX_MAP } from "#protocol/tables/choiceColors.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, TableView } from "#protocol/tables/model.ts";
import type { Backend } from "../core/backend.ts";
import { PALETTE } from "../core/quietPage.ts";
import { viewsOf } from "./catalog/viewRows.ts";
import { fieldsOf, hasHiddenFields, type StoredField } from "./fields.ts";
import type { ViewQuestion } from "./query/asked.ts";
import { resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";
import { findTable } from "./schema.ts";
import { askForRecords, createCellTexts, listOf } from "./tableTexts.ts";

/** Headers of a page that loads nothing: whoever reads it tells nobody. */
const HEADERS = {
  "Content-Type": "text/html; charset=utf-8",
  "Content-Security-Policy":
    "default-src 'none'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  "X-Content-Type-Options": "nosniff",
};

/**
 * What people see who have a public link: the first view as it is now, to read, without fields that not everybody may
 * see. Long ones come in parts.
 */
export async function publicPage(
  backend: Backend,
  id: string,
  link: ShareLink,
  { part, language }: { part: number; language: Language },
): Promise<Response> {
  const { db } = backend;
  // The table must exist and have at least one view: neither is checked here, so the caller has to
  // see to it.
  const table = findTable(db, id)!;
  const [view] = viewsOf(db, id) as [TableView, ...TableView[]];
  // Hidden fields go before the view puts the rest in order, so even a view that names them can't
  // bring them back as columns.
  const fields = resolveDisplayedFields(
    fieldsOf(db, id).filter((field) => !hasHiddenFields([field])),
    view,
  );
  // Filters and sorts of the view stay in force, also those on fields left out above. Only the
  // groups are emptied, so rows come in the order of the sorts alone.
  const question: ViewQuestion = {
    tableId: id,
    // also a board or a calendar is a list here
    view: { ...view, view_type: "grid", config: {}, groups: [] },
    role: "viewer",
    query: { fields: fields.map((field) => field.id), page_size: TABLE_LIMITS.page, page: part },
  };
  const { records, total } = await askForRecords(backend, question);
  // An empty table still has one part. If a page held 100 records, 250 of them would make 3 parts,
  // and a request for part 7 would be answered with part 3. The second call asks for a part that
  // exists, so it ends there unless the table shrinks again meanwhile.
  const parts = Math.max(1, Math.ceil(total / TABLE_LIMITS.page));
  // it has become shorter
  if (part > parts) return publicPage(backend, id, link, { part: parts, language });
  const drawCell = createCells(backend, table.organization_id, fields, records, language);

  // Parts count from 1, records here from 0: with pages of 100, part 3 starts at 200 and shows
  // "201–250 / 250".
  const first = (part - 1) * TABLE_LIMITS.page;
  const shown = parts > 1 ? `${first + 1}–${first + records.length} / ${total}` : total;
  // The page's language is looked for in what it shows, and the reader's own is used when none is
  // found there.
  const words = JSON.stringify([table.name, fields.map(({ name }) => name), records]);
  // `html` escapes what is put in, so names and cells can't become markup. The stylesheet needs
  // `raw`, as browsers don't decode escaped quotes inside a style element.
  const text = await html`<!doctype html>
    <html lang="${languageIn(words) ?? language}">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>${table.name}</title>
        <link rel="icon" href="data:," />
        ${raw(`<style>${STYLE}</style>`)}
      </head>
      <body class="${link.allow_copy ? "" : "fixed"}">
        <header>
          <h1>${table.name}</h1>
          ${table.description && html`<p>${table.description}</p>`}
        </header>
        <div class="sheet" tabindex="0">
          <table>
            <thead>
              <tr>
                ${fields.map(({ name, field_type }) => html`<th scope="col" class="${classOfField(field_type)}">${name}</th>`)}
              </tr>
            </thead>
            <tbody>
              ${records.map(
                ({ fields: cells }) =>
                  html`<tr>
                    ${fields.map((field) => html`<td class="${classOfField(field.field_type)}">${drawCell(field, cells[field.id])}</td>`)}
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>
        <footer>
          <span>${shown}</span>
          ${parts > 1 && html`<nav>${partsAround(part, parts).map((other) => drawPart(other, part))}</nav>`}
        </footer>
      </body>
    </html>`;
  return new Response(String(text), { headers: HEADERS });
}

/** The first, the last, and those beside the one that shows. */
const partsAround = (part: number, parts: number): number[] =>
  [...new Set([1, part - 1, part, part + 1, parts])].filter((one) => one >= 1 && one <= parts);

/**
 * A link of just a query keeps the path of the page, so the public address needn't be known here.
 */
const drawPart = (other: number, part: number) =>
  other === part ? html`<b aria-current="page">${other}</b>` : html`<a href="?page=${other}">${other}</a>`;

function createCells(...about: Parameters<typeof createCellTexts>) {
  const textOf = createCellTexts(...about);
  return (field: StoredField, value: CellValue | undefined) => {
    const text = textOf(field, value);
    const { field_type, options } = field;
    // Escaping doesn't change where a link leads, so only http and https become links. Other texts
    // in such a field go on to the plain case below.
    if (field_type === "url" && isWebAddress(text))
      return html`<a href="${text}" rel="noopener noreferrer">${text}</a>`;
    if (["select", "multi_select"].includes(classOfField(field_type)))
      return listOf(value).map((item) => {
        // A value whose choice is gone, or has no label, shows as itself; without a known colour
        // it turns gray.
        const choice = options.choices?.find((one) => one.value === item);
        const color = CHOICE_COLOR_HEX_MAP[choice?.color ?? ""] ?? CHOICE_COLOR_HEX_MAP["gray"]!;
        return html`<span class="tag" style="--tag: ${color}">${choice?.label || item}</span> `;
      });
    return html`<span>${text}</span>`;
  };
}

/**
 * A text that is no full address parses to null and fails, as "example" does. The parser writes
 * the protocol in lower case, so "HTTPS:" passes too.
 */
const isWebAddress = (text: string) => /^https?:$/.test(URL.parse(text)?.protocol ?? "");

/**
 * The body is as high as the window and `.sheet` scrolls within it, which keeps the sticky column
 * heads in sight. Print undoes both, or the rows beyond the window would be cut off.
 */
const STYLE = `${PALETTE}
* { box-sizing: border-box; }
body {
  display: flex; flex-direction: column; height: 100dvh; margin: 0; background: var(--back); color: var(--text);
  font: 14px/1.5 system-ui, -apple-system, "Segoe UI", Roboto, var(--signs), sans-serif;
}
.fixed { user-select: none; }
header { padding: 24px 24px 16px; }
h1 { margin: 0; font-size: 20px; line-height: 1.35; overflow-wrap: anywhere; }
p { margin: 4px 0 0; color: var(--muted); overflow-wrap: anywhere; }
footer { display: flex; gap: 24px; padding: 12px 24px; color: var(--muted); font-variant-numeric: tabular-nums; }
nav { display: flex; gap: 12px; }
nav b { color: var(--text); }
a { color: var(--fill); }
.sheet { margin: 0 24px; overflow: auto; scrollbar-width: thin; scrollbar-color: var(--line) transparent; background: var(--card); border: 1px solid var(--line); border-radius: 8px; }
table { border-collapse: separate; border-spacing: 0; min-width: 100%; }
th, td { min-width: 80px; max-width: 360px; padding: 8px 12px; border-bottom: 1px solid var(--line); text-align: start; vertical-align: top; overflow-wrap: anywhere; }
td span { white-space: pre-wrap; }
tr:last-child td { border-bottom: 0; }
th { position: sticky; top: 0; background: var(--back); color: var(--muted); font-weight: 500; white-space: nowrap; }
.number { text-align: end; font-variant-numeric: tabular-nums; }
.date { white-space: nowrap; }
.tag { display: inline-block; padding: 0 6px; background: color-mix(in srgb, var(--tag) 24%, transparent); border-radius: 4px; }
@media print { body { display: block; height: auto; } .sheet { overflow: visible; } nav { display: none; } }
`;
