import { lstat, opendir } from "node:fs/promises";
import type { FileEdit, ReplaceInFilesResult } from "#protocol/host/files.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import { attempt, errorCode, HostFailure, messageOf } from "../core/failure.ts";
import { isFolder, isInside, realPath } from "../core/files.ts";
import { notYet } from "../notYet.ts";
import { applyEdits } from "./edits.ts";
import type { Grants, Owner } from "./grants.ts";
import { readInside, readStart, writeInside } from "./inside.ts";

const NOT_OPEN = "This place was not opened in Norvane, so nothing is read there.";
const DEFAULT_PREVIEW_BYTES = 256 * 1024;

export const NOT_ALLOWED = "This place was not opened in Norvane, so nothing is written there.";

/** What a page does with the user's files. Every answer says itself whether it succeeded. */
export function createFileSystem(
  grants: Grants,
  ownerOfPage: () => Promise<Owner>,
): HostOperations["fileSystem"] {
  return {
    ensureDefaultAgentDir: ({ organizationName, spaceName, organizationId = null }) =>
      attempt(async () => {
        const { accountId } = await ownerOfPage();
        const path = await grants.makeOwnFolder({ accountId, organizationId }, organizationName, spaceName);
        return { path };
      }),

    writeBinaryFile: (path, base64) =>
      attempt(async () => {
        const place = await grants.find(await ownerOfPage(), path);
        if (!place) throw new Error(NOT_ALLOWED);
        await writeInside(place.root, place.path, Buffer.from(base64, "base64"));
        return {};
      }),

    keepChosenFiles: async (paths) => grants.keepFiles((await ownerOfPage()).accountId, paths),

    async pathExists(path) {
      const place = await grants.find(await ownerOfPage(), path);
      if (!place)
        return { success: false, exists: false, isDirectory: false, isFile: false, error: NOT_OPEN };
      const found = await lstat(place.path).catch(() => null);
      const isDirectory = found?.isDirectory() === true;
      return {
        success: true,
        exists: found !== null,
        isDirectory,
        ...(isDirectory && { isEmpty: await showsNothing(place.path) }),
        isFile: found?.isFile() === true,
        ...(found && { modifiedAt: found.mtimeMs }),
      };
    },

    async readFilePreview(path, { maxBytes = DEFAULT_PREVIEW_BYTES } = {}) {
      try {
        const place = await grants.find(await ownerOfPage(), path);
        if (!place) return { success: false, code: "EACCES", error: NOT_OPEN };
        if (await isFolder(place.path)) return { success: false, code: "EISDIR", error: "This is a folder." };
        const { bytes, size } = await readStart(place.root, place.path, maxBytes);
        // a letter that was cut in two is left out
        const content = new TextDecoder().decode(bytes, { stream: true });
        return { success: true, content, truncated: size > bytes.length };
      } catch (error) {
        const code = errorCode(error);
        return { success: false, error: messageOf(error), ...(code && { code }) };
      }
    },

    async readBinaryFile(path) {
      const place = await grants.find(await ownerOfPage(), path);
      if (!place) throw new HostFailure("NOT_ALLOWED", NOT_OPEN);
      return { data: await readInside(place.root, place.path) };
    },

    async replaceInFiles({ rootPath, edits }) {
      const owner = await ownerOfPage();
      const byFile = Map.groupBy(edits, ({ file }) => file);
      const files = await Promise.all(
        [...byFile].map(([file, own]) => replaceInFile(grants, owner, rootPath, file, own)),
      );
      const changed = files.filter(({ status }) => status === "success");
      const isComplete = changed.length === files.length;
      return {
        success: isComplete,
        status: isComplete ? "success" : changed.length > 0 ? "partial" : "failed",
        files,
        totalReplacements: edits.filter(({ file }) => changed.some((result) => result.file === file)).length,
      };
    },

    readDir: notYet,
    readText: notYet,
    writeText: notYet,
    createEntry: notYet,
    moveEntry: notYet,
    trashEntries: notYet,
    deleteEntries: notYet,
    watch: notYet,
    unwatch: async () => undefined,
    listFiles: notYet,
    searchText: notYet,
  };
}

type FileResult = ReplaceInFilesResult["files"][number];

async function showsNothing(folder: string): Promise<boolean> {
  for await (const { name } of await opendir(folder)) if (!name.startsWith(".")) return false;
  return true;
}

async function replaceInFile(
  grants: Grants,
  owner: Owner,
  folder: string,
  file: string,
  edits: FileEdit[],
): Promise<FileResult> {
  try {
    const place = await grants.find(owner, file);
    if (!place || !isInside(await realPath(folder), place.path))
      return { file, status: "failed", reason: NOT_ALLOWED };
    const content = applyEdits(await readInside(place.root, place.path), edits);
    if (!content) return { file, status: "skipped", reason: "The file changed since it was searched." };
    await writeInside(place.root, place.path, content);
    return { file, status: "success" };
  } catch (error) {
    return { file, status: "failed", reason: messageOf(error) };
  }
}
