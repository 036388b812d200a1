import { createWriteStream } from "node:fs";
import { once } from "node:events";
import { finished } from "node:stream/promises";
import { crc32, createDeflateRaw, type DeflateRaw } from "node:zlib";
import { Zip, type ZipInputFile } from "fflate";

/** What a cell shows, and how. */
export type SheetCell =
  | string
  | number
  | boolean
  | null
  | { value: number; style: "date" | "time" | "percent" }
  /** By the place of one of the sheet's own formats. */
  | { value: number; format: number };

export interface XlsxSheet {
  name: string;
  /** The widths of the columns, in letters. */
  widths: readonly number[];
  /** Whether the first row names the columns and stays in sight. */
  hasHeading: boolean;
  /** Formats for its amounts, such as `#,##0.00 "€"`. */
  formats: readonly string[];
}

const STYLES = { date: 1, time: 2, percent: 3, heading: 4, lines: 5 };
/** A sheet's own formats come behind those styles, and have ids from this one on. */
const [FIRST_FORMAT, FIRST_FORMAT_ID] = [6, 164];
const MOST_LETTERS = 32_767;
/** Fast: such files are large and rarely kept. */
const LEVEL = 3;

/** Writes a workbook with one sheet row by row, without ever holding all of it. */
export async function createXlsxFile(path: string, { name, widths, hasHeading, formats }: XlsxSheet) {
  const zip = createZip(path);
  for (const [part, text] of Object.entries(partsOf(name, formats))) {
    zip.begin(part);
    await zip.write(text);
    await zip.end();
  }
  zip.begin("xl/worksheets/sheet1.xml");
  const view = hasHeading
    ? '<sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>'
    : "";
  const columns = widths
    .map((width, index) => `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1"/>`)
    .join("");
  await zip.write(
    `${HEAD}<worksheet xmlns="${MAIN}">${view}${columns && `<cols>${columns}</cols>`}<sheetData>`,
  );
  let rows = 0;

  return {
    /** Answers the text of a row, which `write` takes, any number at once. */
    row: (cells: readonly SheetCell[]) => {
      const style = hasHeading && rows === 0 ? ` s="${STYLES.heading}"` : "";
      rows++;
      let text = "<row>";
      for (const cell of cells) text += cellXml(cell, style);
      return `${text}</row>`;
    },
    write: zip.write,
    async close() {
      await zip.write("</sheetData></worksheet>");
      await zip.end();
      await zip.close();
    },
  };
}

function cellXml(cell: SheetCell, style: string): string {
  // each cell stands behind the last one, so that empty ones must be there, too
  if (cell === null || cell === "") return "<c/>";
  if (typeof cell === "string")
    return `<c t="inlineStr"${style || (cell.includes("\n") ? LINES : "")}><is><t${BLANKS.test(cell) ? SPACED : ""}>${escapeText(cell)}</t></is></c>`;
  if (typeof cell === "number") return `<c><v>${cell}</v></c>`;
  if (typeof cell === "boolean") return `<c t="b"><v>${cell ? 1 : 0}</v></c>`;
  const look = "format" in cell ? FIRST_FORMAT + cell.format : STYLES[cell.style];
  return `<c s="${look}"><v>${cell.value}</v></c>`;
}

/** The style of a cell with several lines. Without it, they stand behind or over each other. */
const LINES = ` s="${STYLES.lines}"`;
const BLANKS = /^\s|\s$|\n/;
const SPACED = ' xml:space="preserve"';

const NEEDS_CODE = /[&<>"\p{Cc}\uFFFE\uFFFF]|_x[\dA-Fa-f]{4}_/u;

function escapeText(text: string): string {
  const whole = text.length > MOST_LETTERS ? `${text.slice(0, MOST_LETTERS - 1).toWellFormed()}…` : text;
  if (!NEEDS_CODE.test(whole)) return whole;
  return (
    whole
      // else it would be read as the letter that it names
      .replace(/_(?=x[\dA-Fa-f]{4}_)/g, "_x005F_")
      .replace(
        /[^\P{Cc}\t\n]|[\uFFFE\uFFFF]/gu,
        (sign) => `_x${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}_`,
      )
      .replaceAll("&", "&amp;")
      .replaceAll("<", "&lt;")
      .replaceAll(">", "&gt;")
      .replaceAll('"', "&quot;")
  );
}

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";

const partsOf = (name: string, formats: readonly string[]): Record<string, string> => ({
  "[Content_Types].xml": `${HEAD}<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${TYPE}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPE}.worksheet+xml"/><Override PartName="/xl/styles.xml" ContentType="${TYPE}.styles+xml"/></Types>`,
  "_rels/.rels": `${HEAD}<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${RELATIONS}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
  "xl/workbook.xml": `${HEAD}<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><sheets><sheet name="${escapeText(name)}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
  "xl/_rels/workbook.xml.rels": `${HEAD}<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${RELATIONS}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="rId2" Type="${RELATIONS}/styles" Target="styles.xml"/></Relationships>`,
  "xl/styles.xml": `${HEAD}<styleSheet xmlns="${MAIN}">${numberFormats(formats)}<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="${FIRST_FORMAT + formats.length}"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/><xf numFmtId="14" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/><xf numFmtId="22" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/><xf numFmtId="10" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/><xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0" applyAlignment="1"><alignment wrapText="1"/></xf>${formats.map((_, index) => `<xf numFmtId="${FIRST_FORMAT_ID + index}" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>`).join("")}</cellXfs></styleSheet>`,
});

const numberFormats = (codes: readonly string[]) =>
  codes.length === 0
    ? ""
    : `<numFmts count="${codes.length}">${codes
        .map(
          (code, index) => `<numFmt numFmtId="${FIRST_FORMAT_ID + index}" formatCode="${escapeText(code)}"/>`,
        )
        .join("")}</numFmts>`;

/** An archive of files that come one after another and whose sizes nobody knows before their end. */
function createZip(path: string) {
  const file = createWriteStream(path);
  const zip = new Zip((error, bytes) => void (error ? file.destroy(error) : file.write(bytes)));
  let entry: ZipInputFile;
  let packing: DeflateRaw;

  return {
    begin(filename: string) {
      entry = { filename, size: 0, crc: 0, compression: DEFLATED };
      zip.add(entry);
      packing = createDeflateRaw({ level: LEVEL, chunkSize: 256 * 1024 });
      packing.on("data", (packed: Buffer<ArrayBuffer>) => entry.ondata!(null, packed, false));
    },
    async write(text: string) {
      const bytes = Buffer.from(text);
      entry.crc = crc32(bytes, entry.crc);
      entry.size += bytes.length;
      if (!packing.write(bytes)) await once(packing, "drain");
      if (file.writableNeedDrain) await once(file, "drain");
    },
    async end() {
      packing.end();
      await finished(packing);
      entry.ondata!(null, new Uint8Array(), true);
    },
    async close() {
      zip.end();
      file.end();
      await finished(file);
    },
  };
}

const DEFLATED = 8;
