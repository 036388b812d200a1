import { Tags } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { MENTION_LABEL } from "../model/conversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { LabelManager } from "./labelManager.tsx";

/** The labels above the list: a press leaves only the conversations with that one. */
export function IMLabelFilterBar({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("kivchat");
  useEffect(() => void useIMStore.getState().loadLabels(organizationId), [organizationId]);
  const labels = useIMStore((state) => state.labels);
  const chosen = useIMStore((state) => state.activeLabelFilters);
  const toggle = (id: string) =>
    useIMStore
      .getState()
      .setLabelFilters(chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id]);
  const [isManaging, setManaging] = useState(false);
  return (
    <div className="flex shrink-0 items-center">
      <div
        role="group"
        aria-label={t("labels", "标签")}
        className="flex min-w-0 flex-1 gap-0.5 overflow-x-auto [scrollbar-width:none]"
      >
        {labels.map(({ id, name, color }) => (
          <button
            key={id}
            type="button"
            aria-pressed={chosen.includes(id)}
            title={t("labelFilterHint", "点击按此标签筛选")}
            onClick={() => toggle(id)}
            className={cx(
              "flex h-6 shrink-0 items-center gap-1.5 rounded-control px-1.5 text-sm -outline-offset-2",
              chosen.includes(id) ? "bg-selected" : "text-muted hover:bg-hover",
            )}
          >
            <span
              aria-hidden
              className="size-1.5 rounded-full bg-muted"
              style={id === MENTION_LABEL.id ? undefined : { backgroundColor: color }}
            />
            <span className="max-w-28 truncate">
              {id === MENTION_LABEL.id ? t("mentionMe", "提到我的") : name}
            </span>
          </button>
        ))}
      </div>
      <IconButton size="small" label={t("labelManage", "管理标签")} onClick={() => setManaging(true)}>
        <Tags size={14} />
      </IconButton>
      {isManaging && <LabelManager organizationId={organizationId} onClose={() => setManaging(false)} />}
    </div>
  );
}
