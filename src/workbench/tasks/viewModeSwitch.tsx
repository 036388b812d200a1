import { AppWindow, Columns2, type LucideIcon, MessageSquare } from "lucide-react";
import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { TaskViewMode } from "#src/shell/useSpaceViewPrefsStore.ts";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { chooseViewMode, useRoomStore, viewModesOf } from "./viewMode.ts";

/**
 * Whether somebody has just chosen by keyboard. The switch may stand elsewhere then, and a field that comes takes the
 * focus.
 */
let wasChosenByKey = false;

/** The conversation, what is open beside it, or both. */
export function ViewModeSwitch({ scopeKey, mode }: { scopeKey: string; mode: TaskViewMode }) {
  const { t } = useTranslation("sidebar");
  const isNarrow = useRoomStore((state) => state.isNarrow);
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    if (wasChosenByKey) place.current?.querySelector<HTMLElement>("[aria-checked=true]")?.focus();
    wasChosenByKey = false;
  }, [mode]);
  const looks: Record<TaskViewMode, [name: string, icon: LucideIcon]> = {
    "chat-focus": [t("viewMode.chat", "只看对话"), MessageSquare],
    split: [t("viewMode.both", "对话和文件"), Columns2],
    "app-focus": [t("viewMode.files", "只看文件"), AppWindow],
  };
  return (
    <span ref={place} className="contents">
      <SegmentedControl
        aria-label={t("viewMode.label", "显示内容")}
        value={mode}
        onValueChange={(next) => {
          wasChosenByKey = document.activeElement?.matches(":focus-visible") === true;
          chooseViewMode(scopeKey, next);
        }}
        options={viewModesOf(isNarrow).map((value) => {
          const [label, Icon] = looks[value];
          return { value, label, icon: <Icon size={14} aria-hidden />, isIconOnly: true };
        })}
      />
    </span>
  );
}
