/*
 * Takes the chat for a tab first, then adds the uploaded file to it by its stored id, without
 * fetching its content.
 */
import { addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import { tellAdded } from "#src/opening/injectContext.ts";
import { takeToChat } from "#src/opening/takeToChat.ts";
import type { ContextTabItem, TabContext } from "#src/shell/contextRegistry.ts";
import type { OssFileDetail } from "./cloudFile.ts";

/** An uploaded file goes along with the next message. */
export async function addCloudFileToChat(
  tab: ContextTabItem,
  { fileId, fileName, mimeType, fileSize }: OssFileDetail,
  { tabScopeKey }: TabContext,
): Promise<void> {
  const scopeKey = takeToChat(tab, tabScopeKey);
  if (!scopeKey) return;
  const file = { name: fileName, file_id: fileId, mime_type: mimeType, size: fileSize };
  // Success is told only once the file was really added; without a scope nothing gets this far.
  if (await addStoredFile(scopeKey, file)) tellAdded(fileName, { tabScopeKey, scopeKey });
}
