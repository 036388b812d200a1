/*
 * Holds the folders that can be opened, in two maps: those opened in a space and those the person
 * listed under a scope. Adding looks for the same path in the same space or scope first and writes
 * over that entry, so its id stays. A second record of bound directories lets a folder pass into
 * the person's list when a scope lets go of it. Lookups go through the entries' own fields, not
 * through the text of the ids. The four data fields are persisted, and entries of a space are
 * dropped when it goes.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { type ById, keepEntries, without } from "#src/services/byId.ts";
import { fileNameOf, isSamePath } from "#src/services/paths.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

/** A folder of this computer that has been opened, or may be opened again. */
export interface ContextFolderEntry {
  rootPath: string;
  /** "sandbox": made for an agent. */
  kind: "user" | "sandbox";
  title: string;
  sourceKind: "legacySpaceFolder" | "userFolder";
  /** The space whose folder it is. */
  sourceSpaceId?: string;
  /** The scope where a folder is listed that the person added. */
  scopeKey?: string;
  readOnly?: false;
  updatedAt: number;
  /** With another number, the folder's panes read it again. */
  refreshToken: number;
}

type NewFolder = Pick<ContextFolderEntry, "rootPath" | "kind" | "title">;
type NewSpaceFolder = NewFolder & Partial<Pick<ContextFolderEntry, "sourceKind" | "sourceSpaceId">>;

interface AddedFolder {
  folderId: string;
  /**
   * False when the path was already known; the entry is written anew all the same.
   */
  isNew: boolean;
}

interface RelocatedFolder {
  oldFolderId: string;
  newFolderId: string;
  rootPath: string;
  title: string;
}

interface ContextFolderState {
  /** The folders opened in a space, by id. */
  folders: ById<ContextFolderEntry>;
  /** The folders that the person added to a list, by id. */
  userFolders: ById<ContextFolderEntry>;
  /** The folders to which the work of each scope was bound when somebody looked last. */
  seenBoundDirs: ById<readonly string[]>;
  /** Repositories that their person wants to see as plain folders. */
  withoutGitFlow: readonly string[];

  addSpaceFolder(spaceId: string, folder: NewSpaceFolder): AddedFolder;
  addUserFolder(scopeKey: string, folder: NewFolder): AddedFolder;
  /** A folder to which the scope is no longer bound stays in the person's list. */
  reconcileBoundDirs(scopeKey: string, directories: readonly string[]): void;
  removeFolder(folderId: string): void;
  removeUserFolder(folderId: string): void;
  /** Gives a folder another place; null for an id that isn't known. */
  relocateUserFolder(folderId: string, rootPath: string, title?: string): RelocatedFolder | null;
  refreshFolder(folderId: string): void;
  setGitFlowHidden(rootPath: string, isHidden: boolean): void;
  findFolderByPathForSpace(spaceId: string, path: string): string | null;
  findUserFolderByPath(scopeKey: string, path: string): string | null;
  getSpaceFolderIds(spaceId: string): string[];
  getUserFolderIds(scopeKey: string): string[];
}

type KeptFolders = Pick<ContextFolderState, "folders" | "userFolders" | "seenBoundDirs" | "withoutGitFlow">;

/**
 * Sets the person's ids apart: `/a` in `s1` is `user::s1::/a` in their list and `s1::/a` as a
 * space's folder. Ids are persisted as keys, so with another prefix `isUserFolderId` would no
 * longer know the ones already kept.
 */
const USER_PREFIX = "user::";

const spaceFolderId = (spaceId: string, rootPath: string) => `${spaceId}::${rootPath}`;
const userFolderId = (scopeKey: string, rootPath: string) => `${USER_PREFIX}${scopeKey}::${rootPath}`;

/** The person added it themselves, and may say where it lies now. */
export const isUserFolderId = (folderId: string) => folderId.startsWith(USER_PREFIX);

export const useContextFolderStore = create<ContextFolderState>()(
  persist(
    (set, get) => ({
      folders: {},
      userFolders: {},
      seenBoundDirs: {},
      withoutGitFlow: [],

      // The id keeps the spelling of the first call while the entry takes that of the latest:
      // after `/a` and then `/a/`, the id `s1::/a` holds the root path `/a/`. So a path can't be
      // read back from an id.
      addSpaceFolder(spaceId, folder) {
        const known = get().findFolderByPathForSpace(spaceId, folder.rootPath);
        const folderId = known ?? spaceFolderId(spaceId, folder.rootPath);
        // The two source fields come before the spread so that the caller can set others; the
        // times come last.
        const entry = {
          sourceKind: "legacySpaceFolder",
          sourceSpaceId: spaceId,
          ...folder,
          ...now(),
        } as const;
        set(({ folders }) => ({ folders: { ...folders, [folderId]: entry } }));
        return { folderId, isNew: known === null };
      },
      addUserFolder(scopeKey, folder) {
        const known = get().findUserFolderByPath(scopeKey, folder.rootPath);
        const folderId = known ?? userFolderId(scopeKey, folder.rootPath);
        set(({ userFolders }) => ({
          userFolders: { ...userFolders, [folderId]: userFolder(scopeKey, folder) },
        }));
        return { folderId, isNew: known === null };
      },
      // Compares the directories seen last time with those bound now. With `/a` and `/b` seen and
      // `/b/` given, `/b` still counts as bound, `/a` goes into the list, and `/b/` is what the
      // next call compares with. The first call for a scope has nothing to compare, so it only
      // remembers.
      reconcileBoundDirs(scopeKey, directories) {
        const { seenBoundDirs, findUserFolderByPath, addUserFolder } = get();
        if (!scopeKey) return;
        for (const seen of seenBoundDirs[scopeKey] ?? []) {
          const isBound = directories.some((directory) => isSamePath(directory, seen));
          // An entry that is listed already is left alone, since adding it again would renew its
          // times and its title.
          if (!isBound && findUserFolderByPath(scopeKey, seen) === null)
            addUserFolder(scopeKey, { rootPath: seen, kind: "user", title: fileNameOf(seen) || seen });
        }
        // Comes after the loop, which needs the former directories. It builds on the current
        // state, so the folders just added stay.
        set((state) => ({ seenBoundDirs: { ...state.seenBoundDirs, [scopeKey]: directories } }));
      },
      removeFolder: (folderId) => set(({ folders }) => ({ folders: without(folders, folderId) })),
      // Leaves `seenBoundDirs` as it is: a folder taken off the list while its scope is still
      // bound to it is listed again once the scope lets go of it.
      removeUserFolder: (folderId) =>
        set(({ userFolders }) => ({ userFolders: without(userFolders, folderId) })),
      relocateUserFolder(folderId, rootPath, title = fileNameOf(rootPath) || rootPath) {
        // An unknown id gives the empty object, so it ends in the null below, as an entry without
        // a scope does.
        const { scopeKey } = get().userFolders[folderId] ?? {};
        if (!scopeKey) return null;
        const newFolderId = userFolderId(scopeKey, rootPath);
        // The old entry is taken out before the new one goes in; the other way round, a move to
        // the same path would delete the folder. An entry that already has the new id is
        // overwritten.
        set(({ userFolders }) => ({
          userFolders: {
            ...without(userFolders, folderId),
            [newFolderId]: userFolder(scopeKey, { rootPath, kind: "user", title }),
          },
        }));
        return { oldFolderId: folderId, newFolderId, rootPath, title };
      },
      // The id may belong to either map, so both are tried; a map without it is handed back
      // unchanged. `updatedAt` stays, because reading a folder again isn't opening it.
      refreshFolder(folderId) {
        const refreshed = (folders: ById<ContextFolderEntry>) => {
          const entry = folders[folderId];
          return entry ? { ...folders, [folderId]: { ...entry, refreshToken: Date.now() } } : folders;
        };
        set(({ folders, userFolders }) => ({
          folders: refreshed(folders),
          userFolders: refreshed(userFolders),
        }));
      },
      // Takes the path out before it may add it, so it is listed once at most. Paths are compared
      // letter by letter here, not with `isSamePath`.
      setGitFlowHidden: (rootPath, isHidden) =>
        set(({ withoutGitFlow }) => ({
          withoutGitFlow: [
            ...withoutGitFlow.filter((path) => path !== rootPath),
            ...(isHidden ? [rootPath] : []),
          ],
        })),

      findFolderByPathForSpace: (spaceId, path) =>
        findId(get().folders, (entry) => entry.sourceSpaceId === spaceId && isSamePath(entry.rootPath, path)),
      findUserFolderByPath: (scopeKey, path) =>
        findId(get().userFolders, (entry) => entry.scopeKey === scopeKey && isSamePath(entry.rootPath, path)),
      getSpaceFolderIds: (spaceId) =>
        Object.keys(keepEntries(get().folders, (_id, { sourceSpaceId }) => sourceSpaceId === spaceId)),
      getUserFolderIds: (key) =>
        Object.keys(keepEntries(get().userFolders, (_id, { scopeKey }) => scopeKey === key)),
    }),
    withPersistSafety<ContextFolderState, KeptFolders>({
      name: PERSIST_KEYS.contextFolders,
      version: 1,
      // Names the data one by one, which leaves the methods out; a new field isn't kept until it
      // is added here and to `KeptFolders`.
      partialize: ({ folders, userFolders, seenBoundDirs, withoutGitFlow }) => ({
        folders,
        userFolders,
        seenBoundDirs,
        withoutGitFlow,
      }),
    }),
  ),
);

/**
 * Space folders are looked up first; an id in neither map gives undefined.
 */
export const folderEntry = ({ folders, userFolders }: KeptFolders, folderId: string) =>
  folders[folderId] ?? userFolders[folderId];

registerStoreReset("context-folders", useContextFolderStore);
// The id is compared with scope keys too, so a list kept under the space's own id goes with it.
// Lists under other keys and `withoutGitFlow` stay.
registerResetAction("context-folders", "spaceGone", (spaceId) => {
  useContextFolderStore.setState(({ folders, userFolders, seenBoundDirs }) => ({
    folders: keepEntries(folders, (_id, { sourceSpaceId }) => sourceSpaceId !== spaceId),
    userFolders: keepEntries(userFolders, (_id, { scopeKey }) => scopeKey !== spaceId),
    seenBoundDirs: without(seenBoundDirs, spaceId),
  }));
});
shareBetweenWindows(useContextFolderStore);

function userFolder(scopeKey: string, folder: NewFolder): ContextFolderEntry {
  // The fixed fields follow the spread, so a caller's object can't change the scope or the source.
  return { ...folder, sourceKind: "userFolder", scopeKey, readOnly: false, ...now() };
}

/**
 * Reads the clock once so that both numbers agree. As every add spreads this in, adding a known
 * folder also changes its `refreshToken`.
 */
function now() {
  const time = Date.now();
  return { updatedAt: time, refreshToken: time };
}

/**
 * The first match in key order wins, and null stands for none, which is what `isNew` is told from.
 */
const findId = (folders: ById<ContextFolderEntry>, isWanted: (entry: ContextFolderEntry) => boolean) =>
  Object.keys(folders).find((id) => isWanted(folders[id]!)) ?? null;
