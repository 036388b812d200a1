/*
 * Turns a stored document into the bytes of a file. Its pictures are laid into a folder made for
 * this export, embedded tables are replaced by their first rows, and a thread then writes the file
 * there. The thread gets only plain data and the folder's path, so all that needs the backend is
 * read before it starts. Its answer is the path of the result, which is read while the folder is
 * still in use.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ThreadFailure, inThread } from "#machine/threads.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Language } from "#protocol/language.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { readTableText } from "../../tables/tableTexts.ts";
import { readContent } from "../content/settle.ts";
import { documentFailure } from "../failures.ts";
import { FILE_CONTEXT, type DocumentRow } from "../schema.ts";
import { inOwnFolder } from "../../core/ownFolder.ts";
import type { FileToWrite } from "./writeFile.ts";

const LIMITS = { megabytes: 2048, seconds: 60 };

export interface Export {
  format: FileToWrite["format"];
  /** The person for whom it is exported: tables show what they may see. */
  who: Actor;
  language: Language;
}

/** The document as it is now, as a file for other programs. */
export function exportFile(
  backend: Backend,
  { id, title }: DocumentRow,
  { format, who, language }: Export,
): Promise<Uint8Array> {
  const { storage } = backend;
  return inOwnFolder(async (folder) => {
    const { json } = readContent(backend, id);
    const text = JSON.stringify(json);
    // Files that belong to the document but are no longer mentioned in its content stay out. The
    // search runs over the JSON, so it finds an id at any depth.
    const pictures = storage
      .filesOf(FILE_CONTEXT, id)
      .filter(({ file_id, content_type }) => content_type.startsWith("image/") && text.includes(file_id))
      .map(({ file_id, content_type }) => ({ id: file_id, content_type }));
    if (format !== "txt")
      for (const picture of pictures) {
        const content = await storage.contentOf(picture.id, FILE_CONTEXT, id);
        // A picture whose content is gone becomes an empty file, so each listed picture has a file
        // under its id.
        await writeFile(join(folder, picture.id), content ?? "");
      }
    const readTable = (tableId: string, viewId: unknown) =>
      readTableText(backend, who, { tableId, viewId, documentId: id, rows: TABLE_ROWS, language });
    // Only spares the walk through the tree. A document whose words happen to match is walked too,
    // but the type of each node decides there.
    const document = text.includes('"kivdataBlock"') ? await withTables(json, readTable) : json;
    const file: FileToWrite = { folder, format, title, document, pictures };
    const path = (await inThread(import.meta.resolve("./writeFile.ts"), file, LIMITS).catch((error) => {
      // Failures of the thread itself are told as content that is too large; all other errors go
      // on unchanged.
      throw error instanceof ThreadFailure ? documentFailure("CONTENT_TOO_LARGE") : error;
    })) as string;
    // For a PDF the thread leaves text that still has to be printed; the other formats are
    // finished files.
    return format === "pdf"
      ? backend.hiddenPages.print(await readFile(path, "utf8"))
      : new Uint8Array(await readFile(path));
  });
}

/** How many rows of each table stand in an exported document. */
const TABLE_ROWS = 200;

/** Other programs can't show the table itself: its first rows come along. */
async function withTables(
  node: DocumentNode,
  read: (tableId: string, viewId: unknown) => ReturnType<typeof readTableText>,
): Promise<DocumentNode> {
  // A new list instead of a map, since one table block becomes two or three nodes.
  const content: DocumentNode[] = [];
  for (const child of node.content ?? []) {
    const { tableId, viewId } = child.attrs ?? {};
    const table =
      child.type === "kivdataBlock" && typeof tableId === "string" && (await read(tableId, viewId));
    // Also taken by a table block for which nothing could be read: it stays in the document as it
    // was.
    if (!table) {
      content.push(child.content ? await withTables(child, read) : child);
      continue;
    }
    const { name, columns, rows, total } = table;
    const cells = (type: string, texts: string[]): DocumentNode => ({
      type: "tableRow",
      content: texts.map((text) => ({ type, content: [line(text)] })),
    });
    content.push(line(name, [{ type: "bold" }]), {
      type: "table",
      content: [cells("tableHeader", columns), ...rows.map((row) => cells("tableCell", row))],
    });
    // Says that rows are left out: with 200 of 950 it reads "1–200 / 950". A table that fits gets
    // no such line.
    if (rows.length < total) content.push(line(`1–${rows.length} / ${total}`));
  }
  return node.content ? { ...node, content } : node;
}

const line = (text: string, marks?: DocumentNode["marks"]): DocumentNode => ({
  type: "paragraph",
  ...(text && { content: [{ type: "text", text, ...(marks && { marks }) }] }),
});
