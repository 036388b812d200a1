import { newId } from "#protocol/ids.ts";
import { COLLECTION, CONTEXT_ITEM } from "#protocol/api/resource.ts";
import { messageOf } from "#src/bridge/values.ts";
import { editableEndings, type EditorCopy, editorFor, type FileEditor } from "#src/opening/editorCopies.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { openTab } from "#src/shell/openTab.ts";
import { toast } from "#src/ui/toast.tsx";
import { uploadFiles } from "../library/uploads.ts";
import type { FolderTarget } from "../place.ts";
import { tellLists } from "../serverChanges.ts";
import { partitionFolderFiles } from "./folderFiles.ts";

const log = createLogger("AssetImport");
const MEGABYTE = 1024 * 1024;
/** The server reads them one after the other, too. */
const inTurn = keyedQueue();

/** Makes a document, table or presentation of each file, which opens here once it is there. */
export function importFiles(files: readonly File[], target: FolderTarget, tabScopeKey: string): void {
  for (const file of files) {
    const editor = editorFor(file.name);
    const problem = problemWith(file, editor);
    if (problem) toast.error(problem.text, { title: problem.title });
    else void inTurn("import", () => importFile(file, editor!, target, tabScopeKey));
  }
}

function problemWith(
  file: File,
  editor: FileEditor | undefined,
): { title: string; text: string } | undefined {
  const { t } = i18n;
  if (!editor) {
    const formats = editableEndings().map((ending) => ending.toUpperCase());
    return {
      title: t("context:home.assetBrowser.importInvalidType", "不支持的文件类型"),
      text: t("context:home.assetBrowser.importInvalidTypeDesc", "支持的格式：{{formats}}", {
        formats: new Intl.ListFormat(i18n.language, { type: "unit" }).format(formats),
      }),
    };
  }
  if (file.size === 0)
    return {
      title: t("context:home.assetBrowser.importEmptyFile", "文件为空"),
      text: t("context:home.assetBrowser.importEmptyFileDesc", "无法导入空文件"),
    };
  if (file.size <= editor.maxBytes) return undefined;
  return {
    title: t("context:home.assetBrowser.importFileTooLarge", "文件过大"),
    text: t("context:home.assetBrowser.importFileTooLargeDesc", "导入文件不能超过 {{maxSizeMb}} MB", {
      maxSizeMb: Math.round(editor.maxBytes / MEGABYTE),
    }),
  };
}

async function importFile(file: File, editor: FileEditor, target: FolderTarget, tabScopeKey: string) {
  const isSameAccount = watchAccount();
  const { organizationId, spaceId, collectionId } = target;
  const id = newId();
  const queue = useUploadQueueStore.getState();
  queue.addTask({ id, fileName: file.name, fileSize: file.size });
  queue.updateTask(id, { status: "uploading" });
  try {
    // each import makes something new, also of a file that was imported before
    const copy: EditorCopy = await editor.importFile(file, { organizationId, spaceId, sourceKey: id });
    if (!isSameAccount()) return;
    if (collectionId) {
      const body = { collection_id: collectionId };
      await apiService.call(CONTEXT_ITEM.DETAIL(copy.id), { method: "PATCH", body });
    }
    queue.updateTask(id, { status: "completed", progress: 1 });
    tellLists();
    openTab(tabScopeKey, {
      type: editor.type,
      id: copy.id,
      title: copy.title,
      meta: { organizationId, spaceId },
    });
    toast.success(i18n.t("context:home.assetBrowser.importSuccess", "导入成功"));
  } catch (error) {
    log.warn("a file was not imported:", error);
    if (!isSameAccount()) return;
    queue.removeTask(id);
    toast.error(messageOf(error), { title: i18n.t("context:home.assetBrowser.importFailed", "导入失败") });
  }
}

/** Makes a folder of the files that lie directly in a chosen one. An empty one doesn't stay. */
export async function importFolder(files: readonly File[], target: FolderTarget): Promise<void> {
  const isSameAccount = watchAccount();
  const { t } = i18n;
  const { folderName, accepted, skipped } = partitionFolderFiles(files);
  const whatFailed = t("context:home.assetBrowser.importFolderFailed", "文件夹上传失败");
  if (accepted.length === 0) {
    const text = t("context:library.importFolderSkipped", {
      count: skipped.length,
      defaultValue:
        "已跳过 {{count}} 个（子文件夹中的文件、空文件或隐藏文件）。拖入文件夹可连同子文件夹一起上传。",
    });
    toast.warning(text, { title: t("context:home.assetBrowser.importFolderEmpty", "没有可上传的文件") });
    return;
  }
  const { organizationId, spaceId, collectionId } = target;
  const place = spaceId ? { space_id: spaceId } : { organization_id: organizationId };
  try {
    const body = { ...place, name: folderName, icon: "📁", parent_id: collectionId };
    const folder = await apiService.call(COLLECTION.CREATE, { body });
    tellLists();
    const ends = await uploadFiles(
      accepted.map(({ file }) => file),
      { ...target, collectionId: folder.id },
    );
    if (!isSameAccount()) return;
    const success = ends.filter(({ isDone }) => isDone).length;
    const counts = { folderName, success, failed: ends.length - success, skipped: skipped.length };
    log.info("a folder was uploaded", counts);
    if (success === 0) {
      // nobody can try again what has no folder any more
      for (const { id } of ends) useUploadQueueStore.getState().removeTask(id);
      await apiService.call(COLLECTION.DELETE(folder.id), { method: "DELETE" });
      tellLists();
      const key = "context:home.assetBrowser.importFolderFailedDesc";
      toast.error(t(key, "{{failed}} 个文件上传失败，已跳过 {{skipped}} 个", counts), { title: whatFailed });
      return;
    }
    const isWhole = success === files.length;
    const summary = t(
      "context:home.assetBrowser.importFolderSummaryDesc",
      "「{{folderName}}」：成功 {{success}}，失败 {{failed}}，跳过 {{skipped}}",
      counts,
    );
    if (isWhole)
      toast.success(summary, { title: t("context:home.assetBrowser.importFolderSuccess", "文件夹上传成功") });
    else
      toast.warning(summary, {
        title: t("context:home.assetBrowser.importFolderPartialSuccess", "文件夹已部分上传"),
      });
  } catch (error) {
    log.warn("a folder was not uploaded:", error);
    if (isSameAccount()) toast.error(failureText(error, whatFailed));
  }
}
