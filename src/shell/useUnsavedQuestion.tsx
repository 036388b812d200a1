import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";

/**
 * Asks about unsaved words of a dialog in which people write: a press beside it, or Escape, must not cost what stands
 * there. `leave` closes it, or brings up the `question`, which is drawn inside of it.
 */
export function useUnsavedQuestion(isChanged: () => boolean, onClose: () => void, title?: string) {
  const { t } = useTranslation("settings");
  const [isAsking, setIsAsking] = useState(false);
  return {
    isAsking,
    leave: () => (isChanged() ? setIsAsking(true) : onClose()),
    question: (
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        variant="destructive"
        title={title ?? t("unsavedChanges.title", "有未保存的更改")}
        description={t("unsavedChanges.description", "离开后，尚未保存的更改将丢失。")}
        confirmText={t("unsavedChanges.discard", "放弃更改")}
        cancelText={t("unsavedChanges.stay", "继续编辑")}
        onConfirm={onClose}
      />
    ),
  };
}
