import { open, readFile } from "node:fs/promises";
import { readDelimited } from "./delimited.ts";
import { readJson } from "./json.ts";
import { type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";
import { readWorkbook } from "./workbook.ts";

export interface TableFile {
  path: string;
  /** Of a text, which looks like any other. */
  isJson: boolean;
  /** Of a workbook; the first one that isn't hidden without it. */
  sheetName?: string | undefined;
}

/** Gives the rows of a file one after another. What it is, its first bytes say. */
export async function readRows({ path, isJson, sheetName }: TableFile, take: TakeRow): Promise<FileFacts> {
  const begin = await firstBytes(path);
  if (begin === "") throw new UnreadFile("FILE_EMPTY");
  if (begin.startsWith("504b0304")) return readWorkbook(path, sheetName, take);
  const bytes = await readFile(path);
  if (begin === "d0cf11e0") {
    const { readOldWorkbook } = await import("./oldWorkbook.ts");
    return readOldWorkbook(bytes, sheetName, take);
  }
  return isJson ? readJson(bytes, take) : readDelimited(bytes, take);
}

async function firstBytes(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4, 0);
    return buffer.toString("hex", 0, bytesRead);
  } finally {
    await file.close();
  }
}
