import {
  type BatchAnswer,
  COLLECTION,
  type ResourceCollection,
  CONTEXT_ITEM,
  type ContextItem,
  SHARED_PLACEMENT,
  type UpdateCollectionRequest,
  type UpdateItemRequest,
} from "#protocol/api/resource.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import { openTab } from "#src/shell/openTab.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { toastFailureWithReason } from "#src/ui/failureToast.ts";
import { toast } from "#src/ui/toast.tsx";
import { tabOfResource } from "../tabs/resourceTab.ts";
import { type Entry, nameOf, titleOf } from "./entries.ts";
import type { FolderTarget } from "../place.ts";
import { mayChangeReaders } from "../readersQuestion.tsx";
import { tellLists } from "../serverChanges.ts";

/** What people do with the entries of a library. Each says by itself what went wrong. */

const log = createLogger("Library");
/** The server takes no more at once. */
const AT_ONCE = 500;

export const openItem = (item: ContextItem, tabScopeKey: string): void =>
  openTab(tabScopeKey, tabOfResource(item));

/** Renames a thing. Fails after its toast, so that the name that was typed can be mended. */
export async function renameResource(entry: Entry, title: string): Promise<void> {
  const name = titleOf(entry);
  if (title === name) return;
  const showInTabs = (shown: string) => {
    if (entry.kind === "item")
      useSpaceContextTabsStore
        .getState()
        .syncOpenResourceTabTitle({ ...tabOfResource(entry.item), title: shown });
  };
  showInTabs(title);
  try {
    if (entry.kind === "folder") await changeFolder(entry.id, { name: title });
    else await changeItem(entry.id, { title });
  } catch (error) {
    showInTabs(name);
    tellFailure(error, i18n.t("context:errorToast.renameFailed", "重命名失败"));
    throw error;
  }
  tellLists();
}

export async function togglePin(entry: Entry): Promise<void> {
  const is_pinned = !isPinned(entry);
  await attempt<unknown>(i18n.t("context:errorToast.pinFailed", "置顶设置失败"), () =>
    entry.kind === "folder" ? changeFolder(entry.id, { is_pinned }) : changeItem(entry.id, { is_pinned }),
  );
}

export const isPinned = (entry: Entry) =>
  entry.kind === "folder" ? entry.folder.is_pinned : entry.item.is_pinned;

const changeItem = (id: string, body: UpdateItemRequest) =>
  apiService.call(CONTEXT_ITEM.DETAIL(id), { method: "PATCH", body });
const changeFolder = (id: string, body: UpdateCollectionRequest) =>
  apiService.call(COLLECTION.UPDATE(id), { method: "PATCH", body });

/** Puts what was just made into its folder or below its page. Where it can't go there, it stays at the top. */
export async function putMade(
  id: string,
  place: Pick<UpdateItemRequest, "collection_id" | "parent_id">,
): Promise<void> {
  if (!Object.values(place).some(Boolean)) return;
  try {
    await changeItem(id, place);
  } catch (error) {
    log.warn("something new did not get to its place:", error);
    toast.warning(i18n.t("context:library.madeAtTop", "未能放入所选位置，可在最上层找到"));
  }
}

export interface EntryIds {
  items: readonly string[];
  folders: readonly string[];
}

export interface MovedEntries extends EntryIds {
  /** The spaces in which the entries lie; null for a Drive. What others shared stays where it is for them. */
  spaces: readonly (string | null)[];
}

export const movedOf = (entries: readonly Entry[]): MovedEntries => ({
  ...idsOf(entries),
  spaces: [
    ...new Set(
      entries.flatMap((entry) => {
        if (entry.kind === "folder") return [entry.folder.space_id];
        return entry.item.shared_by ? [] : [entry.item.space_id];
      }),
    ),
  ],
});

export const idsOf = (entries: readonly Entry[]): EntryIds => ({
  items: entries.filter(({ kind }) => kind === "item").map(({ id }) => id),
  folders: entries.filter(({ kind }) => kind === "folder").map(({ id }) => id),
});

/** Moves entries into a folder, or to the top of the library. */
export async function moveItems({ items, folders, spaces }: MovedEntries, to: FolderTarget): Promise<void> {
  const { organizationId: organization_id, spaceId, collectionId } = to;
  if (!(await mayChangeReaders(spaces, spaceId))) return;
  const collection_id = collectionId ?? spaceId;
  const whatFailed = i18n.t("context:errorToast.collectionMoveFailed", "移动失败");
  await attempt(whatFailed, async () => {
    const failed = await inParts(items, (item_ids) =>
      apiService.call(CONTEXT_ITEM.MOVE, { body: { item_ids, collection_id, organization_id } }),
    );
    const refused = await eachFolder(folders, (id) =>
      changeFolder(id, { parent_id: collection_id, organization_id }),
    );
    tellRefused([...failed, ...refused], whatFailed);
  });
}

/** Puts entries into the trash. The toast takes all of it back. */
export async function batchDeleteResources(entries: readonly Entry[]): Promise<void> {
  const { items, folders } = idsOf(entries);
  const whatFailed = i18n.t("context:errorToast.archiveFailed", "删除失败");
  await attempt(whatFailed, async () => {
    let below = 0;
    const failed = await inParts(items, async (item_ids) => {
      const done = await apiService.call(CONTEXT_ITEM.TRASH, { body: { item_ids } });
      below += done.below;
      return done;
    });
    const refused = await eachFolder(folders, (id) =>
      apiService.call(COLLECTION.DELETE(id), { method: "DELETE" }),
    );
    tellTrashed(entries, below, [...failed, ...refused]);
  });
}

/** `below`: so many pages went along that nobody may have seen, as they stood below folded ones. */
function tellTrashed(entries: readonly Entry[], below: number, failed: Refused): void {
  if (failed.length > 0)
    toast.error(
      i18n.t("context:home.assetBrowser.batchDeleteFailed", "{{count}} 项删除失败", { count: failed.length }),
      { description: failureText(failed[0]!.error, "") },
    );
  const gone = entries.filter(({ id }) => !failed.some((one) => one.id === id));
  if (gone.length === 0) return;
  toast.success(
    gone.length === 1
      ? i18n.t("context:library.trashed", "「{{name}}」已移到回收站", { name: nameOf(gone[0]!) })
      : i18n.t("context:home.assetBrowser.batchDeleteSuccess", "已删除 {{count}} 项", { count: gone.length }),
    {
      duration: UNDO_MS,
      ...(below > 0 && {
        description: i18n.t("context:library.trashedBelow", "一并移入的子页：{{count}} 个", { count: below }),
      }),
      action: {
        label: i18n.t("common:undo", "撤销"),
        onClick: () => void restoreEntries(idsOf(gone)),
      },
    },
  );
}

/** How long a deletion can be taken back with one click: long enough to see what is missing. */
const UNDO_MS = 10_000;

export async function restoreEntries({ items, folders }: EntryIds): Promise<void> {
  const whatFailed = i18n.t("context:library.restoreFailed", "恢复失败");
  await attempt(whatFailed, async () => {
    const refused = await eachFolder(folders, (id) =>
      apiService.call(COLLECTION.RESTORE(id), { method: "POST" }),
    );
    const failed = await inParts(items, (item_ids) =>
      apiService.call(CONTEXT_ITEM.RESTORE_ALL, { body: { item_ids } }),
    );
    tellRefused([...refused, ...failed], whatFailed);
  });
}

/** A shared thing that the person doesn't want to see: for its owner it stays. */
export async function dismissSharedResourcePlacement(item: ContextItem): Promise<void> {
  const { item_type: resource_type, resource_id, organization_id } = item;
  await attempt(i18n.t("context:library.dismissFailed", "移除失败"), async () => {
    await apiService.call(SHARED_PLACEMENT.DISMISS(organization_id), {
      body: { resource_type, resource_id },
    });
    toast.success(i18n.t("context:library.dismissed", "已从云盘移除"));
  });
}

/** Creates a folder, and answers it; it waits for its name. */
export async function createFolder(
  { organizationId, spaceId, collectionId }: FolderTarget,
  name: string,
): Promise<ResourceCollection | undefined> {
  const place = spaceId ? { space_id: spaceId } : { organization_id: organizationId };
  const body = { ...place, name, parent_id: collectionId };
  return attempt(i18n.t("context:library.folderFailed", "无法新建文件夹"), () =>
    apiService.call(COLLECTION.CREATE, { body }),
  );
}

/** Tries something; answers nothing when it failed, which the person has been told. */
async function attempt<Answer>(whatFailed: string, work: () => Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await work();
  } catch (error) {
    tellFailure(error, whatFailed);
    return undefined;
  } finally {
    tellLists();
  }
}

function tellFailure(error: unknown, whatFailed: string): void {
  log.error(`${whatFailed}:`, error);
  toastFailureWithReason(error, whatFailed);
}

type Refused = { id: string; error: unknown }[];

function tellRefused([first]: Refused, whatFailed: string): void {
  if (first && !showBillingErrorToast(first.error)) toastFailureWithReason(first.error, whatFailed);
}

async function inParts(
  ids: readonly string[],
  work: (part: string[]) => Promise<BatchAnswer>,
): Promise<Refused> {
  const failed: Refused = [];
  for (let at = 0; at < ids.length; at += AT_ONCE)
    for (const refusal of (await work(ids.slice(at, at + AT_ONCE))).failed)
      failed.push({ id: refusal.id, error: new ApiError(refusal.message, 400, refusal) });
  return failed;
}

/** Does something with each folder. One that is refused keeps none of the others. */
async function eachFolder(ids: readonly string[], work: (id: string) => Promise<unknown>): Promise<Refused> {
  const failed: Refused = [];
  for (const id of ids)
    try {
      await work(id);
    } catch (error) {
      failed.push({ id, error });
    }
  return failed;
}
