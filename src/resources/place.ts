import { create } from "zustand";
import type { ContextItem, ResourceCollection } from "#protocol/api/resource.ts";
import type { ById } from "#src/services/byId.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { isProject, useSpaceStore } from "#src/spaces/useSpaceStore.ts";

/** What a library shows: somebody's Drive in an organisation, or what lies in one space. */
export interface LibraryPlace {
  organizationId: string;
  spaceId: string | null;
  /** The conversation beside which the library's things open. */
  tabScopeKey: string;
}

/** Stands in place of a folder's id. */
export const TRASH = "trash";

export const libraryKey = ({ organizationId, spaceId }: Omit<LibraryPlace, "tabScopeKey">) =>
  spaceId ?? organizationId;

/** Which folder each library shows; nothing at its top. */
export const useOpenFolderStore = create<{ folderIds: ById<string | null> }>()(() => ({ folderIds: {} }));

registerStoreReset("library-folders", useOpenFolderStore);

export function openLibraryFolder(key: string, folderId: string | null): void {
  useOpenFolderStore.setState(({ folderIds }) => ({ folderIds: { ...folderIds, [key]: folderId } }));
}

/** The folders from the top to this one; nothing for one that isn't there any more. */
export function pathTo(
  folders: readonly ResourceCollection[],
  folderId: string,
): ResourceCollection[] | undefined {
  for (const folder of folders) {
    if (folder.id === folderId) return [folder];
    const below = pathTo(folder.children, folderId);
    if (below) return [folder, ...below];
  }
  return undefined;
}

/** Where something put into a folder lies by then. A workspace stands among the folders of the Drive. */
export interface FolderTarget {
  organizationId: string;
  spaceId: string | null;
  collectionId: string | null;
}

export function targetOf(
  { organizationId, spaceId }: Omit<LibraryPlace, "tabScopeKey">,
  folder: Pick<ResourceCollection, "id" | "space_id"> | undefined,
): FolderTarget {
  if (!folder) return { organizationId, spaceId, collectionId: null };
  return {
    organizationId,
    spaceId: folder.space_id,
    collectionId: isWorkspaceFolder(folder) ? null : folder.id,
  };
}

/** Whether a folder is that of its workspace: it has the name and the place that this one has. */
export const isWorkspaceFolder = ({ id, space_id }: Pick<ResourceCollection, "id" | "space_id">) =>
  id === space_id;

/**
 * Whether the person can add things; false in a project where they only read, and in an archived one. The server judges
 * each thing for itself.
 */
export function mayFill({ spaceId }: Pick<FolderTarget, "spaceId">): boolean {
  const space = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);
  return !space || !isProject(space) || (space.my_role !== "viewer" && !space.is_archived);
}

/** The name of a thing's project; nothing for what lies in a Drive or in a workspace, which are one person's alone. */
export const projectNameOf = (
  spaceId: string | null,
  { spaces } = useSpaceStore.getState(),
): string | undefined => spaces.find((space) => space.id === spaceId && isProject(space))?.name;

/** The maker of somebody else's thing in a project; that belongs to its members together. */
const makerOf = ({ space_id, owner, owner_id }: PlacedItem): string =>
  space_id !== null && owner_id !== accounts().userId() ? (owner?.display_name ?? "") : "";

type PlacedItem = Pick<ContextItem, "space_id" | "owner" | "owner_id">;

/** "Launch · Ben": what stands beside things of several places and people. */
export const placeAndMaker = (place: string, item: PlacedItem): string =>
  [place, makerOf(item)].filter(Boolean).join(" · ");

/** The same for a list that holds things of whole projects. */
export const useProjectPlace = (item: PlacedItem): string =>
  useSpaceStore((state) => {
    const project = projectNameOf(item.space_id, state);
    return project === undefined ? "" : placeAndMaker(project, item);
  });

export const useMayFill = (target: Pick<FolderTarget, "spaceId">): boolean =>
  useSpaceStore(() => mayFill(target));
