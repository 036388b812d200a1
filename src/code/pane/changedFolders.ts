import type { StatusLetter } from "../git/fileStatus.ts";

/** The folders in which something has changed, by whole path: what has become of the files below. */
export function changedFolders(
  rootPath: string,
  files: ReadonlyMap<string, StatusLetter>,
): ReadonlyMap<string, readonly StatusLetter[]> {
  const folders = new Map<string, StatusLetter[]>();
  for (const [path, letter] of files) {
    for (let end = path.lastIndexOf("/"); end > rootPath.length; end = path.lastIndexOf("/", end - 1)) {
      const folder = path.slice(0, end);
      const letters = folders.get(folder);
      if (!letters) folders.set(folder, [letter]);
      // all folders above have it, too
      else if (letters.includes(letter)) break;
      else letters.push(letter);
    }
  }
  return folders;
}
