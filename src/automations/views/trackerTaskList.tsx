/*
 * Shows the automations that pass three filters held in local state: search text, status and
 * trigger type. The list is filtered afresh on each render from the trackers passed in, so a
 * changed record appears or drops out without further work. The count beside the controls is that
 * of the matches, not of all automations, and an empty result shows a placeholder instead of the
 * card.
 */
import { Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TrackerRecord, TrackerStatus } from "#protocol/api/tracker.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { Card } from "#src/ui/page.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { Select } from "#src/ui/select.tsx";
import { TrackerRow } from "./trackerRow.tsx";

/**
 * The satisfies clause rejects a value that is not a TrackerStatus, but does not notice a status
 * missing from the list: a new one has to be added here by hand to become a filter option.
 */
const STATUSES = ["draft", "active", "paused", "disabled"] as const satisfies TrackerStatus[];
const TRIGGERS = ["manual", "cron", "interval", "at"] as const;
/**
 * Stands for "no filter" in both controls, so it must stay different from every status and trigger
 * value.
 */
const ALL = "all";

/** All automations, to be found by name, state and way to begin. */
export function TrackerTaskList({ trackers }: { trackers: readonly TrackerRecord[] }) {
  const { t } = useTranslation("kivtracker");
  const [search, setSearch] = useState("");
  const [status, setStatus] = useState<TrackerStatus | typeof ALL>(ALL);
  const [trigger, setTrigger] = useState<string>(ALL);
  // Trimmed and lowercased once, as the texts are below: " Daily " becomes "daily" and finds
  // "Daily report". An empty search gives "", which every string includes, so nothing is filtered
  // out by it.
  const words = search.trim().toLocaleLowerCase();
  // All three conditions must hold, while the text needs to occur in only one of name, description
  // and instructions. It is matched as one phrase: "daily report" does not find "report daily".
  const found = trackers.filter(
    (one) =>
      (status === ALL || one.status === status) &&
      (trigger === ALL || one.trigger_type === trigger) &&
      [one.name, one.description, one.instructions].some((text) => text.toLocaleLowerCase().includes(words)),
  );
  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <Input
          type="search"
          aria-label={t("panel.search", "搜索自动化任务")}
          placeholder={t("panel.search", "搜索自动化任务")}
          icon={<Search aria-hidden />}
          boxClassName="w-64"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <SegmentedControl
          look="flat"
          aria-label={t("panel.filterStatus", "状态")}
          value={status}
          onValueChange={setStatus}
          options={[
            { value: ALL, label: t("panel.filterAllStatus", "全部状态") },
            ...STATUSES.map((value) => ({ value, label: t(`status.${value}`) })),
          ]}
        />
        <Select
          aria-label={t("panel.filterType", "触发方式")}
          value={trigger}
          onValueChange={setTrigger}
          options={[
            { value: ALL, label: t("panel.filterAllTriggers", "全部触发方式") },
            ...TRIGGERS.map((value) => ({ value, label: t(`trigger.${value}`) })),
          ]}
        />
        <span className="ml-auto text-sm text-muted">
          {t("panel.totalCount", "共 {{count}} 个任务", { count: found.length })}
        </span>
      </div>
      {found.length > 0 ? (
        <Card className="overflow-clip">
          <ul className="divide-y divide-line">
            {found.map((tracker) => (
              <TrackerRow key={tracker.id} tracker={tracker} showsWorkspace />
            ))}
          </ul>
        </Card>
      ) : (
        <EmptyState icon="search" title={t("panel.noResults", "没有符合条件的任务")} />
      )}
    </div>
  );
}
