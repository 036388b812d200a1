/*
 * Turns a table's rows, already texts, into one HTML document ready for printing. `htmlPage`
 * escapes what it puts into cells, headings and title, and takes its inline CSS from `styles`,
 * where the number of columns sets the font size. A long table is printed as several such
 * documents, and `isFirst` keeps its title to the first of them.
 */
import { escapeHtml } from "#protocol/docs/escape.ts";
import { languageIn } from "#protocol/language.ts";
import { SIGNS } from "../../../core/quietPage.ts";

export interface PrintedTable {
  title: string;
  orientation: "portrait" | "landscape";
  fields: readonly { name: string; field_type: string }[];
  hasHeading: boolean;
}

/** Points, by how many columns share the width of a page. */
const sizeFor = (columns: number) => Math.max(4, Math.min(9, Math.round(110 / (columns + 4)) + 1));

/** A page to print, whose heading comes again on each sheet. */
export function htmlPage(
  { title, orientation, fields, hasHeading }: PrintedTable,
  rows: readonly (readonly string[])[],
  isFirst: boolean,
): string {
  // Looked up by column, so that a row must have its cells in the order of `fields`. Headings use
  // it as well and stand right-aligned above their numbers.
  const isNumber = fields.map(({ field_type }) => ["number", "currency", "percent"].includes(field_type));
  const cells = (row: readonly string[], tag: "td" | "th") =>
    row
      .map((text, index) => `<${tag}${isNumber[index] ? " class=n" : ""}>${escapeHtml(text)}</${tag}>`)
      .join("");
  const heading = hasHeading
    ? `<thead><tr>${cells(
        fields.map(({ name }) => name),
        "th",
      )}</tr></thead>`
    : "";
  // Taken from the title and these rows, so that pieces of one table can differ.
  const language = languageIn(`${title} ${rows.join(" ")}`) ?? "zh-CN";
  return `<html lang="${language}"><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${styles(orientation, fields.length)}</style>
${isFirst && title ? `<h1>${escapeHtml(title)}</h1>` : ""}
<table>${heading}<tbody>${rows.map((row) => `<tr>${cells(row, "td")}</tr>`).join("\n")}</tbody></table>`;
}

/**
 * With 10 columns the text has 9pt, with 20 it has 6pt (110 / 24 rounds to 5, plus 1), and from 30
 * on it stays at 4pt.
 */
const styles = (orientation: string, columns: number) => `${SIGNS}
@page { size: A4 ${orientation}; margin: 12mm }
body { margin: 0; font: ${sizeFor(columns)}pt/1.4 system-ui, var(--signs), sans-serif; color: #1c1c1a }
h1 { font-size: 15pt; font-weight: 600; margin: 0 0 4mm }
table { width: 100%; border-collapse: collapse }
th, td { padding: .35em .5em; border-bottom: .5pt solid #d9d7d0; text-align: left; vertical-align: top; white-space: pre-wrap; overflow-wrap: anywhere }
th { font-weight: 600; border-bottom: 1pt solid #8a877d }
.n { text-align: right; font-variant-numeric: tabular-nums }
tr { break-inside: avoid }`;
