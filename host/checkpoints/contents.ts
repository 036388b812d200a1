import { createHash, randomUUID } from "node:crypto";
import { lstatSync, readFileSync } from "node:fs";
import { readFile, readlink, realpath, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { CheckpointFileSummary } from "#protocol/host/checkpoint.ts";
import { errorCode } from "../core/failure.ts";
import { COMPARE, summarizeDifferences } from "./differences.ts";
import { createGit, type Git, type GitFolders, lines, text } from "./git.ts";
import { addFiles, isStorable } from "./snapshot.ts";

/** A file as the folder's repository holds it. */
export interface Kept {
  blob: string;
  /** The file's mode as git writes it: "100644", "100755" for programs, "120000" for links. */
  mode: string;
}

/** Null: there was no file. The path is relative to the folder, with "/". */
export interface FileChange {
  path: string;
  before: Kept | null;
  after: Kept | null;
}

/** How the names of the indexes begin that one task uses for itself. */
export const OWN_INDEX = "index-";

/** Stands for what is no file, is too large, or can only be reached by a link. */
const OTHER: Kept = { blob: "", mode: "" };

export const isSameFile = (one: Kept | null, other: Kept | null): boolean =>
  one?.blob === other?.blob && one?.mode === other?.mode;

const NO_FILE = "000000";

/** The files that differ between two states. */
export async function compareStates(git: Git, from: string, to: string): Promise<FileChange[]> {
  const records = lines(await git([...COMPARE, "--raw", "--no-abbrev", from, to]));
  return Array.from({ length: records.length / 2 }, (_, index) => {
    const [was = "", is = "", before = "", after = ""] = records[2 * index]!.slice(1).split(" ");
    return {
      path: records[2 * index + 1]!,
      before: was === NO_FILE ? null : { blob: before, mode: was },
      after: is === NO_FILE ? null : { blob: after, mode: is },
    };
  });
}

export interface KeptFiles {
  files: Map<string, Kept>;
  /** What was too large or unreadable. */
  leftOut: string[];
}

/** Takes these files in, and those in these folders, also what the folder's own rules leave out of its states. */
export async function keepFiles(at: GitFolders, paths: readonly string[]): Promise<KeptFiles> {
  if (paths.length === 0) return { files: new Map(), leftOut: [] };
  return withIndex(at, async (git) => {
    const { tooLarge, unreadable } = await addFiles(git, at, paths);
    const files = new Map<string, Kept>();
    for (const line of lines(await git(["ls-files", "--stage", "-z"]))) {
      const [about = "", path = ""] = splitAt(line, "\t");
      const [mode = "", blob = ""] = about.split(" ");
      files.set(path, { blob, mode });
    }
    return { files, leftOut: [...tooLarge, ...unreadable] };
  });
}

/** Which of these contents are still kept, with their sizes. */
export async function sizesOf(git: Git, blobs: readonly string[]): Promise<Map<string, number>> {
  if (blobs.length === 0) return new Map();
  const found = text(await git(["cat-file", "--batch-check"], `${[...new Set(blobs)].join("\n")}\n`));
  return new Map(
    found.split("\n").flatMap((line) => {
      const [blob = "", type, size] = line.split(" ");
      return type === "blob" ? [[blob, Number(size)] as const] : [];
    }),
  );
}

/** Takes in a text that no file has yet. */
export const keepText = (git: Git, content: string) => git(["hash-object", "-w", "--stdin"], content);

/** The contents that are still kept. Who asks for many takes care of their sizes. */
export async function readBlobs(git: Git, blobs: readonly string[]): Promise<Map<string, Buffer>> {
  const contents = new Map<string, Buffer>();
  if (blobs.length === 0) return contents;
  const output = await git(["cat-file", "--batch"], `${[...new Set(blobs)].join("\n")}\n`);
  for (let start = 0; start < output.length;) {
    const end = output.indexOf("\n", start);
    const [blob = "", type, size] = output.toString("utf8", start, end).split(" ");
    start = end + 1;
    if (type === "missing") continue;
    const length = Number(size);
    if (type === "blob") contents.set(blob, output.subarray(start, start + length));
    start += length + 1;
  }
  return contents;
}

/** The same as `summarizeDifferences`, of these changes alone. */
export async function summarizeChanges(
  at: GitFolders,
  changes: readonly FileChange[],
): Promise<CheckpointFileSummary[]> {
  if (changes.length === 0) return [];
  const stateOf = (side: "before" | "after") =>
    withIndex(at, async (git) => {
      const entries = changes.flatMap(({ path, [side]: kept }) =>
        kept ? [`${kept.mode} ${kept.blob}\t${path}\0`] : [],
      );
      await git(["update-index", "-z", "--index-info"], entries.join(""));
      return text(await git(["write-tree", "--missing-ok"]));
    });
  const [before, after] = await Promise.all([stateOf("before"), stateOf("after")]);
  return summarizeDifferences(createGit(at), before, after);
}

/** So much is read at once: for thousands of small files, waiting for each costs more than reading. */
const SMALL_BYTES = 256 * 1024;

/** A file as it is now, without keeping it. No link leads to it. */
export async function readNow(folder: string, path: string, isFolderReal: FolderCheck): Promise<Kept | null> {
  const file = join(folder, path);
  try {
    const found = lstatSync(file);
    if (!(await isFolderReal(dirname(file)))) return OTHER;
    if (found.isSymbolicLink()) return { blob: blobOf(await readlink(file)), mode: "120000" };
    if (!found.isFile() || !isStorable(path, found.size)) return OTHER;
    const content = found.size > SMALL_BYTES ? await readFile(file) : readFileSync(file);
    return { blob: blobOf(content), mode: found.mode & 0o100 ? "100755" : "100644" };
  } catch (error) {
    const code = errorCode(error);
    return code === "ENOENT" || code === "ENOTDIR" ? null : OTHER;
  }
}

export type FolderCheck = (folder: string) => Promise<boolean>;

/** Whether a folder is where its path says, asked once for each. */
export function checkFolders(): FolderCheck {
  const known = new Map<string, Promise<boolean>>();
  return (folder) => {
    const answer =
      known.get(folder) ??
      realpath(folder).then(
        (real) => real === folder,
        () => false,
      );
    known.set(folder, answer);
    return answer;
  };
}

/** The name that git gives to a content. */
export const blobOf = (content: Buffer | string) =>
  createHash("sha1")
    .update(`blob ${Buffer.byteLength(content)}\0`)
    .update(content)
    .digest("hex");

/** Work in an index of its own, beside whatever else is done in the repository. */
async function withIndex<Result>(at: GitFolders, work: (git: Git) => Promise<Result>): Promise<Result> {
  const index = join(at.repository, `${OWN_INDEX}${randomUUID()}`);
  try {
    return await work(createGit(at, index));
  } finally {
    await rm(index, { force: true });
  }
}

function splitAt(line: string, mark: string): [string, string] {
  const place = line.indexOf(mark);
  return [line.slice(0, place), line.slice(place + 1)];
}
