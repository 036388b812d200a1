import { directUpload, UploadCancelledError } from "#src/services/directUpload.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { isImageType, isMediaType } from "#src/services/uploadRules.ts";
import { messageOf } from "#src/bridge/values.ts";
import { admitFiles, refusalOf, tellLeftOut } from "./attachments/admitFiles.ts";
import { compressImage } from "./attachments/compressImage.ts";
import { changeAttachment, changeComposer, composerContent } from "./composerState.ts";
import type { ChatAttachment } from "./types.ts";

/** Files that go with the next message: they are uploaded as soon as they are added, whatever the screen shows. */

const log = createLogger("ChatAttachment");
const uploads = new Map<string, AbortController>();

registerResetAction("chat-attachments", "reset", () => {
  for (const id of uploads.keys()) stopUpload(id);
});

/** What can't be added is told in words. */
export function addFiles(scopeKey: string, files: readonly File[]): void {
  const admission = admitFiles(files, composerContent(scopeKey).attachments.length);
  tellLeftOut(admission);
  const added = admission.admitted.map(createChatAttachment);
  if (added.length === 0) return;
  changeComposer(scopeKey, (content) => ({ ...content, attachments: [...content.attachments, ...added] }));
  for (const attachment of added) void upload(attachment);
}

export function removeAttachment(scopeKey: string, id: string): void {
  stopUpload(id);
  changeComposer(scopeKey, (content) => ({
    ...content,
    attachments: content.attachments.filter((attachment) => attachment.id !== id),
  }));
}

export function createChatAttachment(file: File): ChatAttachment {
  return {
    id: crypto.randomUUID(),
    file,
    filename: file.name,
    mimeType: file.type || "application/octet-stream",
    size: file.size,
    type: isImageType(file.type)
      ? "image"
      : file.type.startsWith("video/") && isMediaType(file.type)
        ? "video"
        : "file",
    status: "pending",
  };
}

/** One file, for whoever keeps its record somewhere else than in a composer. */
export async function uploadChatAttachment(
  { file, filename }: Pick<ChatAttachment, "file" | "filename">,
  signal?: AbortSignal,
  onProgress?: (progress: number) => void,
): Promise<Pick<ChatAttachment, "fileId" | "filename" | "mimeType" | "size" | "remoteUrl">> {
  if (!file) throw new Error(i18n.t("chat:input.attachmentResourceMissing", "附件缺少资源引用，请重新添加"));
  const sent = await compressImage(file);
  const refusal = refusalOf(sent);
  if (refusal) throw new Error(refusal);
  const stored = await directUpload(sent, sent === file ? filename : sent.name, {
    folder: "chat/attachments",
    module: "chat",
    contextType: "message",
    isPublic: true,
    ...(signal && { signal }),
    ...(onProgress && { onProgress }),
  });
  return {
    fileId: stored.fileId,
    filename: stored.fileName || sent.name,
    mimeType: sent.type || "application/octet-stream",
    size: stored.fileSize || sent.size,
    remoteUrl: stored.cdnUrl || stored.accessUrl,
  };
}

async function upload(attachment: ChatAttachment): Promise<void> {
  const { id } = attachment;
  const controller = new AbortController();
  uploads.set(id, controller);
  changeAttachment(id, { status: "uploading", uploadProgress: 0 });
  try {
    const stored = await uploadChatAttachment(attachment, controller.signal, (uploadProgress) =>
      changeAttachment(id, { uploadProgress }),
    );
    changeAttachment(id, { ...stored, status: "ready", uploadProgress: 1 });
  } catch (error) {
    if (error instanceof UploadCancelledError) return;
    log.error("a file was not uploaded:", error);
    changeAttachment(id, {
      status: "error",
      error: messageOf(error) || i18n.t("chat:input.uploadFailed", "上传失败"),
    });
  } finally {
    uploads.delete(id);
  }
}

function stopUpload(id: string): void {
  uploads.get(id)?.abort();
}
