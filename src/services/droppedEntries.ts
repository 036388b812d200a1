/** The content of a file that was dropped into the window or chosen there. */
export const fileOfEntry = (entry: FileSystemFileEntry) =>
  new Promise<File>((resolve, reject) => entry.file(resolve, reject));

export const isHidden = ({ name }: { name: string }) => name.startsWith(".");

/** The entries of a dropped folder, without what is hidden. */
export const entriesIn = async (folder: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> =>
  (await allEntriesIn(folder)).filter((entry) => !isHidden(entry));

export async function allEntriesIn(folder: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> {
  const reader = folder.createReader();
  const entries = new Array<FileSystemEntry>();
  for (;;) {
    // a hundred at a time, until there are none
    const part = await new Promise<FileSystemEntry[]>((resolve, reject) =>
      reader.readEntries(resolve, reject),
    );
    if (part.length === 0) return entries;
    entries.push(...part);
  }
}
