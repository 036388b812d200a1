/*
 * Sends changes of the page tree to the server: moves below another page, and a new order of
 * siblings. Both go through `attempt`, which turns a failure into a toast and tells the lists in
 * any case. Callers therefore can't see from the promise whether the server agreed.
 */
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { CONTEXT_ITEM } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { toastFailureWithReason } from "#src/ui/failureToast.ts";
import { mayChangeReaders } from "../readersQuestion.tsx";
import { tellLists } from "../serverChanges.ts";

interface Moved {
  items: readonly string[];
  /** The spaces in which the pages lie. */
  spaces: readonly (string | null)[];
}

/** Moves pages below another one, or to the top of the tree, and so into the space of that. */
export async function nestItems(
  { items, spaces }: Moved,
  to: { parentId: string | null; spaceId: string | null },
): Promise<void> {
  // Asked once for all pages, before the first is sent; a no leaves every one where it was.
  if (!(await mayChangeReaders(spaces, to.spaceId))) return;
  const body = { parent_id: to.parentId };
  // One after the other, in the order given. A page that fails has its own toast, and the rest
  // still go.
  for (const id of items)
    await attempt(i18n.t("context:errorToast.documentNestFailed", "移入子页失败"), () =>
      apiService.call(CONTEXT_ITEM.DETAIL(id), { method: "PATCH", body }),
    );
}

export const reorderSiblings = (
  organizationId: string,
  item_ids: readonly string[],
  parent_id: string | null,
): Promise<void> =>
  attempt(i18n.t("context:errorToast.collectionReorderFailed", "排序失败"), () =>
    apiService.call(ORGANIZATION.KNOWLEDGE_TREE_REORDER_SIBLINGS(organizationId), {
      body: { item_ids, parent_id },
    }),
  );

async function attempt(whatFailed: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    toastFailureWithReason(error, whatFailed);
  }
  // After a failure too, so that lists don't keep showing a move or an order that was refused.
  tellLists();
}
