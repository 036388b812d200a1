import type { ContextItemRecord } from "#protocol/api/resource.ts";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { openTabRefs } from "#src/chat/composer/openTabRefs.ts";
import { takeToChat } from "#src/opening/takeToChat.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { tabOfResource } from "../resourceTab.ts";

/** It goes with the next message. */
export async function addItemToChat(item: ContextItemRecord, tabScopeKey: string): Promise<void> {
  const scopeKey = takeToChat(tabOfResource(item), tabScopeKey);
  if (!scopeKey) return;
  const ref = refOfItem(item);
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
