import { ChevronLeft, ChevronRight } from "lucide-react";
import { type ReactElement, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";

/** From how many notices on they are stacked: they would take the conversation's room. */
const STACKED_FROM = 3;

/** A few notices stand below each other; of more, one shows, and the newest first. Each has a key of its own. */
export function ChatNoticeStack({ notices }: { notices: readonly ReactElement[] }) {
  const { t } = useTranslation("chat");
  const count = notices.length;
  const [place, setPlace] = useState({ count, current: count });
  if (place.count !== count) {
    const current = count > place.count ? count : Math.min(place.current, count);
    setPlace({ count, current });
  }
  if (count < STACKED_FROM) return notices;
  const current = Math.min(place.current, count);
  const go = (step: number) => setPlace({ count, current: current + step });
  return (
    <div className="flex flex-col">
      {notices[current - 1]}
      <div className="flex items-center justify-end gap-1 text-sm text-muted">
        <IconButton
          size="small"
          label={t("noticeStack.prev", "上一条通知")}
          disabled={current === 1}
          onClick={() => go(-1)}
        >
          <ChevronLeft size={14} />
        </IconButton>
        <span aria-live="polite" className="tabular-nums">
          {t("noticeStack.page", { current, total: count, defaultValue: "{{current}}/{{total}}" })}
        </span>
        <IconButton
          size="small"
          label={t("noticeStack.next", "下一条通知")}
          disabled={current === count}
          onClick={() => go(1)}
        >
          <ChevronRight size={14} />
        </IconButton>
      </div>
    </div>
  );
}
