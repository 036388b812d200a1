/*
 * Lets the person wipe what one agent has noted about them, behind a destructive confirmation. The
 * button just opens the dialog; the request runs from its confirm button, and afterwards the
 * memory queries of the whole organisation are marked stale.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AgentMemoryApi } from "./agentMemoryShared.tsx";
import { type MemoryScope, reloadMemory } from "./memoryQueries.ts";

/** Has one agent begin anew with its person. */
export function ForgetAll({ scope, agentName }: { scope: MemoryScope; agentName: string }) {
  const { t } = useTranslation("agentMemory");
  const [isOpen, setIsOpen] = useState(false);
  const forget = async () => {
    try {
      // The order matters: a reload started before the deletion is done could bring the old notes
      // back into the cache.
      await AgentMemoryApi.forgetAll(scope);
      await reloadMemory(scope.organizationId);
    } catch (error) {
      toast.error(failureText(error, t("errors.actionFailed", "操作失败")));
      // Passed on after the toast so that the dialog's onConfirm promise rejects and does not look
      // like a success.
      throw error;
    }
  };
  return (
    <>
      <Button size="small" variant="quiet" onClick={() => setIsOpen(true)}>
        {t("governance.forgetAll", "全部忘记…")}
      </Button>
      <ConfirmDialog
        open={isOpen}
        onOpenChange={setIsOpen}
        variant="destructive"
        title={t("governance.forgetAllTitle", "让「{{name}}」忘记关于你的一切？", { name: agentName })}
        description={t(
          "governance.forgetAllDesc",
          "记忆、日记和对你的综合理解都会被删除，无法恢复。对话会保留，其他 AI 分身不受影响。",
        )}
        confirmText={t("actions.forget", "忘记")}
        cancelText={t("actions.cancel", "取消")}
        onConfirm={forget}
      />
    </>
  );
}
