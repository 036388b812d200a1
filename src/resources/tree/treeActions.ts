import { ORGANIZATION } from "#protocol/api/organization.ts";
import { CONTEXT_ITEM } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { toastFailureWithReason } from "#src/ui/failureToast.ts";
import { tellLists } from "../serverChanges.ts";

/** Below another page, or with null to the top of the tree. */
export const nestItem = (itemId: string, parent_id: string | null): Promise<void> =>
  attempt(i18n.t("context:errorToast.documentNestFailed", "移入子页失败"), () =>
    apiService.call(CONTEXT_ITEM.DETAIL(itemId), { method: "PATCH", body: { parent_id } }),
  );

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
  tellLists();
}
