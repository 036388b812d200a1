import { useMemo, useSyncExternalStore } from "react";
import type { ResourceCollection } from "#protocol/api/resource.ts";
import { createPages } from "#src/services/pages.ts";
import { isProject, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { type Entry, folderEntry, itemEntry } from "./entries.ts";
import { type Listing, listContextItems, PAGE_SIZE } from "./loadItems.ts";
import { pathTo } from "../place.ts";
import { useServerChanges } from "../serverChanges.ts";
import { useFolders } from "./useFolders.ts";

/** Folders first, then the items, of which the window has those near the part in sight. */
export function useListing(listing: Listing, isHeld: boolean) {
  const { place, view, folderId, type, words } = listing;
  const { folders: all, isRead, readAgain: readFolders } = useFolders(place);
  const pages = usePagesOf(listing);
  const list = useSyncExternalStore(pages.subscribe, pages.list);
  useServerChanges(
    () => {
      pages.readAgain();
      readFolders();
    },
    isHeld,
    place.spaceId,
  );

  const emptied = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === folderId));
  const path = useMemo(
    () => (folderId === null ? [] : (pathTo(all, folderId) ?? (emptied && [emptyFolder(emptied)]))),
    [all, folderId, emptied],
  );
  const hasFolders = view === "own" && !words && type === null;
  const folders = useMemo(() => {
    const here = folderId === null ? all : (path?.at(-1)?.children ?? []);
    return hasFolders ? here.map(folderEntry) : [];
  }, [hasFolders, all, folderId, path]);
  const { spaces } = useSpaceStore();
  const names = useMemo(() => {
    // in a project's own list its name would say nothing
    const projects = place.spaceId ? [] : spaces.filter(isProject);
    return new Map([...projects, ...flat(all)].map(({ id, name }) => [id, name]));
  }, [all, spaces, place.spaceId]);
  return {
    /** The folders of the whole place. */
    all,
    /** The names of folders and projects, by their ids. */
    names,
    readFolders,
    /** The folders from the top to the one that is open; nothing when that has gone. */
    path: isRead ? path : (path ?? []),
    folders,
    pages,
    total: list.total,
    error: list.error,
    itemAt: list.itemAt,
    count: folders.length + (list.total ?? 0),
    entryAt(at: number): Entry | undefined {
      const item = at < folders.length ? undefined : list.itemAt(at - folders.length);
      return folders[at] ?? (item && itemEntry(item));
    },
    /** All entries between two places, also those that nobody has seen yet. */
    async read(first: number, last: number): Promise<Entry[]> {
      const items =
        last < folders.length
          ? []
          : await pages.read(Math.max(0, first - folders.length), last - folders.length);
      return [...folders.slice(first, last + 1), ...items.map(itemEntry)];
    },
  };
}

/** A workspace that holds nothing stands in no Drive, but whoever has just emptied it is still there. */
const emptyFolder = ({ id, name }: { id: string; name: string }): ResourceCollection => ({
  id,
  name,
  icon: "",
  is_pinned: false,
  space_id: id,
  parent_id: null,
  item_count: 0,
  children: [],
});

const flat = (folders: readonly ResourceCollection[]): ResourceCollection[] =>
  folders.flatMap((folder) => [folder, ...flat(folder.children)]);

/** The pages of a list: another one for another question. */
export function usePagesOf(listing: Listing) {
  const question = JSON.stringify(listing);
  return useMemo(() => {
    const asked = JSON.parse(question) as Listing;
    return createPages({ load: (page) => listContextItems(asked, page), pageSize: PAGE_SIZE });
  }, [question]);
}
