/*
 * Reads a file in a worker thread and hands back a document whose pictures have ids of the
 * storage. The bytes are written into a temporary folder, the thread reads them there, and the
 * pictures it found lie in the same folder under ids of their own. Importing stores each picture
 * and then swaps those ids in the document for the stored ones. Reading only the words takes the
 * same path but stores nothing. Failures of the thread and refusals that it returns both become
 * document failures.
 */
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
  /** Whether the text keeps its first heading where it gets no title of its own. */
  keepsHeading?: boolean;
}

export interface ImportedFile extends Pick<
  ReadFile,
  "document" | "title" | "pages" | "skipped" | "hasLeftMargins" | "comments"
> {
  /** The stored pictures, which are nobody's until a document has taken them in. */
  pictures: string[];
}

/** Makes a text of somebody's file, in a thread that may run out of memory or time alone. */
export function importFile(
  backend: Backend,
  file: FileToImport,
  signal?: AbortSignal,
): Promise<ImportedFile> {
  // The pictures are files in this folder, so they have to be read and stored before this callback
  // ends.
  return inOwnFolder(async (folder) => {
    const { pictures, ...read } = await readInThread(folder, file, signal);
    const stored = new Map<string, string>();
    try {
      for (const { id, content_type } of pictures) {
        // The name gets its ending from the media type: "image/svg+xml" loses both "image/" and
        // "+xml", which leaves "svg".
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
      // The caller never learns the ids of an import that fails halfway, so the pictures stored up
      // to then are given up here.
      backend.storage.discard([...stored.values()]);
      throw error;
    }
    return { ...read, document: withStored(read.document, stored), pictures: [...stored.values()] };
  });
}

/** What somebody's file says; nothing of it is stored, so that its pictures are left out. */
export const readWords = (
  file: Pick<FileToImport, "name" | "content">,
  signal: AbortSignal,
): Promise<ReadFile> =>
  inOwnFolder(async (folder) => {
    const read = await readInThread(folder, { ...file, keepsHeading: true }, signal);
    // Every picture has an entry, so no node keeps an id that only meant something in the folder.
    const nowhere = new Map(read.pictures.map(({ id }) => [id, ""]));
    return { ...read, document: withStored(read.document, nowhere) };
  });

async function readInThread(
  folder: string,
  { name, content, keepsHeading = false }: Pick<FileToImport, "name" | "content" | "keepsHeading">,
  signal: AbortSignal | undefined,
): Promise<ReadFile> {
  const path = join(folder, "source");
  await writeFile(path, content);
  const module = import.meta.resolve("./readFile.ts");
  const file: FileToRead = { folder, path, name, keepsHeading };
  // A stop and errors of any other kind pass through unchanged. A crash counts as a damaged file,
  // and what else ends the thread, such as its limits, as content that is too large.
  const read = (await inThread(module, file, { ...LIMITS, signal }).catch((error) => {
    if (!(error instanceof ThreadFailure) || error.code === "STOPPED") throw error;
    throw documentFailure(error.code === "CRASHED" ? "FILE_DAMAGED" : "CONTENT_TOO_LARGE");
  })) as ReadFile | { reason: UnreadReason };
  if ("reason" in read) throw documentFailure(read.reason);
  return read;
}

/**
 * Copies only what it has to: nodes without content are returned as they are, and an image whose
 * id isn't in the map keeps it.
 */
function withStored(node: DocumentNode, stored: ReadonlyMap<string, string>): DocumentNode {
  const fileId = node.type === "image" ? stored.get(String(node.attrs?.fileId)) : undefined;
  if (fileId !== undefined) return { ...node, attrs: { ...node.attrs, fileId } };
  return node.content ? { ...node, content: node.content.map((child) => withStored(child, stored)) } : node;
}
