import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { messageOf, strings } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { type FolderChange, useFolderWatchBatches } from "../watch.ts";
import { isBelow, type Listing, type Listings, movedPath, parentOf, type Tree } from "./treeRows.ts";

const log = createLogger("FolderTree");

export interface FolderTreeModel extends Tree {
  /** Whether the root is still being read. */
  isLoading: boolean;
  isRefreshing: boolean;
  setExpanded(directory: string, isExpanded: boolean): void;
  collapseAll(): void;
  /** Shows an entry, and opens all folders on the way to it. */
  reveal(path: string): void;
  /** Reads a folder anew, or all that are open. */
  refresh(directory?: string): Promise<void>;
  /** Follows a folder that was moved: what was open below it stays open. */
  follow(from: string, to: string): void;
}

/** Where a tree remembers which folders are open. */
export interface OpenFolders {
  read(): readonly string[];
  keep(paths: readonly string[]): void;
}

/** What the window remembers of a tree, under a name that is the same for the same tree. */
export const inWindow = (place: string): OpenFolders => ({
  read: () => strings(readFromWindow(place)),
  keep: (paths) => keepInWindow(place, paths),
});

/** A folder with the open ones below it, as they are on the disk now. */
export function useFolderTree(rootPath: string, memory: OpenFolders): FolderTreeModel {
  const [listings, setListings] = useState<Listings>(new Map());
  const [expanded, setExpandedPaths] = useState<ReadonlySet<string>>(() => new Set(memory.read()));
  const [isRefreshing, setRefreshing] = useState(false);
  const reads = useRef(new Map<string, number>());

  const read = useCallback(async (directory: string) => {
    const turn = (reads.current.get(directory) ?? 0) + 1;
    reads.current.set(directory, turn);
    const found = await readFolder(directory);
    // a later read knows better
    if (reads.current.get(directory) !== turn) return;
    setListings((before) => {
      const known = before.get(directory);
      const next = "error" in found ? { entries: known?.entries ?? [], ...found } : found;
      return known && isSameListing(known, next) ? before : new Map(before).set(directory, next);
    });
  }, []);

  const open = useMemo(
    () => [rootPath, ...[...expanded].filter((path) => isShown(path, rootPath, expanded))],
    [rootPath, expanded],
  );
  useEffect(() => {
    for (const directory of open) if (!reads.current.has(directory)) void read(directory);
  }, [open, read]);

  /** Forgets what is in folders that nobody sees: it is read when they open again. */
  const forget = (isForgotten: (directory: string) => boolean) => {
    for (const known of reads.current.keys()) if (isForgotten(known)) reads.current.delete(known);
    setListings((before) => {
      const kept = [...before].filter(([known]) => !isForgotten(known));
      return kept.length === before.size ? before : new Map(kept);
    });
  };
  const readAll = async () => {
    forget((known) => !open.includes(known));
    await Promise.all(open.map(read));
  };

  useFolderWatchBatches([{ id: rootPath, rootPath }], (_root, changes) => {
    const stale = staleFolders(changes);
    if (!stale) return void readAll();
    forget((known) => stale.has(known) && !open.includes(known));
    for (const directory of stale) if (open.includes(directory)) void read(directory);
  });

  const keep = useEffectEvent(memory.keep);
  useEffect(() => keep([...expanded]), [expanded]);
  return {
    rootPath,
    listings,
    expanded,
    isLoading: !listings.has(rootPath),
    isRefreshing,
    async refresh(directory) {
      if (directory !== undefined) return read(directory);
      setRefreshing(true);
      await readAll();
      setRefreshing(false);
    },
    setExpanded: (directory, isExpanded) =>
      setExpandedPaths((before) => {
        // what was open in a folder that closes is closed when it opens again
        const kept = [...before].filter((path) => path !== directory && !isBelow(directory, path));
        return new Set(isExpanded ? [...before, directory] : kept);
      }),
    collapseAll: () => setExpandedPaths(new Set()),
    reveal: (path) =>
      setExpandedPaths((before) => {
        const way: string[] = [];
        for (let at = parentOf(path); isBelow(rootPath, at); at = parentOf(at)) way.push(at);
        return way.every((folder) => before.has(folder)) ? before : new Set([...before, ...way]);
      }),
    follow: (from, to) =>
      setExpandedPaths((before) => new Set([...before].map((path) => movedPath(path, from, to)))),
  };
}

/** The folders whose names changed; nothing when more happened than was told. */
export function staleFolders(changes: readonly FolderChange[]): ReadonlySet<string> | undefined {
  const stale = new Set<string>();
  for (const { isGlobal, fullPath, parentDir, eventType } of changes) {
    if (isGlobal || !fullPath) return undefined;
    // a file that was written to keeps its place
    if (eventType === "rename") stale.add(parentDir ?? parentOf(fullPath));
  }
  return stale;
}

/** Whether a path shows: all folders around it are open, too. */
function isShown(path: string, rootPath: string, expanded: ReadonlySet<string>): boolean {
  const parent = parentOf(path);
  return (
    parent === rootPath ||
    (isBelow(rootPath, parent) && expanded.has(parent) && isShown(parent, rootPath, expanded))
  );
}

async function readFolder(directory: string): Promise<Listing | { error: string }> {
  try {
    const answer = await norvane()?.fileSystem?.readDir?.(directory);
    if (!answer) return { entries: [] };
    if (!answer.success) return { error: answer.error };
    return { entries: answer.entries, ...(answer.isCut && { isCut: true }) };
  } catch (error) {
    log.warn("readDir failed:", directory, error);
    return { error: messageOf(error) };
  }
}

const isSameListing = (one: Listing, other: Listing) =>
  one.error === other.error &&
  one.isCut === other.isCut &&
  one.entries.length === other.entries.length &&
  one.entries.every(({ path, isDirectory }, at) => {
    const same = other.entries[at]!;
    return same.path === path && same.isDirectory === isDirectory;
  });
