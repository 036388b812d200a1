import type { ContextItemRecord } from "#protocol/api/resource.ts";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { openTabRefs } from "#src/chat/composer/openTabRefs.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { resolveActiveSpaceTarget } from "#src/spaces/activeSpace.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { tabOfResource } from "../resourceTab.ts";

/** Takes the thing along to the task that the person was at: it goes with the next message, and stands open beside. */
export async function addItemToChat(item: ContextItemRecord): Promise<void> {
  const { spaceId } = resolveActiveSpaceTarget();
  if (!spaceId) {
    toast.info(i18n.t("chat:resourceLink.noSpace", "当前无工作空间上下文，无法在工作空间内打开"));
    return;
  }
  const scopeKey = resolveSpaceTabScopeKey(spaceId);
  const ref = refOfItem(item);
  useSpaceContextTabsStore.getState().openResourceTab(scopeKey, tabOfResource(item));
  useMainNavStore.getState().setCurrentTab("agent");
  workbench().revealConversation(scopeKey);
  requestAnimationFrame(() => chatActions().focusComposer(scopeSessionId(scopeKey)));
  if (ref) addContextRef(scopeKey, ref);
  else await addStoredFile(scopeKey, fileOfItem(item));
}

/** Nothing for a file, which goes along as a whole. */
export function refOfItem(item: ContextItemRecord): ComposerContextRef | undefined {
  const { type, id, ...tab } = tabOfResource(item);
  if (type === "file") return undefined;
  const tabKey = contextRegistry.buildTabKey(type, id);
  const items = { [tabKey]: { tabKey, type, id, ...tab } };
  const space = useSpaceStore.getState().spaces.find((one) => one.id === item.space_id);
  return openTabRefs({ activeKey: tabKey, order: [], items }, { id: space?.id ?? "", name: space?.name })[0];
}

/** As the message that carries it knows it. */
export const fileOfItem = ({ resource_id, title, metadata }: ContextItemRecord) => ({
  file_id: resource_id,
  name: title,
  mime_type: String(metadata["file_type"] ?? ""),
  size: Number(metadata["file_size"]) || 0,
});
