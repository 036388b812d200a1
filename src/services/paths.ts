/** Paths of people's files, as every system writes them; in the pages they hold slashes only. */

/**
 * "C:\work\..\notes.md" is "C:/notes.md". A way above the top of the disk ends there. Blanks belong to names, also at the
 * end.
 */
export function normalizeSlashPath(path: string): string {
  // where paths begin with a slash, the other one may stand in a name
  const slashed = path.startsWith("/") ? path : path.replaceAll("\\", "/");
  const root = rootOf(slashed);
  const kept: string[] = [];
  for (const part of slashed.slice(root.length).split("/")) {
    if (part === "" || part === ".") continue;
    if (part !== "..") kept.push(part);
    else if (kept.length > 0 && kept.at(-1) !== "..") kept.pop();
    else if (!root) kept.push(part);
  }
  return (root && !root.endsWith("/") ? `${root}/` : root) + kept.join("/");
}

export const isAbsolutePath = (path: string) => rootOf(path.replaceAll("\\", "/")) !== "";

/** The root of a path: "/", "C:/", or nothing for one that begins somewhere else. */
const rootOf = (slashed: string) => /^(?:[a-z]:(?=\/|$)\/?|\/{1,2})/i.exec(slashed)?.[0] ?? "";

/** The way from a folder to what lies in it; nothing for what lies elsewhere. */
export function pathBelow(folder: string, path: string): string | undefined {
  const top = normalizeSlashPath(folder);
  const target = normalizeSlashPath(path);
  const start = top.endsWith("/") ? top : `${top}/`;
  const isInside = isAbsolutePath(top) && hasStart(target, start) && target.length > start.length;
  return isInside ? target.slice(start.length) : undefined;
}

/** Whether both name one folder or file, as far as names can tell. */
export function isSamePath(one: string, other: string): boolean {
  const [first, second] = [one, other].map(normalizeSlashPath) as [string, string];
  return hasStart(first, second) && first.length === second.length;
}

/** Windows knows no difference between "C:/Work" and "c:/work". */
function hasStart(path: string, start: string): boolean {
  return /^[a-z]:/i.test(start) ? path.toLowerCase().startsWith(start.toLowerCase()) : path.startsWith(start);
}

export const fileNameOf = (path: string) => normalizeSlashPath(path).split("/").at(-1) ?? "";

/** How many letters of a name come before its ending, which people mostly keep: "archive.tar" of "archive.tar.gz". */
export function stemLength(name: string, isDirectory: boolean): number {
  const dot = name.lastIndexOf(".");
  return isDirectory || dot < 1 ? name.length : dot;
}

/** A path for a small place. Its end says most, so that its beginning goes. */
export function shortenPath(path: string, length: number): string {
  if (path.length <= length) return path;
  const end = path.slice(-(length - 1));
  const step = end.search(/[\\/]/);
  return `…${step > 0 ? end.slice(step) : end}`;
}
