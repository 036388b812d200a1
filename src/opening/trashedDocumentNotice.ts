/*
 * Warns that a document is in the trash and, where the copy carries a restore function, offers to
 * bring it back and go on editing. Restoring runs from the notice's button, possibly long after it
 * was shown, so isCurrent is asked again at each step.
 */
import { messageOf } from "#src/bridge/values.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import type { EditorCopy } from "./editorCopies.ts";

const DENIED_STAYS_MS = 8_000;
/**
 * Shared by all notices, so a second click for the same document does nothing while its restore
 * runs.
 */
const restoring = new Set<string>();

/** A file is to be edited whose document lies in the trash: a new one would hide what was written there. */
export function showTrashedDocumentNotice(
  { id: documentId, trashed }: EditorCopy,
  onRestored: () => unknown,
  isCurrent: () => boolean,
): void {
  const id = `file-editor-trash:${documentId}`;
  const restore = trashed?.restore;
  if (!restore) {
    const text = i18n.t(
      "context:home.assetBrowser.editorDocumentRestoreDenied",
      "文档在回收站中，你没有恢复权限",
    );
    toast.warning(text, { id, duration: DENIED_STAYS_MS });
    return;
  }
  const action = {
    label: i18n.t("context:home.assetBrowser.restoreAndEdit", "恢复并编辑"),
    onClick: () => void bringBack(),
  };
  toast.warning(i18n.t("context:home.assetBrowser.editorDocumentTrashedDesc", "恢复后即可继续编辑"), {
    id,
    title: i18n.t("context:home.assetBrowser.editorDocumentTrashed", "文档已在回收站中"),
    duration: 0,
    action,
  });

  async function bringBack() {
    if (!isCurrent() || restoring.has(id)) return;
    restoring.add(id);
    try {
      await restore!();
      // The editor may have moved on during the restore; the document stays restored, but nothing
      // is reopened.
      if (isCurrent()) await onRestored();
    } catch (error) {
      if (isCurrent())
        toast.error(failureText(error, messageOf(error)), {
          id,
          title: i18n.t("context:home.assetBrowser.editorDocumentRestoreFailed", "文档恢复失败"),
          duration: 0,
          action,
        });
    } finally {
      // Freed after a failure too, or the button of the error notice could not try again.
      restoring.delete(id);
    }
  }
}
