/*
 * Turns task results into tabs, and these into references added to a chat's context. canTake
 * decides what qualifies, both for the loop here and for callers that want to know whether to
 * offer the action.
 */
import type { ContextItem } from "#protocol/api/resource.ts";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { namedSpace, refOfTab, tellAdded } from "#src/opening/injectContext.ts";
import { takeToChat } from "#src/opening/takeToChat.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { projectScopeKey } from "../scope.ts";

type Result = Pick<ContextItem, "item_type" | "resource_id" | "title">;

/** Points the agent to all that came out of a task, with the next message. Files have no such reference. */
export function takeResults(projectId: string, name: string, items: readonly Result[]): void {
  const tabScopeKey = projectScopeKey(projectId);
  for (const item of items.filter(canTake)) {
    const tab = tabOf(item);
    const ref = refOfTab(tab, namedSpace(projectId));
    // takeToChat yields the scope of the chat that receives the reference; without one the loop
    // ends.
    const scopeKey = ref && takeToChat(tab, tabScopeKey);
    if (!scopeKey) return;
    addContextRef(scopeKey, ref);
    // The notice waits for the last item that can be taken, so it doesn't come up for each one.
    if (item === items.findLast(canTake)) tellAdded(name, { tabScopeKey, scopeKey });
  }
}

/**
 * Only asks whether a reference can be made, so no space is given.
 */
export const canTake = (item: Result): boolean =>
  item.item_type !== "file" && refOfTab(tabOf(item), undefined) !== undefined;

function tabOf({ item_type, resource_id: id, title }: Result) {
  const type = contextRegistry.normalizeBackendType(item_type);
  return { tabKey: contextRegistry.buildTabKey(type, id), type, id, title };
}
