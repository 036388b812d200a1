/** Nobody reads on after so many. */
const MOST_HITS = 100;

/**
 * The files whose paths hold every word of the query, those that hold it in their name first. `files` are paths parted
 * by "\0".
 */
export function findFiles(files: string, query: string): string[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return [];
  const byName: string[] = [];
  const byFolder: string[] = [];
  for (const file of files.split("\0")) {
    const path = file.toLowerCase();
    if (!words.every((word) => path.includes(word))) continue;
    const name = path.slice(path.lastIndexOf("/") + 1);
    (words.every((word) => name.includes(word)) ? byName : byFolder).push(file);
  }
  // the shorter the name, the more of it was typed
  byName.sort((one, other) => nameLength(one) - nameLength(other));
  return [...byName, ...byFolder].slice(0, MOST_HITS);
}

const nameLength = (path: string) => path.length - path.lastIndexOf("/");
