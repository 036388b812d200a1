/*
 * Packs rows of values into a minimal xlsx file in memory. workbookOf builds the sheet, the book,
 * the content types and two relationship parts as trees, then writes and zips them in one
 * synchronous step. The parts find each other by path and id, so a changed path has to change in
 * the zip's keys, the overrides and the relationships together.
 */
import { strToU8, zipSync } from "fflate";
import { addRelationship, emptyRelationships, OFFICE } from "../package.ts";
import { writeXml, xml } from "../xml.ts";

type Cell = string | number | undefined;

const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";
export const SHEET = "Sheet1";

/** "A" for 0, "AA" for 26. */
export const columnName = (column: number): string =>
  (column >= 26 ? columnName(Math.floor(column / 26) - 1) : "") + String.fromCharCode(65 + (column % 26));

/** The numbers behind a chart, which opens when somebody edits them. */
export function workbookOf(rows: readonly (readonly Cell[])[]): Uint8Array {
  // References count rows from 1: row 0, column 1 is B1. They hold the other cells in place where
  // an empty one is left out.
  const sheet = xml(
    "worksheet",
    { xmlns: MAIN },
    xml(
      "sheetData",
      {},
      rows.map((cells, row) =>
        xml(
          "row",
          { r: row + 1 },
          cells.map((cell, column) => cellElement(cell, `${columnName(column)}${row + 1}`)),
        ),
      ),
    ),
  );
  // rId1 has to be the id of the worksheet's relationship in inBook.
  const book = xml(
    "workbook",
    { xmlns: MAIN, "xmlns:r": OFFICE },
    xml("sheets", {}, xml("sheet", { name: SHEET, sheetId: 1, "r:id": "rId1" })),
  );
  const types = xml(
    "Types",
    { xmlns: "http://schemas.openxmlformats.org/package/2006/content-types" },
    xml("Default", {
      Extension: "rels",
      ContentType: "application/vnd.openxmlformats-package.relationships+xml",
    }),
    xml("Override", { PartName: "/xl/workbook.xml", ContentType: `${TYPE}.sheet.main+xml` }),
    xml("Override", { PartName: "/xl/worksheets/sheet1.xml", ContentType: `${TYPE}.worksheet+xml` }),
  );
  const [root, inBook] = [emptyRelationships(), emptyRelationships()];
  addRelationship(root, "officeDocument", "xl/workbook.xml");
  // This target is relative to xl/, the folder of the workbook, while the one above starts at the
  // root.
  addRelationship(inBook, "worksheet", "worksheets/sheet1.xml");
  const parts = {
    "[Content_Types].xml": types,
    "_rels/.rels": root,
    "xl/workbook.xml": book,
    "xl/_rels/workbook.xml.rels": inBook,
    "xl/worksheets/sheet1.xml": sheet,
  };
  return zipSync(
    Object.fromEntries(Object.entries(parts).map(([name, part]) => [name, strToU8(writeXml(part))])),
  );
}

function cellElement(cell: Cell, r: string) {
  // Numbers are tested first, so that 0 is kept. NaN and infinities give no cell, and neither do
  // empty text and undefined below.
  if (typeof cell === "number") return Number.isFinite(cell) && xml("c", { r }, xml("v", {}, String(cell)));
  return Boolean(cell) && xml("c", { r, t: "inlineStr" }, xml("is", {}, xml("t", {}, cell)));
}
