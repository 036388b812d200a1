import type { DroppedFolder } from "#protocol/host/folders.ts";

/** Browsers hand out a folder's contents some hundred at a time: the first do to know it by. */
export async function describeFolder(entry: FileSystemDirectoryEntry): Promise<DroppedFolder> {
  const entries = await new Promise<FileSystemEntry[]>((resolve, reject) =>
    entry.createReader().readEntries(resolve, reject),
  );
  return { name: entry.name, entries: entries.map(({ name }) => name) };
}
