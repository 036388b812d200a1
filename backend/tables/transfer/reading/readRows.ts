import { open, readFile } from "node:fs/promises";
import { composed } from "#protocol/composed.ts";
import { decodeText } from "#protocol/decodeText.ts";
import { readDelimited } from "./delimited.ts";
import { readJson } from "./json.ts";
import { type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";
import { readWorkbook } from "./workbook.ts";

export interface TableFile {
  path: string;
  /** Whether a text is JSON, which looks like any other. */
  isJson: boolean;
  /** The sheet of a workbook; the first one that isn't hidden without this. */
  sheetName?: string | undefined;
  /** The encoding of a text, as `TextDecoder` names it; without it its letters tell. */
  encoding?: string | undefined;
  /** The person's, in which short texts are rather written. */
  language?: string | undefined;
}

/** Gives the rows of a file one after another. What it is, its first bytes say. */
export async function readRows(
  { path, isJson, sheetName, encoding, language }: TableFile,
  takeRow: TakeRow,
): Promise<FileFacts> {
  const take: TakeRow = (cells, row) =>
    takeRow(
      cells.map((cell) => (typeof cell === "string" ? composed(cell) : cell)),
      row,
    );
  const begin = await firstBytes(path);
  if (begin === "") throw new UnreadFile("FILE_EMPTY");
  const isOpenDocument = begin.includes("mimetypeapplication/vnd.oasis.opendocument.spreadsheet");
  if (begin.startsWith("PK\x03\x04") && !isOpenDocument) return readWorkbook(path, sheetName, take);
  const bytes = await readFile(path);
  if (begin.startsWith("\xd0\xcf\x11\xe0") || isOpenDocument) {
    const { readOldWorkbook } = await import("./oldWorkbook.ts");
    return readOldWorkbook(bytes, sheetName, take);
  }
  const read = decodeText(bytes, false, language);
  if (!read) throw new UnreadFile("FILE_KIND_UNSUPPORTED");
  const text = encoding && encoding !== read.label ? new TextDecoder(encoding).decode(bytes) : read.text;
  return { ...(await readText(text)), encoding: encoding ?? read.label };

  async function readText(text: string): Promise<FileFacts> {
    if (isJson) return readJson(text, take);
    const kind = workbookIn(text);
    if (!kind) return readDelimited(text, take);
    if (kind === "other") throw new UnreadFile("FILE_KIND_UNSUPPORTED");
    const { readWrittenWorkbook } = await import("./oldWorkbook.ts");
    return readWrittenWorkbook(text, kind, sheetName, take);
  }
}

/** What the text itself says of being a workbook: one of 2003, or a page with tables, as banks and web shops hand out. */
function workbookIn(text: string): "workbook" | "page" | "other" | undefined {
  const begin = text.slice(0, 5000).replace(/<!--.*?-->/gs, "");
  if (!/^\s*</.test(begin)) return undefined;
  if (/<(?:\w+:)?Workbook\b/.test(begin)) return "workbook";
  if (
    /^\s*<(?:!doctype html|html|head|meta|style|body|div|table)\b/i.test(
      begin.replace(/^\s*<\?xml.*?\?>/s, ""),
    )
  )
    return "page";
  return /^\s*<\?xml\b/.test(begin) ? "other" : undefined;
}

async function firstBytes(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(100), 0, 100, 0);
    return buffer.toString("latin1", 0, bytesRead);
  } finally {
    await file.close();
  }
}
