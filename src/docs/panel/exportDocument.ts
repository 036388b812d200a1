/*
 * Turns a document into a file in one of five formats and lets the person choose where it goes. It
 * first waits until the session has stored its changes, or asks whether to go on without them,
 * then fetches the file from the server and hands it to the save dialog. Progress, success and
 * failure are told by toasts that share one id per document.
 */
import { DOCUMENT, type FileExportFormat, type TextExportFormat } from "#protocol/api/document.ts";
import { norvane } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";
import { toast } from "#src/ui/toast.tsx";
import { exportDocumentFile } from "../session/documentApi.ts";
import type { DocumentSession } from "../session/session.ts";

export type ExportFormat = TextExportFormat | FileExportFormat;

const EXTENSIONS: Record<ExportFormat, string> = {
  markdown: ".md",
  html: ".html",
  txt: ".txt",
  docx: ".docx",
  pdf: ".pdf",
};

/**
 * How long to wait for unsaved changes before the person is asked.
 */
const SETTLE_MS = 10_000;
const PROGRESS_MS = 60_000;

export interface DocumentExport {
  /**
   * Only these three members are needed, so a caller can pass something smaller than a whole
   * session.
   */
  session: Pick<DocumentSession, "documentId" | "store" | "settled">;
  /** Whether the person wants to go on although something may be missing. */
  ask(question: string): Promise<boolean>;
}

/** Writes the document, as it is on the server, into a file where the person wants it. */
export async function exportDocument(format: ExportFormat, target: DocumentExport): Promise<void> {
  const { documentId, store } = target.session;
  const id = `kivdoc-export-${documentId}`;
  // A refusal ends the export here, before any progress is shown or anything is fetched.
  if (!(await isStoredOrAccepted(target, id))) return;
  const progress = toast({
    id,
    title: i18n.t("kivdoc:exportInProgress", "正在导出..."),
    duration: PROGRESS_MS,
    preferNative: true,
  });
  try {
    // Read after the wait, so a title changed meanwhile is the one used.
    const title = store.getState().document?.title || i18n.t("kivdoc:untitledDocument", "未命名文档");
    const { blob, name } = await fetchExport(documentId, format, title);
    const result = await saveBlobWithDialog(blob, name);
    if (result.status === "cancelled") return progress.destroy();
    // A path is known only for status "saved". Any other outcome but a cancelled one gets the text
    // about the browser's download, and no button to show the folder.
    const path = result.status === "saved" ? result.path : undefined;
    toast({
      id,
      title: i18n.t("kivdoc:exportSuccess", "导出成功"),
      description: path ?? i18n.t("kivdoc:exportSavedByBrowser", "已开始下载，保存位置由系统下载设置决定"),
      variant: "success",
      duration: 6_000,
      preferNative: true,
      ...(path && {
        action: {
          label: i18n.t("kivdoc:success.showInFolder", "打开文件位置"),
          onClick: () => void norvane()?.showItemInFolder?.(path),
        },
      }),
    });
  } catch (error) {
    const title = i18n.t("kivdoc:exportFailed", "导出失败");
    toast({
      id,
      title,
      description: failureText(error, messageOf(error)),
      variant: "destructive",
      action: {
        label: i18n.t("kivdoc:retry", "重试"),
        // Starts over from the beginning, so unsaved changes are checked again too.
        onClick: () => void exportDocument(format, target),
      },
    });
  }
}

/** The file is made of what the server has. */
async function isStoredOrAccepted({ session, ask }: DocumentExport, id: string): Promise<boolean> {
  const { saveState } = session.store.getState();
  const askAfterFailure = () =>
    ask(
      i18n.t("kivdoc:exportSaveErrorConfirm", "当前有保存失败的内容，导出可能不包含最新修改。是否继续导出？"),
    );
  // After a failed save, waiting is skipped and the person decides at once.
  if (saveState === "error") return askAfterFailure();
  if (saveState === "dirty" || saveState === "saving")
    toast({
      id,
      title: i18n.t("kivdoc:exportUnsavedWarning", "正在保存修改"),
      description: i18n.t("kivdoc:exportUnsavedDesc", "检测到未保存的内容，已自动保存后导出"),
    });
  try {
    await session.settled(SETTLE_MS);
    return true;
  } catch {
    // The state is read again, because the save may have failed during the wait. That gets the
    // question about a failure; a mere timeout gets the one about unsaved changes.
    if (session.store.getState().saveState === "error") return askAfterFailure();
    return ask(
      i18n.t("kivdoc:exportSaveTimeoutConfirm", "有未保存的更改，导出内容可能不完整。是否继续导出？"),
    );
  }
}

async function fetchExport(documentId: string, format: ExportFormat, title: string) {
  // These two formats arrive as finished files, while the text formats come as a string that is
  // wrapped in a blob below.
  if (format === "docx" || format === "pdf") {
    const { blob, filename } = await exportDocumentFile(documentId, format);
    return { blob, name: withExtension(filename, format) };
  }
  const { content, mime_type, filename } = await apiService.call(DOCUMENT.TEXT_EXPORT(documentId), {
    query: { format },
  });
  const blob = new Blob([content], { type: mime_type || "text/plain;charset=utf-8" });
  return { blob, name: withExtension(filename || title, format) };
}

/**
 * Letter case is ignored, so "Notes.MD" stays as it is for markdown, while "Letter" becomes
 * "Letter.md". A different ending is kept: "Notes.txt" becomes "Notes.txt.md".
 */
const withExtension = (name: string, format: ExportFormat) =>
  name.toLowerCase().endsWith(EXTENSIONS[format]) ? name : name + EXTENSIONS[format];
