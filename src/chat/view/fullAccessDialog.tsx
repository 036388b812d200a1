import { useTranslation } from "react-i18next";
import { ConfirmDialog, type ConfirmDialogProps } from "#src/ui/confirmDialog.tsx";

/** Whoever lets an agent do everything without asking hears first what that means. */
export function FullAccessDialog(props: Pick<ConfirmDialogProps, "open" | "onOpenChange" | "onConfirm">) {
  const { t } = useTranslation("chat");
  return (
    <ConfirmDialog
      variant="destructive"
      title={t("permissionMode.confirmTitle", "让 Agent 不再询问？")}
      description={t(
        "permissionMode.confirmDescription",
        "在此对话中，Agent 会直接修改、删除文件并运行命令，也包括工作文件夹以外的内容。只拦截灾难性命令。",
      )}
      confirmText={t("permissionMode.full_access.name")}
      restoreFocusOnClose
      {...props}
    />
  );
}
