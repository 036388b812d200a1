import { AppWindow, Columns2, type LucideIcon, MessageSquare } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TaskViewMode } from "#src/shell/useSpaceViewPrefsStore.ts";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { chooseViewMode, useRoomStore, viewModesOf } from "./viewMode.ts";

/** The conversation, what is open beside it, or both. */
export function ViewModeSwitch({ scopeKey, mode }: { scopeKey: string; mode: TaskViewMode }) {
  const { t } = useTranslation("sidebar");
  const isNarrow = useRoomStore((state) => state.isNarrow);
  const looks: Record<TaskViewMode, [name: string, icon: LucideIcon]> = {
    "chat-focus": [t("viewMode.chat", "只看对话"), MessageSquare],
    split: [t("viewMode.both", "对话和文件"), Columns2],
    "app-focus": [t("viewMode.files", "只看文件"), AppWindow],
  };
  return (
    <SegmentedControl
      aria-label={t("viewMode.label", "显示内容")}
      value={mode}
      onValueChange={(next) => chooseViewMode(scopeKey, next)}
      options={viewModesOf(scopeKey, isNarrow).map((value) => {
        const [name, Icon] = looks[value];
        return {
          value,
          label: (
            <span title={name}>
              <Icon size={14} aria-hidden />
              <span className="sr-only">{name}</span>
            </span>
          ),
        };
      })}
    />
  );
}
