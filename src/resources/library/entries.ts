import type { ResourceCollection, ContextItem } from "#protocol/api/resource.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { isWorkspaceFolder, type LibraryPlace } from "../place.ts";

/** A row of a library. */
export type Entry =
  | { kind: "folder"; id: string; folder: ResourceCollection }
  | { kind: "item"; id: string; item: ContextItem };

export const folderEntry = (folder: ResourceCollection): Entry => ({ kind: "folder", id: folder.id, folder });

const entries = new WeakMap<ContextItem, Entry>();

/** The same for the same record, so that its row isn't drawn anew while the list scrolls. */
export function itemEntry(item: ContextItem): Entry {
  const known = entries.get(item);
  if (known) return known;
  const entry: Entry = { kind: "item", id: item.id, item };
  entries.set(item, entry);
  return entry;
}

/** What the person has called an entry, if anything. */
export const titleOf = (entry: Entry): string =>
  entry.kind === "folder" ? entry.folder.name : entry.item.title;
export const nameOf = (entry: Entry): string => titleOf(entry) || i18n.t("context:home.untitled", "未命名");

/** Whether somebody else made an entry, in a project. */
export const isOfOthers = (entry: Entry) =>
  entry.kind === "item" && entry.item.owner_id !== accounts().userId();

/**
 * Whether somebody else has shared the entry. It stays where its owner has it, and lies among the person's own folders
 * for them alone: never in a workspace.
 */
export const isSharedEntry = (entry: Entry) => entry.kind === "item" && Boolean(entry.item.shared_by);

/** A workspace stands among the folders, but is renamed, moved and deleted as a workspace. */
export const isWorkspace = (entry: Entry) => entry.kind === "folder" && isWorkspaceFolder(entry.folder);

/**
 * Into another folder of this library. Within a project its members do that; in their Drive only what its people may take
 * from where it lies.
 */
export const canBeMoved = (entry: Entry, { spaceId }: Pick<LibraryPlace, "spaceId">) =>
  !isWorkspace(entry) && (spaceId !== null || entry.kind === "folder" || entry.item.can_move);
export const canBeRenamed = (entry: Entry) =>
  entry.kind === "folder" ? !isWorkspace(entry) : entry.item.current_user_role !== "viewer";
export const canBeTrashed = (entry: Entry) =>
  entry.kind === "folder" ? !isWorkspace(entry) : entry.item.current_user_role === "manager";
