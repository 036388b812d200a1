import { html, raw } from "hono/html";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { ShareLink } from "#protocol/api/resource.ts";
import type { ViewRecordsResponse } from "#protocol/api/table.ts";
import { cellText } from "#protocol/tables/cellText.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, TableRecord, TableView } from "#protocol/tables/model.ts";
import type { Backend } from "../core/backend.ts";
import { PALETTE } from "../core/quietPage.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { viewsOf } from "./catalog/viewRows.ts";
import { fieldsOf, hasHiddenFields, type StoredField } from "./fields.ts";
import type { ViewQuestion } from "./query/asked.ts";
import { shownFields } from "./query/shownFields.ts";
import { findTable } from "./schema.ts";

/** Loads nothing: whoever reads it tells nobody. */
const HEADERS = {
  "Content-Type": "text/html; charset=utf-8",
  "Content-Security-Policy":
    "default-src 'none'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  "X-Content-Type-Options": "nosniff",
};

/** What people see who have a public link: the first view as it is now, to read, without fields that not everybody may see. */
export async function publicPage(backend: Backend, id: string, link: ShareLink): Promise<Response> {
  const { db, reader } = backend;
  const table = findTable(db, id)!;
  const [view] = viewsOf(db, id) as [TableView, ...TableView[]];
  const fields = shownFields(
    fieldsOf(db, id).filter((field) => !hasHiddenFields([field])),
    view,
  );
  const question: ViewQuestion = {
    tableId: id,
    view: { ...view, groups: [] },
    role: "viewer",
    query: { fields: fields.map((field) => field.id), page_size: TABLE_LIMITS.page },
  };
  const answer = new TextDecoder().decode(await reader("tables").ask("viewRecords", question));
  const page = (JSON.parse(answer) as ApiEnvelope<ViewRecordsResponse>).data!;
  const records = page.records as TableRecord[];
  const textOf = createTexts(backend, table.organization_id, fields, records);

  const isWhole = records.length === page.total;
  const text = await html`<!doctype html>
    <html>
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
          <p>${table.description}</p>
        </header>
        <div class="sheet">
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
                    ${fields.map(
                      (field) =>
                        html`<td class="${classOfField(field.field_type)}">
                          <span>${textOf(field, cells[field.id])}</span>
                        </td>`,
                    )}
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>
        <footer>${isWhole ? page.total : `${records.length} / ${page.total}`}</footer>
      </body>
    </html>`;
  return new Response(String(text), { headers: HEADERS });
}

/** Cells as text, with people by the names that they have in the organisation. */
function createTexts(
  { db }: Backend,
  organizationId: string,
  fields: readonly StoredField[],
  records: readonly TableRecord[],
) {
  const people = fields.filter(({ field_type }) => classOfField(field_type) === "user");
  const ids = records.flatMap(({ fields: cells }) =>
    people.flatMap(({ id }) => (cells[id] ?? []) as string[]),
  );
  const profiles = profilesIn(db, organizationId, [...new Set(ids)]);
  const names = new Map(profiles.map(({ id, nickname }) => [id, nickname]));
  return (field: StoredField, value: CellValue | undefined): string => {
    if (people.includes(field)) {
      const ids = (Array.isArray(value) ? value : [value]) as string[];
      return ids.map((id) => names.get(id) ?? "").join(", ");
    }
    return cellText(field, value);
  };
}

const STYLE = `${PALETTE}
* { box-sizing: border-box; }
body {
  margin: 0; background: var(--back); color: var(--text);
  font: 14px/1.5 system-ui, -apple-system, "Segoe UI", Roboto, "PingFang SC", "Hiragino Sans", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif;
}
.fixed { user-select: none; }
header, footer { padding: 24px; }
h1 { margin: 0; font-size: 20px; overflow-wrap: anywhere; }
p { margin: 4px 0 0; color: var(--muted); overflow-wrap: anywhere; }
footer { color: var(--muted); }
.sheet { margin: 0 24px; overflow-x: auto; background: var(--card); border: 1px solid var(--line); border-radius: 8px; }
table { border-collapse: collapse; min-width: 100%; }
th, td { max-width: 360px; padding: 8px 12px; border-bottom: 1px solid var(--line); text-align: start; vertical-align: top; overflow-wrap: anywhere; }
td span { white-space: pre-wrap; }
tr:last-child td { border-bottom: 0; }
th { color: var(--muted); font-weight: 500; white-space: nowrap; }
.number { text-align: end; font-variant-numeric: tabular-nums; }
`;
