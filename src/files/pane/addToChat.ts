import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import i18n from "#src/services/i18n.ts";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { toast } from "#src/ui/toast.tsx";
import type { FileDetail } from "./cloudFile.ts";

/** Points the agent to a file of this computer with the next message. */
export function addLocalFileToChat(tab: ContextTabItem, { spaceId, tabScopeKey }: TabContext): void {
  const attachment = contextRegistry.buildContextAttachment(tab);
  if (!attachment) return;
  const { refType, ...reference } = attachment;
  const id = `${refType}:${reference.resourceId}`;
  addContextRef(tabScopeKey, {
    id,
    type: refType,
    tabType: tab.type,
    ...(spaceId && { spaceId }),
    ...reference,
  });
  tellAdded(reference.label);
}

/** An uploaded file goes along with the next message. */
export async function addCloudFileToChat(
  { fileId, fileName, mimeType, fileSize }: FileDetail,
  { tabScopeKey }: TabContext,
): Promise<void> {
  await addStoredFile(tabScopeKey, { name: fileName, file_id: fileId, mime_type: mimeType, size: fileSize });
  tellAdded(fileName);
}

const tellAdded = (description: string) =>
  toast.success(i18n.t("context:tab.menu.addToChatSuccess", "已加入对话"), { description });
