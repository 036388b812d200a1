/*
 * Shows a fixed notice that the agent waits for whoever started the round or owns the task; it
 * takes no input and offers nothing to press.
 */
import { CircleQuestionMark } from "lucide-react";
import { useTranslation } from "react-i18next";
import { StatusNotice } from "#src/ui/notices.tsx";

/** Says that somebody else has to answer. */
export function AskUserReadonlyPanel() {
  const { t } = useTranslation("chat");
  return (
    <StatusNotice
      icon={<CircleQuestionMark size={16} aria-hidden />}
      title={t("askUser.sharedSessionReadonlyWaiting", "Agent 正在等待本轮发起者或任务所有者回答。")}
      description={t("askUser.teamSpaceReadonlyHint", "处理完成后 Agent 会继续执行，结果将同步到这里。")}
    />
  );
}
