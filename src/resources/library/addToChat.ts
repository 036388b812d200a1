import type { ContextItem } from "#protocol/api/resource.ts";
import { addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { injectContextIntoChat, namedSpace, refOfTab, tellAdded } from "#src/opening/injectContext.ts";
import { takeToChat } from "#src/opening/takeToChat.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { tabOfResource } from "../tabs/resourceTab.ts";

/** Adds a thing to the conversation: it goes with the next message. */
export async function addItemToChat(item: ContextItem, tabScopeKey: string): Promise<void> {
  const tab = tabOfResource(item);
  const ref = refOfItem(item);
  if (ref) return void injectContextIntoChat(ref, { tab, tabScopeKey });
  const scopeKey = takeToChat(tab, tabScopeKey);
  if (!scopeKey) return;
  if (await addStoredFile(scopeKey, fileOfItem(item))) tellAdded(item.title, { tabScopeKey, scopeKey });
}

/** A reference to a thing; nothing for a file, which goes along as a whole. */
export function refOfItem(item: ContextItem): ComposerContextRef | undefined {
  const { type, id, ...tab } = tabOfResource(item);
  if (type === "file") return undefined;
  return refOfTab(
    { tabKey: contextRegistry.buildTabKey(type, id), type, id, ...tab },
    namedSpace(item.space_id),
  );
}

/** A file as the message that carries it knows it. */
export const fileOfItem = ({ resource_id, title, metadata }: ContextItem) => ({
  file_id: resource_id,
  name: title,
  mime_type: String(metadata["file_type"] ?? ""),
  size: Number(metadata["file_size"]) || 0,
});
