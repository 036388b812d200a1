import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ThreadFailure, inThread } from "#machine/threads.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import { documentFailure } from "../failures.ts";
import { inOwnFolder } from "../../core/ownFolder.ts";
import type { FileToRead, ReadFile, UnreadReason } from "./readFile.ts";

const LIMITS = { megabytes: 1024, seconds: 60 };

export interface FileToImport {
  name: string;
  content: Uint8Array;
  organizationId: string;
  userId: string;
  /** Where the text gets no title of its own. */
  keepsHeading?: boolean;
}

export interface ImportedFile extends Pick<
  ReadFile,
  "document" | "title" | "pages" | "skipped" | "hasLeftMargins" | "comments"
> {
  /** Stored, and nobody's until a document has taken them in. */
  pictures: string[];
}

/** Makes a text of somebody's file, in a thread that may run out of memory or time alone. */
export function importFile(
  backend: Backend,
  file: FileToImport,
  signal?: AbortSignal,
): Promise<ImportedFile> {
  return inOwnFolder(async (folder) => {
    const path = join(folder, "source");
    await writeFile(path, file.content);
    const { pictures, ...read } = await readInThread(
      { folder, path, name: file.name, keepsHeading: file.keepsHeading === true },
      signal,
    );
    const stored = new Map<string, string>();
    try {
      for (const { id, content_type } of pictures) {
        const { file_id } = await backend.storage.add({
          name: `${id}.${content_type.replace(/^image\/|\+xml$/g, "")}`,
          content_type,
          content: await readFile(join(folder, id)),
          organization_id: file.organizationId,
          user_id: file.userId,
        });
        stored.set(id, file_id);
      }
    } catch (error) {
      backend.storage.discard([...stored.values()]);
      throw error;
    }
    return { ...read, document: withStored(read.document, stored), pictures: [...stored.values()] };
  });
}

async function readInThread(file: FileToRead, signal: AbortSignal | undefined): Promise<ReadFile> {
  const module = import.meta.resolve("./readFile.ts");
  const read = (await inThread(module, file, { ...LIMITS, signal }).catch((error) => {
    if (!(error instanceof ThreadFailure) || error.code === "STOPPED") throw error;
    throw documentFailure(error.code === "CRASHED" ? "FILE_DAMAGED" : "CONTENT_TOO_LARGE");
  })) as ReadFile | { reason: UnreadReason };
  if ("reason" in read) throw documentFailure(read.reason);
  return read;
}

function withStored(node: DocumentNode, stored: ReadonlyMap<string, string>): DocumentNode {
  const fileId = node.type === "image" ? stored.get(String(node.attrs?.fileId)) : undefined;
  if (fileId) return { ...node, attrs: { ...node.attrs, fileId } };
  return node.content ? { ...node, content: node.content.map((child) => withStored(child, stored)) } : node;
}
