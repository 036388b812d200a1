import { useTranslation } from "react-i18next";
import type { ApprovalMode } from "#protocol/agent/operations.ts";
import { ConfirmDialog, type ConfirmDialogProps } from "#src/ui/confirmDialog.tsx";
import { sentenceGap } from "./rewind/sentenceGap.ts";

export interface FullAccessDialogProps extends Pick<
  ConfirmDialogProps,
  "open" | "onOpenChange" | "onConfirm"
> {
  /** The limit of the workspace, which allows as much from then on. */
  limit: ApprovalMode;
}

/** Whoever lets an agent do everything without asking hears first what that means. */
export function FullAccessDialog({ limit, ...props }: FullAccessDialogProps) {
  const { t, i18n } = useTranslation("chat");
  const what = t(
    "permissionMode.confirmDescription",
    "在此对话中，Agent 会直接修改、删除文件并运行命令，也包括工作文件夹以外的内容。只拦截灾难性命令。",
  );
  const besides = t(
    "permissionMode.limitRises",
    "此工作空间的授权上限会随之提高，其他对话不受影响；可在工作空间设置中收回。",
  );
  return (
    <ConfirmDialog
      variant="destructive"
      title={t("permissionMode.confirmTitle", "让 Agent 不再询问？")}
      description={limit === "full_access" ? what : `${what}${sentenceGap(i18n.language)}${besides}`}
      confirmText={t("permissionMode.full_access.name")}
      restoreFocusOnClose
      {...props}
    />
  );
}
