import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ThreadFailure, inThread } from "#machine/threads.ts";
import type { Backend } from "../../core/backend.ts";
import { readContent } from "../content/settle.ts";
import { documentFailure } from "../failures.ts";
import { FILE_CONTEXT, type DocumentRow } from "../schema.ts";
import { inOwnFolder } from "../../core/ownFolder.ts";
import type { FileToWrite } from "./writeFile.ts";

const LIMITS = { megabytes: 2048, seconds: 60 };

/** The document as it is now, as a file for other programs. */
export function exportFile(
  { storage, ...backend }: Backend,
  { id, title }: DocumentRow,
  format: FileToWrite["format"],
): Promise<Uint8Array> {
  return inOwnFolder(async (folder) => {
    const { json } = readContent({ storage, ...backend }, id);
    const text = JSON.stringify(json);
    const pictures = storage
      .filesOf(FILE_CONTEXT, id)
      .filter(({ file_id, content_type }) => content_type.startsWith("image/") && text.includes(file_id))
      .map(({ file_id, content_type }) => ({ id: file_id, content_type }));
    if (format !== "txt")
      for (const picture of pictures) {
        const content = await storage.contentOf(picture.id, FILE_CONTEXT, id);
        await writeFile(join(folder, picture.id), content ?? "");
      }
    const file: FileToWrite = { folder, format, title, document: json, pictures };
    const path = (await inThread(import.meta.resolve("./writeFile.ts"), file, LIMITS).catch((error) => {
      throw error instanceof ThreadFailure ? documentFailure("CONTENT_TOO_LARGE") : error;
    })) as string;
    return format === "pdf"
      ? backend.hiddenPages.print(await readFile(path, "utf8"))
      : new Uint8Array(await readFile(path));
  });
}
