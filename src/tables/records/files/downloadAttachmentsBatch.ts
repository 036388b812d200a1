import type { AttachmentReference } from "#protocol/tables/model.ts";
import { fetchAttachmentBuffer } from "#src/files/attachmentBuffer.ts";
import { downloadUrlWithToasts } from "#src/files/downloadFile.ts";
import { downloadBlobWithToasts } from "#src/opening/storedFiles.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("AttachmentDownload");

/** Downloads one file as it is, several in one archive: so the person says only once where they go. */
export async function downloadAttachmentsBatch(
  files: readonly AttachmentReference[],
  archiveName = "files.zip",
): Promise<void> {
  const [first] = files;
  if (!first) return;
  if (files.length === 1) {
    await downloadUrlWithToasts({ url: first.url ?? "", fileId: first.file_id }, first.name);
    return;
  }
  const contents: Record<string, Uint8Array> = {};
  let failed = 0;
  for (const { url = "", file_id, name } of files)
    try {
      contents[freeName(name, contents)] = await fetchAttachmentBuffer({ url, fileId: file_id });
    } catch (error) {
      log.warn("batch item failed", { name, error });
      failed++;
    }
  if (failed > 0)
    toast.error(i18n.t("chat:preview.downloadBatchFailed", "{{count}} 个文件下载失败", { count: failed }));
  if (failed === files.length) return;
  const { zipSync } = await import("fflate");
  // what people attach is mostly packed already
  const archive = new Uint8Array(zipSync(contents, { level: 0 }));
  await downloadBlobWithToasts(new Blob([archive], { type: "application/zip" }), archiveName);
}

/** A name that no other file of the cell has: two may come with the same one. */
function freeName(name: string, taken: object): string {
  const safe = name.replaceAll(/[/\\]/g, "_") || "file";
  const [, stem = safe, ending = ""] = /^(.+?)(\.[^.]*)?$/.exec(safe) ?? [];
  let free = safe;
  for (let number = 2; Object.hasOwn(taken, free); number++) free = `${stem} (${number})${ending}`;
  return free;
}
