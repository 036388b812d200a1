/*
 * Asks before fields are deleted and then removes them one after the other. The dialog closes when
 * the last one is gone; a failure is told in a notice and leaves it open.
 */
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { removeField } from "#src/tables/data/fields.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { OverlayProps } from "../gridOverlay.tsx";

/** One question, however many there are. */
export function DeleteFieldQuestion({
  place,
  fields,
  onClose,
}: OverlayProps & { fields: readonly TableField[] }) {
  const { t } = useTranslation("field");
  const remove = async () => {
    try {
      // Each removal waits for the one before. The first failure ends the loop: fields already
      // removed stay removed, and the rest are not tried.
      for (const { id } of fields) await removeField(place.surface.session, id);
      onClose();
    } catch (error) {
      toast.error(failureText(error, t("errors.deleteFailedTitle", "删除字段失败")));
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      variant="destructive"
      title={t("dialog.deleteTitle", "确认删除字段")}
      description={t("deleteFields.question", "字段及其所有内容都会被删除：{{names}}", {
        names: fields.map(({ name }) => name).join(", "),
      })}
      confirmText={t("common:delete", "删除")}
      onConfirm={remove}
    />
  );
}
