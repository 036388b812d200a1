import { isUtf8 } from "node:buffer";
import { join } from "node:path";
import type { SkillFile } from "#protocol/api/skills.ts";
import type { SkippedFile } from "#protocol/host/skills.ts";
import { isIgnoredInSkill, isSafeSkillPath, SKILL_LIMITS, SKILL_MD } from "#protocol/skills/files.ts";
import { bundleHashOf, sha256 } from "#machine/skillBundle.ts";
import { listInside, withFile } from "../files/inside.ts";

/** A file from wherever skills come from, which is read only when it is wanted. */
export interface FoundFile {
  /** The file's path, with "/" between its steps. */
  path: string;
  /** Reads the file; null for one that holds more than this. */
  read(most: number): Promise<Uint8Array | null>;
}

export interface CollectedFile {
  path: string;
  bytes: Uint8Array;
  isText: boolean;
}

export interface CollectedFiles {
  files: CollectedFile[];
  skipped: SkippedFile[];
  totalBytes: number;
}

/** How many files are looked at: more in one folder are no skills, but somebody's disk. */
const MOST_SEEN = 20_000;
const DEEPEST = 16;
const READ_AT_ONCE = 8;

/** All files below a folder but those that stay behind anyway. No link is followed. */
export async function findFiles(root: string, folder = root): Promise<FoundFile[]> {
  const found: FoundFile[] = [];
  let seen = 0;
  await look("", 0);
  return found;

  async function look(way: string, depth: number) {
    const entries = await listInside(root, join(folder, way)).catch(() => []);
    for (const { name, kind } of entries) {
      const path = way ? `${way}/${name}` : name;
      if (isIgnoredInSkill(name) || (seen += 1) > MOST_SEEN) continue;
      if (kind === "folder" && depth < DEEPEST) await look(path, depth + 1);
      if (kind === "file") found.push({ path, read: (most) => readFound(join(folder, path), most) });
    }
  }

  function readFound(path: string, most: number): Promise<Uint8Array | null> {
    return withFile(root, path, async (file, size) => (size > most ? null : await file.readFile()));
  }
}

/**
 * What of a skill's files goes with it, within the limits. Its SKILL.md comes first, and files before folders, so that
 * nothing large keeps it out; whatever is smaller may still fit.
 */
export async function collect(found: readonly FoundFile[]): Promise<CollectedFiles> {
  const { textBytes, totalBytes: most, files: mostFiles } = SKILL_LIMITS;
  const result: CollectedFiles = { files: [], skipped: [], totalBytes: 0 };
  const skip = (path: string, reason: SkippedFile["reason"]) => {
    // a list that nobody reads to its end
    if (result.skipped.length < 1_000) result.skipped.push({ path, reason });
  };
  const inOrder = found
    .filter(({ path }) => !isIgnoredInSkill(path))
    .toSorted((one, other) => compare(one.path, other.path));
  for (let start = 0; start < inOrder.length; start += READ_AT_ONCE) {
    const several = inOrder.slice(start, start + READ_AT_ONCE);
    const isFull = () => result.files.length >= mostFiles;
    const contents = await Promise.all(
      several.map(({ path, read }) =>
        isSafeSkillPath(path) && !isFull() ? read(most).catch(() => undefined) : undefined,
      ),
    );
    several.forEach(({ path }, index) => take(path, contents[index]));
  }
  return result;

  function take(path: string, bytes: Uint8Array | null | undefined) {
    if (result.files.length >= mostFiles) return skip(path, "bundle-limit");
    if (!bytes) return skip(path, bytes === null ? "too-large" : "read-error");
    const isText = isUtf8(bytes) && !bytes.includes(0);
    if (isText && bytes.length > textBytes) return skip(path, "too-large");
    if (result.totalBytes + bytes.length > most) return skip(path, "bundle-limit");
    result.files.push({ path, bytes, isText });
    result.totalBytes += bytes.length;
  }
}

function compare(one: string, other: string): number {
  const [left, right] = [one.split("/"), other.split("/")];
  const at = left.findIndex((step, index) => step !== right[index]);
  const [mine = "", theirs = ""] = [left[at], right[at]];
  const rank = (steps: string[], step: string) => (at < steps.length - 1 ? 2 : step === SKILL_MD ? 0 : 1);
  return rank(left, mine) - rank(right, theirs) || mine.localeCompare(theirs);
}

/** A skill's files in the form in which the backend takes them. */
export const toSkillFiles = (files: readonly CollectedFile[]): SkillFile[] =>
  files.map(({ path, bytes, isText }) => {
    const content = Buffer.from(bytes);
    return isText
      ? { path, content: content.toString() }
      : { path, content: content.toString("base64"), encoding: "base64" };
  });

export const hashOf = (files: readonly CollectedFile[]): string =>
  bundleHashOf(files.map(({ path, bytes }) => ({ path, sha256: sha256(bytes) })));
