/*
 * Turns chosen files into editable resources through the editor that fits each name. Files that
 * can't be taken are refused with a toast at once, and the others get an entry in the upload queue
 * and wait for their turn. When its turn comes, a file is handed to the editor, put into its
 * folder and opened in a tab. Account, place and cancellation are watched from the moment of
 * choosing and asked again after the waits, as all three may have changed by then.
 */
import { newId } from "#protocol/ids.ts";
import { CONTEXT_ITEM } from "#protocol/api/resource.ts";
import { messageOf } from "#src/bridge/values.ts";
import { editableEndings, type EditorCopy, editorFor, type FileEditor } from "#src/opening/editorCopies.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { openTab, watchPlace } from "#src/shell/openTab.ts";
import { toast } from "#src/ui/toast.tsx";
import { putMade } from "../library/entryActions.ts";
import type { FolderTarget } from "../place.ts";
import { tellLists } from "../serverChanges.ts";

const log = createLogger("AssetImport");
const MEGABYTE = 1024 * 1024;
/** Has files imported one after the other, as the server reads them so, too. */
const inTurn = keyedQueue();

/** Makes a document, table or presentation of each file, which opens once it is there if the person still is here. */
export function importFiles(files: readonly File[], target: FolderTarget, tabScopeKey: string): void {
  for (const file of files) {
    const editor = editorFor(file.name);
    const problem = problemWith(file, editor);
    // A refused file doesn't hold up the ones after it. Without an editor there is always a
    // problem, which is why the other branch can rely on one.
    if (problem) toast.error(problem.text, { title: `${problem.title} · ${file.name}` });
    else importInTurn(file, editor!, target, tabScopeKey);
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
        formats: new Intl.ListFormat(i18n.language, { style: "narrow" }).format(formats),
      }),
    };
  }
  if (file.size === 0)
    return {
      title: t("context:home.assetBrowser.importEmptyFile", "文件为空"),
      text: t("context:home.assetBrowser.importEmptyFileDesc", "无法导入空文件"),
    };
  // The limit itself still passes: with maxBytes at 20971520, a file of just that size is taken
  // and one byte more is refused with "20 MB" in the text.
  if (file.size <= editor.maxBytes) return undefined;
  return {
    title: t("context:home.assetBrowser.importFileTooLarge", "文件过大"),
    text: t("context:home.assetBrowser.importFileTooLargeDesc", "导入文件不能超过 {{maxSizeMb}} MB", {
      maxSizeMb: Math.round(editor.maxBytes / MEGABYTE),
    }),
  };
}

/**
 * The watchers are made here and not inside the queued function, as a turn may come much later and
 * would then take the wrong account or place for the starting point.
 */
function importInTurn(file: File, editor: FileEditor, target: FolderTarget, tabScopeKey: string): void {
  const id = newId();
  const cancelling = new AbortController();
  const isSameAccount = watchAccount();
  const isStillHere = watchPlace(tabScopeKey);
  const isWanted = () => isSameAccount() && !cancelling.signal.aborted;
  const queue = useUploadQueueStore.getState();
  queue.addTask({ id, fileName: file.name, fileSize: file.size });
  // Cancelling only sets the signal, which the editor isn't given; the checks of isWanted before
  // and after the import act on it.
  queue.registerCancelCallback(id, () => cancelling.abort());

  void inTurn("import", async () => {
    if (!isWanted()) return;
    queue.updateTask(id, { status: "uploading" });
    try {
      const copy = await importFile(file, editor, target, id);
      // This comes before the check for cancellation: once the account has changed, the new one
      // must not be used to trash the copy or to update lists.
      if (!isSameAccount()) return;
      if (!isWanted()) {
        // nobody can stop an editor half way
        await apiService.call(CONTEXT_ITEM.TRASH, { body: { item_ids: [copy.id] } });
        return;
      }
      queue.updateTask(id, { status: "completed", progress: 1 });
      tellLists();
      const tab = {
        type: editor.type,
        id: copy.id,
        title: copy.title,
        meta: { organizationId: target.organizationId, spaceId: target.spaceId },
      };
      // Asked after the import, so it tells where the person is now. If they have moved on, the
      // tab opens silently and the toast offers a button that opens it in front.
      const silent = !isStillHere();
      openTab(tabScopeKey, { ...tab, silent });
      toast.success(i18n.t("context:home.assetBrowser.importSuccess", "导入成功"), {
        ...(silent && {
          description: copy.title,
          action: { label: i18n.t("context:library.open"), onClick: () => openTab(tabScopeKey, tab) },
        }),
      });
    } catch (error) {
      log.warn("a file was not imported:", error);
      // Whoever cancelled or changed accounts isn't told of a failure, also when it was the
      // trashing above that failed.
      if (!isWanted()) return;
      queue.removeTask(id);
      if (showBillingErrorToast(error)) return;
      const title = i18n.t("context:home.assetBrowser.importFailed", "导入失败");
      toast.error(failureText(error, messageOf(error)), { title: `${title} · ${file.name}` });
    }
  });
}

/**
 * Makes the copy first and then puts it into the folder, as the move needs the new id. The upload
 * entry's id serves as the source key, and it is new for each file.
 */
async function importFile(
  file: File,
  editor: FileEditor,
  { organizationId, spaceId, collectionId }: FolderTarget,
  sourceKey: string,
): Promise<EditorCopy> {
  // each import makes something new, also of a file that was imported before
  const copy = await editor.importFile(file, { organizationId, spaceId, sourceKey });
  await putMade(copy.id, { collection_id: collectionId });
  return copy;
}
