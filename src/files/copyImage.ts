import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { messageOf } from "#src/bridge/values.ts";
import { toast } from "#src/ui/toast.tsx";
import { fetchAttachmentBuffer } from "./attachmentBuffer.ts";
import { drawAsPng } from "./drawAsPng.ts";

export interface ImageToCopy {
  /** The address from which the picture is drawn. */
  displayUrl: string;
  mimeType?: string | undefined;
  /** Where pages may not read that address. */
  loadBytes?: () => Promise<Uint8Array<ArrayBuffer>>;
}

const log = createLogger("CopyImage");

/** Copies a picture, and tells how it went. */
export async function copyImageWithToasts(image: ImageToCopy): Promise<void> {
  try {
    await copyImageViaPageClipboard(image);
    toast.success(i18n.t("common:imagePreview.copySuccess", "已复制图片"));
  } catch (error) {
    const protocol = /^[\w-]+(?=:)/.exec(image.displayUrl)?.[0] ?? "unknown";
    log.warn("image copy failed", { protocol, reason: messageOf(error) });
    toast.error(i18n.t("common:imagePreview.copyFailed", "复制图片失败"));
  }
}

/** Copies a picture that somebody has uploaded. */
export function copyStoredImage(fileId: string, mimeType?: string): Promise<void> {
  const displayUrl = `norvane-file://asset/${fileId}`;
  const loadBytes = () => fetchAttachmentBuffer({ url: displayUrl, fileId });
  return copyImageWithToasts({ displayUrl, mimeType, loadBytes });
}

/** Copies a picture as PNG, which every program takes. */
async function copyImageViaPageClipboard(image: ImageToCopy): Promise<void> {
  if (!image.displayUrl) throw new Error("Missing image display URL");
  if (!navigator.clipboard?.write) throw new Error("Clipboard image write unsupported");
  // the clipboard opens only right after the press: the picture may come later
  await navigator.clipboard.write([new ClipboardItem({ "image/png": readAsPng(image) })]);
}

async function readAsPng({ displayUrl, mimeType, loadBytes }: ImageToCopy): Promise<Blob> {
  if (loadBytes) return reencodeAsPng(new Blob([await loadBytes()], mimeType ? { type: mimeType } : {}));
  const answer = await fetch(displayUrl);
  if (!answer.ok) throw new Error(`Image fetch failed: HTTP ${answer.status}`);
  return reencodeAsPng(await answer.blob());
}

async function reencodeAsPng(blob: Blob): Promise<Blob> {
  if (blob.type === "image/png") return blob;
  const address = URL.createObjectURL(blob);
  try {
    return await drawAsPng(address);
  } finally {
    URL.revokeObjectURL(address);
  }
}
