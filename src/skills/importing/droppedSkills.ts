import { entriesIn, fileOfEntry } from "#src/services/droppedEntries.ts";

export interface GivenFile {
  path: string;
  bytes: Uint8Array;
}

/** More than a skill may hold, so that whoever reads it can say so. */
const MOST_FILES = 2_000;

export async function readFiles(files: Iterable<File>): Promise<GivenFile[]> {
  return Promise.all(
    [...files].map(async (file) => ({ path: file.name, bytes: new Uint8Array(await file.arrayBuffer()) })),
  );
}

/** Files and whole folders that somebody has dropped into the window, with their paths below it. */
export async function readDropped(transfer: DataTransfer): Promise<GivenFile[]> {
  // the browser forgets them as soon as the drop is over
  const entries = [...transfer.items]
    .map((item) => item.webkitGetAsEntry())
    .filter((entry) => entry !== null);
  const given: GivenFile[] = [];
  const read = async (entry: FileSystemEntry, above: string): Promise<void> => {
    if (given.length >= MOST_FILES || entry.name === "node_modules") return;
    const path = above + entry.name;
    if (entry.isFile) {
      const file = await fileOfEntry(entry as FileSystemFileEntry);
      given.push({ path, bytes: new Uint8Array(await file.arrayBuffer()) });
    } else
      for (const child of await entriesIn(entry as FileSystemDirectoryEntry)) await read(child, `${path}/`);
  };
  for (const entry of entries) await read(entry, "");
  return given;
}
