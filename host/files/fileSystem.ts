/*
 * Answers a page's requests on files. Where a request names a path, the page's owner is asked for
 * at that moment, and the grants turn owner and path into a Place or into nothing; reading,
 * writing, watching and searching then work on that Place. Failures mostly become answers through
 * `attempt`, while a few methods build their answer themselves or reject. The one state kept
 * between requests is the running search, which a newer one ends.
 */
import { lstat, opendir } from "node:fs/promises";
import { join, relative } from "node:path";
import type { ReplaceEdit, ReplaceInFilesResult } from "#protocol/host/files.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { findIgnored } from "../checkpoints/ignored.ts";
import { onDisk } from "../core/diskNames.ts";
import { attempt, errorCode, HostFailure, messageOf } from "../core/failure.ts";
import { isFolder, isInside, realPath } from "../core/files.ts";
import { decodeText } from "#protocol/decodeText.ts";
import { applyEdits } from "./edits.ts";
import { createEntry, deleteEntries, moveEntry, readDirectory, trashEntries } from "./entries.ts";
import { ALL_FILES, listFiles } from "./fileList.ts";
import type { Grants, Owner, Place } from "./grants.ts";
import { readInside, readStart, writeInside } from "./inside.ts";
import { changeFile, readLink, readText, writeText } from "./texts.ts";
import type { OfficeOperations } from "./officePages.ts";
import { searchText } from "./textSearch.ts";
import type { Watching } from "./watching.ts";
import { written } from "./written.ts";

const NOT_OPEN = "This place was not opened in Norvane, so nothing is read there.";
const DEFAULT_PREVIEW_BYTES = 256 * 1024;

export const NOT_ALLOWED = "This place was not opened in Norvane, so nothing is written there.";

/** What a page does with the user's files. Every answer says itself whether it succeeded. */
export function createFileSystem(
  grants: Grants,
  ownerOfPage: () => Promise<Owner>,
  watching: Watching,
  page: Page,
): Omit<HostOperations["fileSystem"], keyof OfficeOperations> {
  let lastSearch = new AbortController();

  // Throws instead of answering, so it belongs inside `attempt`, which makes the refusal an answer
  // with a code.
  const findPlace = async (path: string): Promise<Place> => {
    const place = await grants.find(await ownerOfPage(), path);
    if (!place) throw new HostFailure("EACCES", NOT_OPEN);
    return place;
  };
  const change = (work: (owner: Owner) => Promise<void>) =>
    attempt(async () => {
      await work(await ownerOfPage());
      return {};
    });

  return {
    ensureDefaultAgentDir: ({ organizationName, spaceName, organizationId = null }) =>
      attempt(async () => {
        // Only the account is taken from the owner. The organisation is the one the request names,
        // or null while there is none yet.
        const { accountId } = await ownerOfPage();
        const path = await grants.makeOwnFolder({ accountId, organizationId }, organizationName, spaceName);
        return { path };
      }),

    writeBinaryFile: (path, content) =>
      attempt(async () => {
        const place = await grants.find(await ownerOfPage(), path);
        if (!place) throw new Error(NOT_ALLOWED);
        // A string is taken as base64, so "YQ==" writes the single byte "a"; bytes are written as
        // they are.
        await writeInside(
          place.root,
          place.path,
          typeof content === "string" ? Buffer.from(content, "base64") : content,
        );
        // Reached only after the write went through, so a failed one is never told. The name is
        // relative to the root.
        written(place.root, [relative(place.root, place.path)]);
        return {};
      }),

    keepChosenFiles: async (paths) => grants.keepFiles((await ownerOfPage()).accountId, paths),

    async pathExists(path) {
      const place = await grants.find(await ownerOfPage(), path);
      // No success means that the place isn't open. A missing file in an open place is a success
      // with `exists: false`.
      if (!place)
        return { success: false, exists: false, isDirectory: false, isFile: false, error: NOT_OPEN };
      // Whatever makes lstat fail counts as not there, not only a missing file.
      const found = await lstat(onDisk(place.path)).catch(() => null);
      const isDirectory = found?.isDirectory() === true;
      return {
        success: true,
        exists: found !== null,
        isDirectory,
        ...(isDirectory && { isEmpty: await showsNothing(place.path) }),
        isFile: found?.isFile() === true,
        ...(found && { modifiedAt: found.mtimeMs, changedAt: found.ctimeMs }),
      };
    },

    async readFilePreview(path, { maxBytes = DEFAULT_PREVIEW_BYTES } = {}) {
      try {
        const place = await grants.find(await ownerOfPage(), path);
        if (!place) return { success: false, code: "EACCES", error: NOT_OPEN };
        // Asked before reading, so a folder gives EISDIR even when the limit is 0 bytes.
        if (await isFolder(place.path)) return { success: false, code: "EISDIR", error: "This is a folder." };
        const { bytes, size } = await readStart(place.root, place.path, maxBytes);
        // With "你好", 6 bytes, and a limit of 4, 6 > 4 means cut. The decoders are told so and
        // leave out the lone fourth byte instead of showing a broken letter, which gives "你".
        const isCut = size > bytes.length;
        // what is no text is recognized by its broken letters
        const content = decodeText(bytes, isCut)?.text ?? new TextDecoder().decode(bytes, { stream: true });
        return { success: true, content, truncated: isCut };
      } catch (error) {
        const code = errorCode(error);
        return { success: false, error: messageOf(error), ...(code && { code }) };
      }
    },

    // Rejects where the preview answers with `success: false`, so a caller has to catch.
    async readBinaryFile(path) {
      const place = await grants.find(await ownerOfPage(), path);
      if (!place) throw new HostFailure("NOT_ALLOWED", NOT_OPEN);
      return { data: await readInside(place.root, place.path) };
    },

    async replaceInFiles({ rootPath, edits }) {
      const owner = await ownerOfPage();
      // One group for each file, since groups run at the same time: two edits of one file on their
      // own would each write back a text without the other. Groups keep the order in which files
      // are first named, and so does the result.
      const byFile = Map.groupBy(edits, ({ file }) => file);
      const ignored = await findUnheld(rootPath, [...byFile.keys()]);
      const files = await Promise.all(
        [...byFile].map(([file, own]) =>
          ignored.has(file)
            ? ({ file, status: "skipped", code: "IGNORED", reason: NOT_HELD } as const)
            : replaceInFile(grants, owner, rootPath, file, own),
        ),
      );
      const changed = files.filter(({ status }) => status === "success");
      // A skipped file counts against completeness just as a failed one does. Without edits both
      // numbers are 0, which is a success.
      const isComplete = changed.length === files.length;
      // The total counts the edits of changed files only: two edits in a changed file and two in a
      // skipped one give 2.
      return {
        success: isComplete,
        status: isComplete ? "success" : changed.length > 0 ? "partial" : "failed",
        files,
        totalReplacements: edits.filter(({ file }) => changed.some((result) => result.file === file)).length,
      };
    },

    readDir: (path) => attempt(async () => readDirectory(grants, await ownerOfPage(), path)),
    readText: (path, { asKept = false } = {}) =>
      attempt(async () => {
        // Looks at the entry itself first, as `findPlace` is about what the path leads to. With
        // `asKept` a link is answered here, and its target needn't be open.
        const entry = await grants.findEntry(await ownerOfPage(), path);
        const link = entry && (await readLink(entry));
        if (asKept && link) return link;
        const file = await readText(await findPlace(path));
        return link ? { ...file, isLink: true as const } : file;
      }),
    writeText: (path, file) =>
      attempt(async () => ({ version: await writeText(await findPlace(path), file) })),
    createEntry: (path, kind) => change((owner) => createEntry(grants, owner, path, kind)),
    moveEntry: (from, to) => change((owner) => moveEntry(grants, owner, from, to)),
    trashEntries: (paths) => attempt(async () => trashEntries(grants, await ownerOfPage(), paths)),
    deleteEntries: (paths) => attempt(async () => deleteEntries(grants, await ownerOfPage(), paths)),

    watch: (path) =>
      attempt(async () => {
        const place = await findPlace(path);
        // The repository may begin above the watched folder, so its git folder is handed over
        // separately, or undefined where there is none.
        const repository = await grants.repositoryAround(await ownerOfPage(), place.path);
        return { watchId: await watching.watch(page, place.path, path, repository?.gitFolder) };
      }),
    unwatch: async (watchId) => watching.leave(watchId),

    listFiles: (path) => attempt(async () => listFiles(await findPlace(path), ALL_FILES, page.signal)),
    searchText: (request) =>
      attempt(async () => {
        // Comes before the place is looked up, so even a request that is then refused ends the
        // search before it.
        lastSearch.abort();
        lastSearch = new AbortController();
        // Put together before the wait for the place: by then `lastSearch` may belong to a newer
        // request, and this search has to keep the signal that was aborted.
        const signal = AbortSignal.any([lastSearch.signal, page.signal]);
        return searchText(await findPlace(request.rootPath), request, signal);
      }),
  };
}

type FileResult = ReplaceInFilesResult["files"][number];

/**
 * Names that begin with a dot don't count, so a folder with nothing but `.git` shows nothing. The
 * first other name ends the reading.
 */
async function showsNothing(folder: string): Promise<boolean> {
  for await (const { name } of await opendir(onDisk(folder))) if (!name.startsWith(".")) return false;
  return true;
}

const NOT_HELD = "Git ignores this file, so the replacement couldn't be undone.";

/** Files that no checkpoint of the folder holds. Without git there are none, and no checkpoints either. */
async function findUnheld(folder: string, files: string[]): Promise<Set<string>> {
  const root = await realPath(folder);
  // From the real path, relative to the real root, back to the name the page used. Both sides are
  // resolved, or a link on the way would make a file inside look as if it lay outside.
  const ways = new Map(
    await Promise.all(files.map(async (file) => [relative(root, await realPath(file)), file] as const)),
  );
  // A file outside is not asked about here; `replaceInFile` refuses it by itself.
  const inside = [...ways.keys()].filter((way) => isInside(root, join(root, way)));
  const ignored = await findIgnored(root, inside).catch(() => new Set<string>());
  // Gives back the page's own spelling, since `replaceInFiles` looks its groups up by that.
  return new Set([...ignored].flatMap((way) => ways.get(way) ?? []));
}

async function replaceInFile(
  grants: Grants,
  owner: Owner,
  folder: string,
  file: string,
  edits: ReplaceEdit[],
): Promise<FileResult> {
  // Whatever fails becomes the result of this one file. A rejection would make `Promise.all` drop
  // the results of the others, though they may be written already.
  try {
    const place = await grants.find(owner, file);
    // A grant alone isn't enough: the file must also lie in the folder that was searched, after
    // links are resolved.
    if (!place || !isInside(await realPath(folder), place.path))
      return { file, status: "failed", reason: NOT_ALLOWED };
    // A false answer means that nothing was written: one edit that no longer fits leaves the whole
    // file as it was.
    if (await changeFile(place, (content) => applyEdits(content, edits))) return { file, status: "success" };
    return { file, status: "skipped", code: "CHANGED", reason: "The file changed since it was searched." };
  } catch (error) {
    const code = errorCode(error);
    return { file, status: "failed", reason: messageOf(error), ...(code && { code }) };
  }
}
