/*
 * Reads a workspace's folders from the context folder store as a list without duplicates, and
 * takes folders off it with a way back. Both sides compare folders by path rather than by id,
 * because several ids can stand for the same folder.
 */
import { useShallow } from "zustand/react/shallow";
import { keepEntries } from "#src/services/byId.ts";
import i18n from "#src/services/i18n.ts";
import { isSamePath } from "#src/services/paths.ts";
import { toast } from "#src/ui/toast.tsx";
import { type ContextFolderEntry, folderEntry, useContextFolderStore } from "./useContextFolderStore.ts";

/** The folders that were opened in a workspace or added to it, each once. */
export function useSpaceFolders(
  scopeKey: string,
): readonly (readonly [id: string, folder: ContextFolderEntry])[] {
  // The selector builds a new array each time; the shallow comparison keeps equal ids from causing
  // another render.
  const ids = useContextFolderStore(
    useShallow(({ getSpaceFolderIds, getUserFolderIds }) => [
      ...getUserFolderIds(scopeKey),
      ...getSpaceFolderIds(scopeKey),
    ]),
  );
  const folders = ids.map((id) => [id, folderEntry(useContextFolderStore.getState(), id)!] as const);
  // The first entry of a path wins, so a user folder goes before a space folder.
  return folders.filter(
    ([, { rootPath }], place) =>
      folders.findIndex(([, other]) => isSamePath(other.rootPath, rootPath)) === place,
  );
}

/** Takes a folder off the list. The folder itself stays as it is, and so does an open tab. */
export function removeFromFolders(folderId: string): void {
  const { folders, userFolders } = useContextFolderStore.getState();
  const removed = folders[folderId] ?? userFolders[folderId];
  if (!removed) return;
  // Entries with the same path and scope go together, or a duplicate the list had hidden would
  // appear in place of the removed one.
  const isKept = (_id: string, { rootPath, scopeKey, sourceSpaceId }: ContextFolderEntry) =>
    !isSamePath(rootPath, removed.rootPath) ||
    (scopeKey ?? sourceSpaceId) !== (removed.scopeKey ?? removed.sourceSpaceId);
  useContextFolderStore.setState({
    folders: keepEntries(folders, isKept),
    userFolders: keepEntries(userFolders, isKept),
  });
  const { title } = removed;
  toast.success(
    i18n.t("context:folder.status.removed", "「{{title}}」已从列表移除，文件夹本身不变", { title }),
    {
      action: {
        label: i18n.t("common:undo", "撤销"),
        // Puts back just the removed entries from the state before. Entries present by now are
        // spread last and win.
        onClick: () =>
          useContextFolderStore.setState((now) => ({
            folders: { ...keepEntries(folders, (...entry) => !isKept(...entry)), ...now.folders },
            userFolders: { ...keepEntries(userFolders, (...entry) => !isKept(...entry)), ...now.userFolders },
          })),
      },
    },
  );
}
