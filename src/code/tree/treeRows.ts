import type { DirectoryEntry } from "#protocol/host/files.ts";

/** What a folder holds, as it was read last. */
export interface Listing {
  entries: readonly DirectoryEntry[];
  /** Whether the folder holds more than anybody looks through. */
  isCut?: boolean;
  /** Why the folder can't be read. What it held before still shows. */
  error?: string;
}

export type Listings = ReadonlyMap<string, Listing>;

/** The place where something new gets its name. */
export interface Creation {
  mode: "file" | "folder";
  directory: string;
}

export interface EntryRow {
  type: "entry";
  entry: DirectoryEntry;
  /** How deep the entry lies; 0 in the root. */
  depth: number;
  isExpanded: boolean;
  isLoading: boolean;
}

export type TreeRow =
  | EntryRow
  | { type: "new-input"; depth: number; mode: Creation["mode"]; directory: string }
  /** What is said in place of what can't be shown of a folder. */
  | { type: "note"; depth: number; directory: string; note: "unreadable" | "cut" };

export interface Tree {
  rootPath: string;
  listings: Listings;
  expanded: ReadonlySet<string>;
}

/** What shows of a tree, from top to bottom. */
export function visibleRows({ rootPath, listings, expanded }: Tree, creation?: Creation): TreeRow[] {
  const rows: TreeRow[] = [];
  const addFolder = (directory: string, depth: number) => {
    if (creation?.directory === directory)
      rows.push({ type: "new-input", depth, mode: creation.mode, directory });
    const listing = listings.get(directory);
    if (listing?.error !== undefined) rows.push({ type: "note", depth, directory, note: "unreadable" });
    for (const entry of listing?.entries ?? []) {
      const isExpanded = entry.isDirectory && expanded.has(entry.path);
      rows.push({
        type: "entry",
        entry,
        depth,
        isExpanded,
        isLoading: isExpanded && !listings.has(entry.path),
      });
      if (isExpanded) addFolder(entry.path, depth + 1);
    }
    if (listing?.isCut) rows.push({ type: "note", depth, directory, note: "cut" });
  };
  addFolder(rootPath, 0);
  return rows;
}

export function keyOfRow(row: TreeRow): string {
  if (row.type === "entry") return row.entry.path;
  return row.type === "note" ? `${row.note}\0${row.directory}` : "\0new";
}

/** Where something new belongs: into the chosen folder, or beside the chosen file. */
export function folderForNew({ rootPath, listings }: Tree, selectedPath: string | null): string {
  const parent = parentOf(selectedPath ?? rootPath);
  const selected = listings.get(parent)?.entries.find(({ path }) => path === selectedPath);
  if (!selected) return rootPath;
  return selected.isDirectory ? selected.path : parent;
}

/** The row on which the keyboard goes on when something has gone with all that lay below it. */
export function neighbourOf(rows: readonly TreeRow[], path: string): string | null {
  const paths = rows.flatMap((row) => (row.type === "entry" ? row.entry.path : []));
  const at = paths.indexOf(path);
  const next = paths.slice(at + 1).find((other) => !isBelow(path, other));
  return next ?? paths[at - 1] ?? null;
}

/** The entry whose name begins with what somebody types. One letter, also several times, leads on to the next one. */
export function findByLetters(
  rows: readonly TreeRow[],
  selectedAt: number,
  letters: string,
): EntryRow | undefined {
  const isOneLetter = new Set(letters.toLowerCase()).size === 1;
  const start = selectedAt + (isOneLetter ? 1 : 0);
  const ordered = [...rows.slice(Math.max(0, start)), ...rows.slice(0, Math.max(0, start))];
  const wanted = (isOneLetter ? letters.slice(0, 1) : letters).toLowerCase();
  return ordered.find(
    (row): row is EntryRow => row.type === "entry" && row.entry.name.toLowerCase().startsWith(wanted),
  );
}

/** Whether a path lies below a folder. */
export const isBelow = (folder: string, path: string) => path.startsWith(withSlash(folder));

export const parentOf = (path: string): string => {
  const end = path.lastIndexOf("/");
  // "/" and "C:/" keep their slash
  return /^(?:[a-z]:)?$/i.test(path.slice(0, end)) ? path.slice(0, end + 1) : path.slice(0, end);
};

export const childOf = (folder: string, name: string) => withSlash(folder) + name;

const withSlash = (folder: string) => (folder.endsWith("/") ? folder : `${folder}/`);

/** Where a path lies after `from` was moved or renamed to `to`; elsewhere it stays. */
export function movedPath(path: string, from: string, to: string): string {
  return path === from || isBelow(from, path) ? to + path.slice(from.length) : path;
}

/** Whether something can be moved into a folder: none goes into itself, and nothing to where it lies. */
export function canMoveInto(path: string, directory: string): boolean {
  return path !== directory && !isBelow(path, directory) && parentOf(path) !== directory;
}
