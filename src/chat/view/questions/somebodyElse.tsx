import { CircleQuestionMark } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TeamSpaceExecution } from "#src/chat/runtime/types.ts";
import { StatusNotice } from "#src/ui/notices.tsx";

/** Somebody else has to answer. */
export function SomebodyElseDecides({ execution }: { execution: TeamSpaceExecution | undefined }) {
  const { t } = useTranslation("chat");
  const owner =
    execution?.executionOwnerDisplayName?.trim() || t("approval.executionOwnerFallback", "所有者");
  return (
    <StatusNotice
      icon={<CircleQuestionMark size={16} aria-hidden />}
      title={
        execution
          ? t("askUser.teamSpaceReadonlyWaiting", "Agent 发起了需要处理的请求，正在等待 {{owner}} 处理。", {
              owner,
            })
          : t("askUser.sharedSessionReadonlyWaiting", "Agent 正在等待本轮发起者或任务所有者回答。")
      }
      description={t("askUser.teamSpaceReadonlyHint", "处理完成后 Agent 会继续执行，结果将同步到这里。")}
    />
  );
}
