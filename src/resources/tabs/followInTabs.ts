import { text } from "#src/bridge/values.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { closeUnheld } from "#src/shell/heldTabs.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import type { ResourceEvent } from "#src/spaces/resourceEvents.ts";
import { isWritingIn } from "#src/ui/lastInput.ts";
import { toast } from "#src/ui/toast.tsx";
import { type ListedResource, tabOfResource } from "./resourceTab.ts";

/** Whoever may only no longer see it keeps the tab, which then says so. */
const ENDINGS = ["resource_trashed", "resource_deleted"];

/** An agent that makes hundreds of things would bury the tabs that the person works in. All of them are in Drive. */
const TABS_OF_A_RUN = 8;
const openedByRun = new Map<string, number>();

/** Open tabs have the names that their resources have now, and what an agent makes opens beside its conversation. */
export function followInTabs(event: ResourceEvent): void {
  const resource = listed(event);
  const { type, id } = tabOfResource(resource);
  // links in messages name a file itself, lists name its entry
  for (const tabId of new Set(type === "file" ? [id, resource.resource_id] : [id]))
    followInTab(type, tabId, event);
  if (event.type === "resource_created" && event.run) openBesideConversation(resource, event.run);
}

function followInTab(type: string, id: string, event: ResourceEvent): void {
  const tabs = useSpaceContextTabsStore.getState();
  if (ENDINGS.includes(event.type)) closeEnded(type, id, event);
  else if (event.type === "resource_updated") {
    if (event.title) tabs.syncOpenResourceTabTitle({ type, id, title: event.title });
    if (event.metadata && type !== "file")
      tabs.syncOpenResourceTabIcon({ type, id, icon: text(event.metadata["icon"]) ?? "" });
  }
}

function closeEnded(type: string, id: string, { user_id, title }: ResourceEvent): void {
  const tabKey = contextRegistry.buildTabKey(type, id)!;
  // words that nobody has yet stay on the screen
  if (isUnsaved(tabKey)) return;
  const { scopes, closeResourceTabEverywhere } = useSpaceContextTabsStore.getState();
  const isInSight = Object.values(scopes).some(({ activeKey }) => activeKey === tabKey);
  const isByOther = Boolean(user_id) && user_id !== accounts().userId();
  // in the middle of a sentence, the pane itself says what has happened
  if (isByOther && isInSight && isWritingIn("[role=tabpanel]")) return;
  closeUnheld(tabKey, () => {
    closeResourceTabEverywhere(type, id);
    const name = title || i18n.t("context:home.untitled", "未命名");
    if (isInSight && isByOther)
      toast({
        title: i18n.t("context:tab.deletedByOther", {
          title: name,
          defaultValue: "「{{title}}」已被他人删除",
        }),
      });
  });
}

const listed = (event: ResourceEvent): ListedResource => ({
  id: event.context_item_id ?? event.resource_id,
  item_type: event.resource_type as ListedResource["item_type"],
  resource_id: event.resource_id,
  title: event.title ?? "",
  organization_id: event.organization_id ?? "",
  space_id: event.space_id || null,
  metadata: event.metadata ?? {},
});

/**
 * Opens a resource beside a conversation, in front only where no other tab shows: the person may be at work in it.
 */
function openBesideConversation(resource: ListedResource, run: NonNullable<ResourceEvent["run"]>): void {
  const tab = tabOfResource(resource);
  const opened = openedByRun.get(run.id) ?? 0;
  if (!contextRegistry.getHandler(tab.type) || opened >= TABS_OF_A_RUN) return;
  openedByRun.set(run.id, opened + 1);
  const scopeKey = conversationScopeKey(run.session_id);
  const silent = tabScope(scopeKey).activeKey !== null;
  useSpaceContextTabsStore.getState().openResourceTab(scopeKey, { ...tab, silent });
}
