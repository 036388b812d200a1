import { messageOf } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { refusalText } from "../blocks/images/addImages.ts";
import { kivdocImageUpload, largestSize } from "../blocks/images/upload.ts";
import type { DocumentSession } from "../session/session.ts";
import { coverFields } from "./coverStyle.ts";

export class CoverUploadError extends Error {
  override name = "CoverUploadError";
  readonly stage: "upload" | "save";

  constructor(stage: "upload" | "save", message: string, cause?: unknown) {
    super(message, { cause });
    this.stage = stage;
  }
}

/** Stores a picture with the document and shows it above the text. */
export async function uploadDocumentCover(
  { documentId, scope, store, update }: Pick<DocumentSession, "documentId" | "scope" | "store" | "update">,
  file: File,
): Promise<void> {
  const verdict = kivdocImageUpload.validate(file);
  if (!verdict.valid) throw new CoverUploadError("upload", refusalText(largestSize(verdict)));
  const options = { folder: "kivdoc/covers", contextId: documentId };
  const { fileId } = await kivdocImageUpload.upload(file, options).catch((error: unknown) => {
    const message = messageOf(error) || i18n.t("kivdoc:imageUploadFailed", "图片上传失败");
    throw new CoverUploadError("upload", message, error);
  });
  scope.pictures.know(fileId, file);
  const { properties = {} } = store.getState().document ?? {};
  try {
    await update({
      cover_image: fileId,
      ...coverFields({ positionX: 0.5, positionY: 0.5, scale: 1 }, properties),
    });
  } catch (error) {
    const message = messageOf(error) || i18n.t("kivdoc:coverSaveFailed", "封面保存失败");
    throw new CoverUploadError("save", message, error);
  }
}
