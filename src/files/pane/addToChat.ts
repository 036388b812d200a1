import { addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import { tellMentioned } from "#src/opening/mentionTab.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import type { FileDetail } from "./cloudFile.ts";

/** An uploaded file goes along with the next message. */
export async function addCloudFileToChat(
  { fileId, fileName, mimeType, fileSize }: FileDetail,
  { tabScopeKey }: TabContext,
): Promise<void> {
  await addStoredFile(tabScopeKey, { name: fileName, file_id: fileId, mime_type: mimeType, size: fileSize });
  tellMentioned(fileName);
}
