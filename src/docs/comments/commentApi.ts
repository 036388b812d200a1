/*
 * Gives the comments of one document their file handling: uploading a picture, finding its address
 * and opening it. An upload is checked locally, gets a presigned address, sends the file there
 * directly and is then confirmed with the token from the first answer. Only the confirmation
 * yields the attachment, so a failure at any step rejects the whole upload.
 */
import type { CommentAttachment } from "#protocol/api/comment.ts";
import { DOCUMENT_COMMENT } from "#protocol/api/document.ts";
import { downloadUrlWithToasts } from "#src/files/downloadFile.ts";
import { toLocalFileUrl } from "#src/files/localFileUrl.ts";
import { useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import { apiService } from "#src/services/api.ts";
import { uploadToPresignedUrl } from "#src/services/directUpload.ts";
import { createLogger } from "#src/services/log.ts";
import type { CommentFiles } from "#src/sharing/commentFiles.ts";
import { refusalText } from "../blocks/images/addImages.ts";
import { kivdocImageUpload, largestSize } from "../blocks/images/upload.ts";

const log = createLogger("KivDoc");

/** The pictures that go with comments on a document. */
export const commentFilesOf = (documentId: string): CommentFiles => ({
  upload: (image) => uploadCommentAttachment(documentId, image),
  // The local address goes first; preview_url serves where there is none.
  addressOf: ({ file_id, preview_url }) => toLocalFileUrl(ASSET_PREFIX + file_id) || preview_url,
  open: openCommentImageAttachments,
});

async function uploadCommentAttachment(documentId: string, file: File): Promise<CommentAttachment> {
  // A refused file ends here, before any request is made.
  const verdict = kivdocImageUpload.validate(file);
  if (!verdict.valid) throw new Error(refusalText(largestSize(verdict)));
  const startedAt = performance.now();
  log.info(`comment attachment upload start name=${file.name} size=${file.size} doc=${documentId}`);
  const target = await apiService.call(DOCUMENT_COMMENT.PRESIGN_ATTACHMENT(documentId), {
    body: { file_name: file.name || "image.png", content_type: file.type, file_size: file.size },
  });
  // The type named in the answer wins over the file's own, as a presigned address can be bound to
  // it. The lifetime comes in seconds: 900 becomes 900,000 ms.
  await uploadToPresignedUrl({
    url: target.upload_url,
    file,
    contentType: target.headers["Content-Type"] ?? file.type,
    expiresAfterMs: target.expires_in * 1_000,
  });
  // Must follow the finished upload, since it confirms the file that was sent under this token.
  const { attachment } = await apiService.call(DOCUMENT_COMMENT.CONFIRM_ATTACHMENT(documentId), {
    body: { upload_token: target.upload_token },
  });
  const took = Math.round(performance.now() - startedAt);
  log.info(`comment attachment upload done fileId=${attachment.file_id} (${took}ms)`);
  return attachment;
}

/** Pictures show as large as the window, one after the other; anything else is saved. */
function openCommentImageAttachments(pressed: CommentAttachment, all: readonly CommentAttachment[]): void {
  const { file_id: fileId, type, metadata, preview_url: url } = pressed;
  if (type !== "image") return void downloadUrlWithToasts({ url, fileId }, metadata.file_name ?? "file");
  // The start index counts pictures only: of a picture, a PDF and a second picture, pressing the
  // last opens index 1, not 2. It is found by identity, so the pressed attachment must be the very
  // object from the list.
  const images = all.filter((file) => file.type === "image");
  useResourceLightboxStore.getState().open(
    images.map((file) => ({
      id: `kivdoc-comment:${file.file_id}`,
      kind: "image",
      url: file.preview_url,
      name: file.metadata.file_name ?? "image",
      mimeType: file.metadata.mime_type,
      size: file.metadata.file_size,
      fileId: file.file_id,
    })),
    images.indexOf(pressed),
  );
}
