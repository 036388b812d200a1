/*
 * Adds files to a composer and uploads them at once, each under its own attachment id. The
 * composer holds the record that the person sees; the uploads map holds the controller that can
 * stop the work, for as long as it runs. Progress, success and failure are written back by id, so
 * a message may move within its composer meanwhile. Failed uploads start again on request or when
 * the connection returns. Files that are stored already are only looked up, not uploaded.
 */
import { STORAGE } from "#protocol/api/storage.ts";
import { apiService } from "#src/services/api.ts";
import { askBeforeLoss } from "#src/services/askBeforeLoss.ts";
import { directUpload, UploadCancelledError } from "#src/services/directUpload.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { isImageType, isMediaType } from "#src/services/uploadRules.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { messageOf } from "#src/bridge/values.ts";
import { toast } from "#src/ui/toast.tsx";
import { admitFiles, refusalOf, tellLeftOut } from "./attachments/admitFiles.ts";
import { compressImageBeforeUpload } from "./attachments/compressImageBeforeUpload.ts";
import { attachmentsInWork, changeAttachment, changeComposer, composerContent } from "./composerState.ts";
import { MAX_ATTACHMENTS } from "./constants.ts";
import type { ChatAttachmentDragData } from "./dragData.ts";
import type { ChatAttachment } from "./types.ts";

/** Files that go with the next message: they are uploaded as soon as they are added, whatever the screen shows. */

const log = createLogger("ChatAttachment");
/**
 * By attachment id. An entry means that an upload is running, which keeps retryUpload from
 * starting a second one.
 */
const uploads = new Map<string, AbortController>();
/** How often the connection has come back. */
let reconnections = 0;

registerResetAction("chat-attachments", "reset", () => {
  // Only aborts; each upload takes its own entry out of the map when it ends.
  for (const id of uploads.keys()) stopUpload(id);
});
registerResetAction("chat-attachments", "reconnected", () => {
  // Uploads that have failed by now are retried here. One that is still running compares this
  // number when it fails.
  reconnections++;
  for (const { id, status } of attachmentsInWork()) if (status === "error") retryUpload(id);
});

// not all of them have arrived
askBeforeLoss(() => attachmentsInWork().some(({ file, fileId }) => file && !fileId));

/** What can't be added is told in words. */
export function addFiles(scopeKey: string, files: readonly File[]): void {
  const admission = admitFiles(files, composerContent(scopeKey).attachments.length);
  tellLeftOut(admission);
  const added = admission.admitted.map(createChatAttachment);
  if (added.length === 0) return;
  // The records have to stand in the composer before the uploads start, since those report to them
  // by id.
  changeComposer(scopeKey, (content) => ({ ...content, attachments: [...content.attachments, ...added] }));
  for (const attachment of added) void upload(attachment);
}

/**
 * A file of an earlier message goes along again. It is stored already, and nothing is uploaded. False where it doesn't,
 * which the person is told.
 */
export async function addStoredFile(scopeKey: string, dragged: ChatAttachmentDragData): Promise<boolean> {
  const { file_id: fileId, mime_type: mimeType } = dragged;
  const { attachments } = composerContent(scopeKey);
  // The same stored file isn't added twice; that it is there already counts as success.
  if (attachments.some((attachment) => attachment.fileId === fileId)) return true;
  if (attachments.length >= MAX_ATTACHMENTS) {
    // No File exists for a dragged reference, and its type is enough to choose the words about the
    // limit.
    tellLeftOut({ admitted: [], refused: [], left: [{ type: mimeType }] });
    return false;
  }
  // Without file and fileId it can't be retried or hold the window open; it just shows that the
  // storage is being asked.
  const added: ChatAttachment = { ...lookOf(dragged), status: "uploading" };
  const { id, filename: name } = added;
  changeComposer(scopeKey, (content) => ({ ...content, attachments: [...content.attachments, added] }));
  // Taken before the request: an answer that comes after a change of account must neither touch
  // the composer nor show a toast.
  const isSameAccount = watchAccount();
  try {
    // it may have been deleted since, or belong to another organisation
    const stored = await apiService.call(STORAGE.FILE(fileId));
    if (!isSameAccount()) return false;
    const remoteUrl = stored.cdn_url || stored.access_url;
    changeAttachment(id, { fileId, size: stored.file_size, remoteUrl, status: "ready" });
    return true;
  } catch (error) {
    if (!isSameAccount()) return false;
    log.warn("a stored file was not added:", error);
    removeAttachment(scopeKey, id);
    toast.warning(
      i18n.t("chat:input.fileRefDropFailed", "「{{name}}」添加到对话失败，请重试或另存后再拖入", { name }),
    );
    return false;
  }
}

export function removeAttachment(scopeKey: string, id: string): void {
  // The upload is stopped first; one that ends as cancelled leaves no error behind.
  stopUpload(id);
  changeComposer(scopeKey, (content) => ({
    ...content,
    attachments: content.attachments.filter((attachment) => attachment.id !== id),
  }));
}

/** Sends a file anew whose upload has failed. This window still has it. */
export function retryUpload(id: string): void {
  const attachment = attachmentsInWork().find((one) => one.id === id);
  // A stored file has no File to send, and a running upload must not get a rival under the same
  // id.
  if (attachment?.file && !uploads.has(id)) void upload(attachment);
}

export function createChatAttachment(file: File): ChatAttachment {
  return {
    id: crypto.randomUUID(),
    file,
    filename: file.name,
    mimeType: file.type || "application/octet-stream",
    size: file.size,
    type: attachmentType(file.type),
    status: "pending",
  };
}

/** A file that lies in the storage already. */
export const storedAttachment = (file: ChatAttachmentDragData): ChatAttachment => ({
  ...lookOf(file),
  status: "ready",
  fileId: file.file_id,
});

const lookOf = ({ name, mime_type, size }: ChatAttachmentDragData) => ({
  id: crypto.randomUUID(),
  filename: name,
  mimeType: mime_type,
  size,
  type: attachmentType(mime_type),
});

function attachmentType(mimeType: string) {
  if (isImageType(mimeType)) return "image";
  // A video of a type that the upload rules don't count as media is treated as a plain file.
  return mimeType.startsWith("video/") && isMediaType(mimeType) ? "video" : "file";
}

/** Uploads one file for whoever keeps its record somewhere else than in a composer. */
export async function uploadChatAttachment(
  { file, filename }: Pick<ChatAttachment, "file" | "filename">,
  signal?: AbortSignal,
  onProgress?: (progress: number) => void,
): Promise<Pick<ChatAttachment, "fileId" | "filename" | "mimeType" | "size" | "remoteUrl">> {
  if (!file) throw new Error(i18n.t("chat:input.attachmentResourceMissing", "附件缺少资源引用，请重新添加"));
  const sent = await compressImageBeforeUpload(file);
  // Judged again after compression, which can change both size and type: a large PNG may have
  // become WebP.
  const refusal = refusalOf(sent);
  if (refusal) throw new Error(refusal);
  // A picture that was written again has its own name to match its type, such as photo.webp for
  // photo.png. An untouched file keeps the attachment's name.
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

/**
 * Runs one upload from start to end and handles its failure itself, so callers need not wait for
 * it. Success and cancellation return early, though still through the finally block; only a
 * failure reaches the check for a reconnection at the end.
 */
async function upload(attachment: ChatAttachment): Promise<void> {
  const { id } = attachment;
  const controller = new AbortController();
  // Suppose this is 0 and the connection comes back during the upload: the failure then finds 1
  // and tries again. The new attempt notes 1, so another failure without a reconnection ends
  // there.
  const begunAt = reconnections;
  uploads.set(id, controller);
  // Also clears the error of an earlier attempt.
  changeAttachment(id, { status: "uploading", uploadProgress: 0, error: undefined });
  try {
    const stored = await uploadChatAttachment(attachment, controller.signal, (uploadProgress) =>
      changeAttachment(id, { uploadProgress }),
    );
    // Name, type and size are replaced too, as compression may have changed them.
    changeAttachment(id, { ...stored, status: "ready", uploadProgress: 1 });
    return;
  } catch (error) {
    if (error instanceof UploadCancelledError) return;
    log.error("a file was not uploaded:", error);
    changeAttachment(id, {
      status: "error",
      error: messageOf(error) || i18n.t("chat:input.uploadFailed", "上传失败"),
    });
  } finally {
    // Has to happen before the retry below, which does nothing while the id is in the map.
    uploads.delete(id);
  }
  // the connection was back before the upload had noticed that it was gone
  if (reconnections !== begunAt) retryUpload(id);
}

/**
 * Does nothing for an id without a running upload, so removing a finished or stored attachment may
 * call it as well.
 */
function stopUpload(id: string): void {
  uploads.get(id)?.abort();
}
