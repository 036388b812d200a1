import { secretKindOfName } from "../secretNames.ts";

const MEGABYTE = 1024 * 1024;

/** What a skill may consist of. */
export const SKILL_LIMITS = {
  files: 500,
  /** How deep folders may lie within folders. */
  depth: 8,
  textBytes: MEGABYTE,
  totalBytes: 20 * MEGABYTE,
} as const;

export const SKILL_MD = "SKILL.md";

/** Whether a set of files is a skill: its own SKILL.md counts, and none that lies deeper. */
export const hasSkillMd = (files: readonly { path: string }[]): boolean =>
  files.some(({ path }) => path === SKILL_MD);

/** Stays behind wherever a skill goes: other people get its files, and nobody's keys, history or packages. */
export const isIgnoredInSkill = (path: string): boolean =>
  path
    .split("/")
    .some((name) => IGNORED.has(name) || name.startsWith(".env") || secretKindOfName(name) !== undefined);

const IGNORED = new Set(
  ".git .hg .svn node_modules __pycache__ .venv .DS_Store Thumbs.db desktop.ini __MACOSX .idea .vscode".split(
    " ",
  ),
);

/** What a path from elsewhere could do beyond naming a file below the skill's folder, on any system. */
export function isSafeSkillPath(path: string): boolean {
  const names = path.split("/");
  return path.length <= 500 && names.length <= SKILL_LIMITS.depth && names.every(isSafeName);
}

const isSafeName = (name: string) =>
  name !== "" &&
  name !== "." &&
  name !== ".." &&
  new TextEncoder().encode(name).length <= 200 &&
  !/[<>:"\\|?*\p{Cc}]|[. ]$/u.test(name) &&
  !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(name);

/** Finds two paths that some systems take for one. */
export function findSamePath(paths: readonly string[]): string | undefined {
  const seen = new Set<string>();
  return paths.find((path) => {
    const plain = path.normalize("NFC").toLowerCase();
    if (seen.has(plain)) return true;
    seen.add(plain);
    return false;
  });
}

export interface SkillGroup<File> {
  name: string;
  /** The skill's files, with paths below its own folder. */
  files: File[];
}

/** The skills in a folder that holds several. One within another is a skill of its own; what belongs to none is left. */
export function groupFilesBySkillMd<File extends { path: string }>(
  files: readonly File[],
  fallbackName: string,
): SkillGroup<File>[] {
  const isSkillMd = ({ path }: File) => path === SKILL_MD || path.endsWith(`/${SKILL_MD}`);
  const folders = new Set(files.filter(isSkillMd).map(({ path }) => path.slice(0, -SKILL_MD.length)));
  // whoever lies deepest takes its files first
  const byFolder = Map.groupBy(files, ({ path }) => {
    for (let end = path.lastIndexOf("/") + 1; end > 0; end = path.lastIndexOf("/", end - 2) + 1)
      if (folders.has(path.slice(0, end))) return path.slice(0, end);
    return folders.has("") ? "" : null;
  });
  return [...folders]
    .map((folder) => ({
      name: folder.split("/").at(-2) || fallbackName,
      files: byFolder
        .get(folder)!
        .map((file) => ({ ...file, path: file.path.slice(folder.length) }))
        .filter(({ path }) => !isIgnoredInSkill(path)),
    }))
    .sort((one, other) => one.name.localeCompare(other.name));
}
