/*
 * Holds what stands in for a subagent's messages while they load or when they can't be shown. An
 * error code decides between a plain notice and a failure with a retry.
 */
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Skeleton } from "#src/ui/skeleton.tsx";

/**
 * The widths serve as keys as well, so no two may be equal.
 */
export const SubagentSkeleton = () => (
  <div className="grid gap-3" aria-hidden>
    {[60, 90, 75].map((width) => (
      <Skeleton key={width} className="h-4" style={{ width: `${width}%` }} />
    ))}
  </div>
);

/** The host's word for a subagent whose messages stay with the computer that it has worked on. */
const ELSEWHERE = "file_missing";

/**
 * For `ELSEWHERE` neither the code nor the retry shows, and `onRetry` goes unused. Another code is
 * shown as it came, below the general advice.
 */
export function SubagentDetailErrorView({ code, onRetry }: { code: string; onRetry: () => void }) {
  const { t } = useTranslation("chat");
  if (code === ELSEWHERE)
    return (
      <StatusNotice
        size="sm"
        title={t("subagent.tab.crossDeviceTitle", "该子任务详情仅在派发它的设备上保留")}
        description={t(
          "subagent.tab.crossDeviceDetail",
          "本期子 Agent 的对话记录不跨设备同步。请回到当时派发此任务的设备查看完整详情。",
        )}
      />
    );
  return (
    <StatusNotice
      size="sm"
      tone="danger"
      title={t("subagent.drawer.errorTitle", "加载失败")}
      description={
        <>
          {t("subagent.drawer.errorDetail", "请稍后重试，如反复失败请重启应用。")}{" "}
          <code className="font-mono text-sm">{code}</code>
        </>
      }
      actions={
        <Button size="small" onClick={onRetry}>
          {t("subagent.drawer.retry", "重试")}
        </Button>
      }
    />
  );
}
