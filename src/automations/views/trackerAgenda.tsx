/*
 * Shows automations by their next run, either as a list grouped by nearness or on a calendar. The
 * chosen span and day live in the outer component, and the calendar reports every move back to it.
 * The list sorts first and groups afterwards, so each group keeps the order of time.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { ListCard } from "#src/ui/page.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { daysBetween, trackerNextRunAt } from "../model/scheduledAutomation.ts";
import { TrackerRow } from "./trackerRow.tsx";
import { TrackerCalendar } from "./trackerCalendar.tsx";

/**
 * Also the order of the sections on the page, and the last part of their translation keys.
 */
const GROUPS = ["today", "tomorrow", "thisWeek", "later", "noSchedule"] as const;
type AgendaGroup = (typeof GROUPS)[number];

/** What comes when: the next first, or on the days of a calendar. */
export function TrackerAgenda({ trackers }: { trackers: readonly TrackerRecord[] }) {
  const { t } = useTranslation("kivtracker");
  const [span, setSpan] = useState<"list" | "week" | "month">("list");
  const [day, setDay] = useState(() => new Date());
  return (
    <div className="flex flex-col gap-5">
      <SegmentedControl
        aria-label={t("panel.viewAgenda", "时间线")}
        className="self-start"
        value={span}
        onValueChange={setSpan}
        options={[
          { value: "list", label: t("schedule.narrowList", "按日期列表") },
          { value: "week", label: t("schedule.weekView", "周") },
          { value: "month", label: t("schedule.monthView", "月") },
        ]}
      />
      {span === "list" ? (
        <ByDate trackers={trackers} />
      ) : (
        <TrackerCalendar
          trackers={trackers}
          span={span}
          day={day}
          onShow={(next, at) => {
            // Both are set together, as the calendar can change the span too, when a crowded day
            // of the month opens as a week.
            setSpan(next);
            setDay(at);
          }}
        />
      )}
    </div>
  );
}

function ByDate({ trackers }: { trackers: readonly TrackerRecord[] }) {
  const { t } = useTranslation("kivtracker");
  // Sorts a copy, since the prop is read-only. Automations without a next run compare as empty
  // text and come first, but this doesn't show, as they all land in the last group.
  const inOrder = trackers.toSorted((one, other) =>
    (trackerNextRunAt(one) ?? "").localeCompare(trackerNextRunAt(other) ?? ""),
  );
  const groups = Map.groupBy(inOrder, (tracker) => agendaGroupOf(trackerNextRunAt(tracker), new Date()));
  return GROUPS.map((group) => {
    // Undefined for a group that nobody fell into, and then no card is drawn.
    const listed = groups.get(group);
    return (
      listed && (
        <ListCard key={group} title={t(`timeline.${group}`)}>
          {listed.map((tracker) => (
            <TrackerRow key={tracker.id} tracker={tracker} showsWorkspace />
          ))}
        </ListCard>
      )
    );
  });
}

/** The part of the agenda for a time. A week ends with its Sunday. */
function agendaGroupOf(next: string | null, now: Date): AgendaGroup {
  if (!next) return "noSchedule";
  const days = daysBetween(now, new Date(next));
  // Zero or less, so a time already past still stands under today.
  if (days <= 0) return "today";
  if (days === 1) return "tomorrow";
  // The remainder is the number of days until Sunday. On a Wednesday it is (7 - 3) % 7 = 4, so 2
  // to 4 days ahead is this week and 5 is later. On a Sunday it is 0, and all after tomorrow is
  // later.
  return days <= (7 - now.getDay()) % 7 ? "thisWeek" : "later";
}
