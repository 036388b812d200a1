import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useTimelineStore } from "#src/chat/sessions/timeline.ts";
import { Spinner } from "#src/ui/progress.tsx";

/** From when on the progress shows. Most are back sooner: then nothing flashes. */
const SHOWN_AFTER_MS = 400;
const LONG_S = 15;

/**
 * Lies over the conversation while it goes back or forward. There is nothing to cancel: it happens whole, or not at
 * all.
 */
export function RestoreProgressOverlay({ sessionId }: { sessionId: string }) {
  const isRestoring = useTimelineStore(({ restoringSessionId }) => restoringSessionId === sessionId);
  return isRestoring && <Progress />;
}

function Progress() {
  const { t } = useTranslation("chat");
  const [isShown, setShown] = useState(false);
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const showing = setTimeout(() => setShown(true), SHOWN_AFTER_MS);
    const counting = setInterval(() => setSeconds((before) => before + 1), 1_000);
    return () => {
      clearTimeout(showing);
      clearInterval(counting);
    };
  }, []);
  if (!isShown) return null;
  return (
    <div
      role="status"
      className="absolute inset-0 z-(--layer-dialog) flex animate-fade-in flex-col items-center justify-center gap-1 bg-surface/80 p-5 text-center"
    >
      <Spinner size={20} className="mb-2" />
      <p className="font-semibold">{t("checkpoint.restoring", "正在恢复...")}</p>
      <p className="text-muted">{t("checkpoint.restoringHint", "正在回退对话和文件状态")}</p>
      {seconds >= LONG_S && (
        <p className="text-warning">{t("checkpoint.restoringLongWait", "恢复时间较长，可能遇到问题")}</p>
      )}
      <p aria-hidden className="text-sm text-faint tabular-nums">
        {t("checkpoint.restoringElapsed", "已用时 {{seconds}} 秒", { seconds })}
      </p>
    </div>
  );
}
