/*
 * Empties a trash after a question: the button opens a ConfirmDialog, and confirming runs
 * removeAll. That calls the project's endpoint or the organisation's, tells the count or the
 * failure in a toast, and has the lists told in either case.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { inSentences } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { tellLists } from "./serverChanges.ts";

interface EmptyTrashButtonProps {
  organizationId: string;
  /** The project whose trash it is; without it that of the person. */
  projectId?: string | null;
  disabled: boolean;
}

/** Deletes for good what is the person's own, wherever in the organisation that was, or all that they manage in a project. */
export function EmptyTrashButton({ organizationId, projectId, disabled }: EmptyTrashButtonProps) {
  const { t } = useTranslation("space");
  const [isAsking, setIsAsking] = useState(false);
  const removeAll = async () => {
    try {
      // An empty projectId counts as none, here as in the dialog's description, so the question
      // and the call agree on whose trash is meant.
      const { deleted } = projectId
        ? await apiService.call(WORKSPACE.TRASH_EMPTY(projectId), { method: "POST" })
        : await apiService.call(ORGANIZATION.TRASH_EMPTY(organizationId), { method: "POST" });
      toast.success(t("trash.emptyTrashSuccess", { count: deleted }));
    } catch (reason) {
      toast.error(failureText(reason, t("trash.emptyTrashFailed")));
      // Thrown on so that whoever awaits onConfirm learns of the failure; swallowed here, it would
      // look like a success.
      throw reason;
    } finally {
      // Also after a failure, since a call that ended in an error may still have changed something
      // on the server.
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
        description={inSentences(
          t("trash.emptyTrashConfirm"),
          !projectId && t("trash.othersStay", "同事在项目中创建的内容会保留。"),
        )}
        confirmText={t("trash.permanentDelete")}
        onConfirm={removeAll}
      />
    </>
  );
}
