import { join } from "node:path";
import type { SkillFileChange } from "#protocol/host/skills.ts";
import { sha256 } from "#machine/skillBundle.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { safeName } from "../core/safeName.ts";
import type { CollectedFile } from "./collect.ts";
import type { SkillOwner } from "./localSkills.ts";

/** The texts of a skill's files by their paths. Of what is no text, only a mark. */
type Approved = Record<string, { text: string } | { mark: string }>;

/** Skills of working folders as their person has said yes to them, for when somebody changes them there. */
export function createApprovedTexts(folderOf: (owner: SkillOwner) => string) {
  const fileOf = (owner: SkillOwner, key: string) => join(folderOf(owner), `${safeName(key)}.json`);
  return {
    keep: (owner: SkillOwner, key: string, files: readonly CollectedFile[]): Promise<void> =>
      writePrivately(fileOf(owner, key), contentsOf(files)),

    /** What has changed in a skill's files since the person's yes; null when nobody knows what they were. */
    async changesSince(owner: SkillOwner, key: string, files: readonly CollectedFile[]) {
      const before = await readJson<Approved>(fileOf(owner, key));
      return before ? changesBetween(before, contentsOf(files)) : null;
    },
  };
}

const contentsOf = (files: readonly CollectedFile[]): Approved =>
  Object.fromEntries(
    files.map(({ path, bytes, isText }) => [
      path,
      isText ? { text: Buffer.from(bytes).toString() } : { mark: sha256(bytes) },
    ]),
  );

function changesBetween(before: Approved, now: Approved): SkillFileChange[] {
  const textIn = (contents: Approved, path: string): string | null => {
    const content = Object.hasOwn(contents, path) ? contents[path] : undefined;
    return content && "text" in content ? content.text : null;
  };
  return [...new Set([...Object.keys(before), ...Object.keys(now)])]
    .filter((path) => JSON.stringify(before[path]) !== JSON.stringify(now[path]))
    .map((path) => ({ path, before: textIn(before, path), now: textIn(now, path) }));
}
