import { allEntriesIn, fileOfEntry, isHidden } from "#src/services/droppedEntries.ts";

/** A folder of this computer with all that lies in it, however deep, but for what is hidden. */
export interface LocalFolder {
  name: string;
  files: File[];
  folders: LocalFolder[];
  /** How many hidden files and folders stay away. */
  hidden: number;
}

const emptyFolder = (name: string): LocalFolder => ({ name, files: [], folders: [], hidden: 0 });

/** A folder that somebody chose, from the files that the browser names for it. */
export function chosenFolder(files: readonly File[]): LocalFolder | undefined {
  const known = new Map<string, LocalFolder>();
  const hidden = new Set<string>();
  const folderAt = (steps: readonly string[]): LocalFolder => {
    const path = steps.join("/");
    const found = known.get(path);
    if (found) return found;
    const folder = emptyFolder(steps.at(-1)!);
    known.set(path, folder);
    if (steps.length > 1) folderAt(steps.slice(0, -1)).folders.push(folder);
    return folder;
  };
  for (const file of files) {
    const steps = file.webkitRelativePath.split("/");
    // whoever chooses a hidden folder wants it
    const end = steps.findIndex((name, index) => index > 0 && isHidden({ name }));
    if (end === -1) {
      folderAt(steps.slice(0, -1)).files.push(file);
      continue;
    }
    const path = steps.slice(0, end + 1).join("/");
    if (!hidden.has(path)) folderAt(steps.slice(0, end)).hidden++;
    hidden.add(path);
  }
  return known.get(files[0]?.webkitRelativePath.split("/")[0] ?? "");
}

export async function droppedFolder(entry: FileSystemDirectoryEntry): Promise<LocalFolder> {
  const folder = emptyFolder(entry.name);
  for (const child of await allEntriesIn(entry)) {
    if (isHidden(child)) folder.hidden++;
    else if (child.isFile) folder.files.push(await fileOfEntry(child as FileSystemFileEntry));
    else folder.folders.push(await droppedFolder(child as FileSystemDirectoryEntry));
  }
  return folder;
}

export function countIn({ files, folders, hidden }: LocalFolder): { files: number; hidden: number } {
  const below = folders.map(countIn);
  return {
    files: below.reduce((sum, each) => sum + each.files, files.length),
    hidden: below.reduce((sum, each) => sum + each.hidden, hidden),
  };
}
