/*
 * Reads a file's bytes and hands them on to be saved under the given name. An error on the way
 * ends as a log entry, a toast and the status "failed", so callers look at the result instead of
 * catching.
 */
import { downloadBlobWithToasts } from "#src/opening/storedFiles.ts";
import { createLogger } from "#src/services/log.ts";
import i18n from "#src/services/i18n.ts";
import type { SaveResult } from "#src/services/saveBlob.ts";
import { toast } from "#src/ui/toast.tsx";
import { type AttachmentToRead, fetchAttachmentBuffer } from "./attachmentBuffer.ts";

const log = createLogger("Downloads");

/** Saves a file where the person wants it, and tells how that went. */
export async function downloadUrlWithToasts(
  file: Pick<AttachmentToRead, "url" | "fileId">,
  fileName: string,
): Promise<SaveResult | { status: "failed" }> {
  try {
    // Without `maxBytes` the whole file is read into memory before saving begins.
    const content = await fetchAttachmentBuffer(file);
    return await downloadBlobWithToasts(new Blob([content]), fileName);
  } catch (error) {
    log.warn("a file was not downloaded:", error);
    toast.error(i18n.t("chat:preview.downloadFailed", "下载失败：{{name}}", { name: fileName }));
    return { status: "failed" };
  }
}
