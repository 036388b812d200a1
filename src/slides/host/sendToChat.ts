import { injectContextIntoChat } from "#src/opening/injectContext.ts";
import i18n from "#src/services/i18n.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";

/** What somebody has selected on a page, for an agent. */
export interface PptSelectionReference {
  documentId: string;
  title: string;
  /** From 0. */
  slideIndex: number;
  elementIds: readonly string[];
}

/** Points the agent to it with the next message. */
export function referencePptSelectionToChat(
  selection: PptSelectionReference,
  { spaceId, tabScopeKey }: TabContext,
): void {
  const { documentId: id, title, slideIndex, elementIds } = selection;
  const label = i18n.t("kivslide:selection.label", "{{title}} · 第 {{page}} 页 · {{count}} 个元素", {
    title,
    page: slideIndex + 1,
    count: elementIds.length,
  });
  const ref = {
    // another selection stands beside this one
    id: `slide:${id}:${elementIds.join(",")}`,
    type: "slide",
    tabType: "kivslide",
    resourceId: id,
    ...(spaceId && { spaceId }),
    label,
    meta: { ppt_selection: selection },
  };
  injectContextIntoChat(ref, { tab: { type: "kivslide", id, title }, tabScopeKey });
}
