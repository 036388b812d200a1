/*
 * Asks before an entry is deleted, in up to two rounds. The first confirmation tries the trash; if
 * the disk has none, closing the dialog leads to a second question, and only confirming that
 * deletes for good. A failed attempt doesn't call onDeleted; the entry actions have already told
 * people why.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { DirectoryEntry } from "#protocol/host/files.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { deleteForGood, trashEntry } from "./entryActions.ts";

export interface DeleteEntryConfirmDialogProps {
  entry: DirectoryEntry;
  onClose: () => void;
  onDeleted: () => void;
}

/** Asks before something goes into the computer's trash, and once more where there is none. */
export function DeleteEntryConfirmDialog({ entry, onClose, onDeleted }: DeleteEntryConfirmDialogProps) {
  const { t } = useTranslation(["kivcode", "context"]);
  const [hasNoTrash, setHasNoTrash] = useState(false);
  // A ref, because `close` may run before another render and must see what `remove` has just found
  // out.
  const asksAgain = useRef(false);
  const { name, path, isDirectory } = entry;
  const type = isDirectory ? t("fileOps.folder", "文件夹") : t("fileOps.file", "文件");

  const remove = async () => {
    const result = hasNoTrash ? await deleteForGood(path) : await trashEntry(path);
    asksAgain.current = result === "noTrash";
    if (result !== true) return;
    onDeleted();
    // The notice speaks of the trash, so it is left out after deleting for good.
    if (!hasNoTrash)
      toast.success(
        t("context:folder.status.trashed", { name, defaultValue: "「{{name}}」已移到本机回收站" }),
      );
  };
  const close = () => {
    if (!asksAgain.current) return onClose();
    // Reset so that closing the second question really closes, whether it was confirmed or
    // cancelled.
    asksAgain.current = false;
    setHasNoTrash(true);
  };
  return (
    <ConfirmDialog
      // an Enter that was meant for the first question must not answer the second
      key={String(hasNoTrash)}
      open
      onOpenChange={(open) => open || close()}
      variant="destructive"
      title={t("fileOps.deleteTitle", { type, name, defaultValue: "删除{{type}}「{{name}}」？" })}
      description={
        hasNoTrash
          ? t("context:folder.status.noTrash", "这个磁盘没有回收站。删除后无法恢复。")
          : t("context:folder.status.toTrash", "它会移到本机回收站，可以从那里恢复。")
      }
      confirmText={t("fileOps.delete", "删除")}
      onConfirm={remove}
    />
  );
}
