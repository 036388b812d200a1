import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { tellLists } from "./serverChanges.ts";

interface EmptyTrashButtonProps {
  organizationId: string;
  disabled: boolean;
}

/** Deletes for good what the person has in the trash, wherever in the organisation that was. */
export function EmptyTrashButton({ organizationId, disabled }: EmptyTrashButtonProps) {
  const { t } = useTranslation("space");
  const [isAsking, setIsAsking] = useState(false);
  const removeAll = async () => {
    try {
      const { deleted } = await apiService.call(ORGANIZATION.TRASH_EMPTY(organizationId), { method: "POST" });
      toast.success(t("trash.emptyTrashSuccess", { count: deleted }));
    } catch (reason) {
      toast.error(failureText(reason, t("trash.emptyTrashFailed")));
      throw reason;
    } finally {
      tellLists();
    }
  };
  return (
    <>
      <Button variant="danger" disabled={disabled} onClick={() => setIsAsking(true)}>
        {t("trash.emptyTrash")}
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        variant="destructive"
        title={t("trash.emptyTrash")}
        description={t("trash.emptyTrashConfirm")}
        confirmText={t("trash.permanentDelete")}
        onConfirm={removeAll}
      />
    </>
  );
}
