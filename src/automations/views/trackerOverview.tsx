/*
 * Sorts automations into four groups and shows each non-empty one as a titled card of rows, under
 * a line of totals. Every record lands in exactly one group: the unconfirmed check comes first,
 * then groupOf tries attention, running, scheduled and dormant in that order. The order of the
 * cards comes from the sections list, not from the order of the records.
 */
import { useTranslation } from "react-i18next";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { ListCard } from "#src/ui/page.tsx";
import { TrackerRow } from "./trackerRow.tsx";
import { isRunInProgress, needsAttention, useUnconfirmed } from "../trackers.ts";

/** What somebody has to look at first, then what works, what comes, and what rests. */
export function TrackerOverview({ trackers }: { trackers: readonly TrackerRecord[] }) {
  const { t } = useTranslation("kivtracker");
  const unconfirmed = useUnconfirmed(trackers);
  // An active record that is still unconfirmed goes to attention before groupOf is asked; a paused
  // unconfirmed one is grouped like any other.
  const groups = Map.groupBy(trackers, (tracker) =>
    tracker.status === "active" && unconfirmed.has(tracker) ? "attention" : groupOf(tracker),
  );
  const attention = groups.get("attention") ?? [];
  const active = trackers.filter(({ status }) => status === "active").length;
  const sections = [
    ["attention", t("overview.attention", "需要关注")],
    ["running", t("overview.running", "正在执行")],
    ["scheduled", t("overview.scheduled", "已排期")],
    ["dormant", t("overview.dormant", "未启用与已暂停")],
  ] as const;
  return (
    <div className="flex flex-col gap-5">
      <p className="text-muted">
        {t("overview.summary", "共 {{total}} 个 · {{attention}} 个需要关注 · {{active}} 个已启用", {
          total: trackers.length,
          attention: attention.length,
          active,
        })}
      </p>
      {sections.map(([group, title]) => {
        // Map.groupBy makes no entry for a group without members, so an empty group gives
        // undefined here and draws no card.
        const listed = groups.get(group);
        return (
          listed && (
            <ListCard key={group} title={title}>
              {listed.map((tracker) => (
                <TrackerRow key={tracker.id} tracker={tracker} showsWorkspace />
              ))}
            </ListCard>
          )
        );
      })}
    </div>
  );
}

function groupOf(tracker: TrackerRecord): "attention" | "running" | "scheduled" | "dormant" {
  if (needsAttention(tracker)) return "attention";
  // Tested before the status, so a paused automation whose last run is still going is listed as
  // running, not dormant.
  if (tracker.last_run && isRunInProgress(tracker.last_run.status)) return "running";
  return tracker.status === "active" ? "scheduled" : "dormant";
}
