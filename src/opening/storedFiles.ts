import { STORAGE } from "#protocol/api/storage.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { bridgedFetch } from "#src/services/bridgedFetch.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { saveBlobWithDialog, type SaveResult } from "#src/services/saveBlob.ts";
import { toast } from "#src/ui/toast.tsx";
import { openOutside } from "./openOutside.ts";
import { serializeSelfFormat } from "./resourcePointer.ts";
import { openResourceUrlInSpace } from "./resourceRouter.ts";

/** A file that somebody has uploaded, such as one of a message. */
export interface StoredFile {
  fileId: string;
  name: string;
}

const log = createLogger("StoredFiles");
/** How long a notice stays that also leads somewhere. */
const LONG_ENOUGH_MS = 8_000;

/** Opens a stored file as a tab; a silent one waits in its strip. */
export function openStoredFile(
  { fileId, name }: StoredFile,
  tabScopeKey: string | null,
  { silent = false } = {},
): void {
  const link = serializeSelfFormat({ type: "file", id: fileId, meta: { title: name } });
  void openResourceUrlInSpace(link, tabScopeKey, { silent });
}

/** Saves a stored file where the person wants it. */
export const saveStoredFile = (file: StoredFile): Promise<void> =>
  withContent(file, async (content) => void (await downloadBlobWithToasts(content, file.name)));

/** Asks where to save a file, and says where it lies now. */
export async function downloadBlobWithToasts(content: Blob, name: string): Promise<SaveResult> {
  const result = await saveBlobWithDialog(content, name);
  if (result.status === "saved") {
    const { path } = result;
    toast.success(i18n.t("context:file.saved", "已保存到 {{path}}", { path }), {
      duration: LONG_ENOUGH_MS,
      action: {
        label: i18n.t("chat:preview.showInFolder", "打开文件位置"),
        onClick: () => void openOutside("showItemInFolder", path),
      },
    });
  }
  // the place that the person has chosen could not be written to
  if (result.status === "fallback")
    toast.success(
      i18n.t("chat:preview.downloadTriggered", "已开始下载 {{name}}（请到浏览器/系统下载目录查看）", {
        name,
      }),
    );
  return result;
}

/** A copy of it, in the program that the person has for such files. */
export const openStoredFileOutside = (file: StoredFile): Promise<void> =>
  withContent(file, async (content) => {
    const opened = await norvane()?.openCopy?.(file.name, new Uint8Array(await content.arrayBuffer()));
    if (!opened?.success) toast.warning(i18n.t("context:openFile.noProgram", "没有可以打开它的程序"));
  });

async function withContent({ fileId }: StoredFile, take: (content: Blob) => Promise<void>): Promise<void> {
  try {
    await take(await readStoredFile(fileId));
  } catch (error) {
    log.error("a stored file can't be had:", error);
    toast.error(failureText(error, i18n.t("context:file.closed", "无法读取此文件")));
  }
}

/** Reads a stored file. Throws where it can't be had. */
export async function readStoredFile(fileId: string): Promise<Blob> {
  const { access_url: address } = await apiService.call(STORAGE.FILE(fileId));
  const answer = await bridgedFetch(address);
  if (!answer.ok) throw new Error(`The storage answers ${answer.status}.`);
  return answer.blob();
}
