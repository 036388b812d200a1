/*
 * Draws a week or a month as a grid of seven columns, with the runs planned for each day. It keeps
 * no state of its own: arrows, the button for today and the count on a crowded day all call
 * onShow, and the parent passes the new span and day back. From these the shown days are worked
 * out, then the runs for each day, and both are kept until their inputs change.
 */
import { ChevronLeft, ChevronRight, Repeat } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { getDatePickerLocale } from "#src/ui/dateFormats.ts";
import { formatTime } from "#src/ui/times.ts";
import { useToday } from "#src/ui/useToday.ts";
import { dayAfter, plannedOn, type PlannedRun } from "../model/plannedRuns.ts";
import { daysBetween } from "../model/scheduledAutomation.ts";
import { describeTriggerFrequency } from "../model/triggerFrequency.ts";
import { openAutomations } from "../model/useTrackerStore.ts";

/**
 * The most entries a day shows before the rest become a count. Infinity leaves a week uncut.
 */
const MOST_SHOWN = { week: Infinity, month: 3 };
type Span = keyof typeof MOST_SHOWN;

interface TrackerCalendarProps {
  trackers: readonly TrackerRecord[];
  span: Span;
  /** The first of the week that shows, or any of the month. */
  day: Date;
  onShow: (span: Span, day: Date) => void;
}

/** Shows on which days automations will begin. What was before today stands with their runs. */
export function TrackerCalendar({ trackers, span, day, onShow }: TrackerCalendarProps) {
  const { t, i18n } = useTranslation("kivtracker");
  const { weekStartsOn } = getDatePickerLocale(i18n.language);
  const days = useMemo(() => daysOf(span, day, weekStartsOn), [span, day, weekStartsOn]);
  // Runs parallel to days: the entry at an index belongs to the day at the same index, which the
  // grid below relies on.
  const planned = useMemo(() => days.map((each) => plannedOn(each, trackers)), [days, trackers]);
  const today = new Date(useToday());
  // While today is among the shown days, the buttons for going back and for today are disabled.
  const isNow = days.some((each) => daysBetween(each, today) === 0);
  // Moves by whole weeks or months, but never to a day before today. With today on 15 May, one
  // step back from June gives 1 May, which becomes 15 May. A month past December rolls over into
  // the next year.
  const go = (steps: number) => {
    const next =
      span === "week" ? dayAfter(day, 7 * steps) : new Date(day.getFullYear(), day.getMonth() + steps);
    onShow(span, next < today ? today : next);
  };
  const title = new Intl.DateTimeFormat(i18n.language, {
    year: "numeric",
    month: "long",
    ...(span === "week" && { day: "numeric" }),
  });
  return (
    <section
      aria-label={span === "week" ? t("schedule.weekGrid", "周日历") : t("schedule.monthGrid", "月日历")}
      className="flex min-w-[640px] flex-col gap-3"
    >
      <div className="flex items-center gap-1">
        <h2 className="mr-auto font-semibold">
          {span === "week" ? title.formatRange(days[0]!, days.at(-1)!) : title.format(day)}
        </h2>
        <IconButton
          label={span === "week" ? t("schedule.prevWeek", "上一周") : t("schedule.prevMonth", "上一月")}
          disabled={isNow}
          onClick={() => go(-1)}
        >
          <ChevronLeft size={16} />
        </IconButton>
        <Button size="small" disabled={isNow} onClick={() => onShow(span, today)}>
          {t("schedule.today", "今天")}
        </Button>
        <IconButton
          label={span === "week" ? t("schedule.nextWeek", "下一周") : t("schedule.nextMonth", "下一月")}
          onClick={() => go(1)}
        >
          <ChevronRight size={16} />
        </IconButton>
      </div>
      <ol className="grid grid-cols-7 gap-px overflow-hidden rounded-sheet border border-line bg-line">
        {days.map((each, index) => {
          const runs = planned[index]!;
          // one more needs no more room than its count
          const shown = runs.length > MOST_SHOWN[span] + 1 ? MOST_SHOWN[span] : runs.length;
          // In a month, 4 runs are all shown, while 5 become 3 entries and a count of 2. So the
          // count is either 0 or at least 2.
          const count = runs.length - shown;
          return (
            <li
              key={each.getTime()}
              className={cx(
                "flex min-w-0 flex-col gap-0.5 bg-surface p-1.5",
                span === "week" ? "min-h-80" : "min-h-24",
                span === "month" && each.getMonth() !== day.getMonth() && "text-faint",
              )}
            >
              <DayName day={each} hasWeekday={index < 7} isToday={daysBetween(each, today) === 0} />
              {runs.slice(0, shown).map((run) => (
                <PlannedEntry key={run.tracker.id} run={run} />
              ))}
              {count > 0 && (
                <Button
                  size="small"
                  variant="quiet"
                  className="self-start"
                  aria-label={t("schedule.moreAriaLabel", "{{date}}，另有 {{count}} 个任务", {
                    date: each.toLocaleDateString(i18n.language, { dateStyle: "long" }),
                    count,
                  })}
                  onClick={() => onShow("week", each)}
                >
                  {t("schedule.moreCount", "+{{count}}", { count })}
                </Button>
              )}
            </li>
          );
        })}
      </ol>
      {planned.every((runs) => runs.length === 0) && (
        <p className="text-center text-muted">{t("schedule.emptyTitle", "这段时间没有预计执行")}</p>
      )}
    </section>
  );
}

/**
 * The weekday is written only in the first row of the grid, where it serves as the heading of its
 * column.
 */
function DayName({ day, hasWeekday, isToday }: { day: Date; hasWeekday: boolean; isToday: boolean }) {
  const { i18n } = useTranslation();
  return (
    <time
      aria-current={isToday ? "date" : undefined}
      className={cx("px-1 text-sm tabular-nums", isToday ? "font-semibold" : "text-muted")}
    >
      {hasWeekday && `${day.toLocaleDateString(i18n.language, { weekday: "short" })} `}
      {day.getDate()}
    </time>
  );
}

/**
 * The grid keys these entries by the automation's id, so a day may hold just one for each
 * automation; the repeat icon marks a run flagged as repeated. The time must be valid, as
 * toISOString throws on an invalid date.
 */
function PlannedEntry({ run: { tracker, at, isRepeated } }: { run: PlannedRun<TrackerRecord> }) {
  const { t, i18n } = useTranslation("kivtracker");
  const time = formatTime(new Date(at).toISOString(), i18n.language);
  const { summary } = describeTriggerFrequency(tracker.trigger_type, tracker.schedule_config, t);
  return (
    <button
      type="button"
      title={`${tracker.name}\n${summary}`}
      onClick={() => openAutomations(tracker.id)}
      className="flex min-w-0 items-center gap-1 rounded-control px-1 py-0.5 text-left text-sm hover:bg-hover"
    >
      <span className="shrink-0 text-muted tabular-nums">{time}</span>
      <span className="truncate">{tracker.name}</span>
      {isRepeated && <Repeat size={12} aria-hidden className="ml-auto shrink-0 text-muted" />}
    </button>
  );
}

/** A week begins with its day, as nothing is planned for those before today; a month shows whole weeks. */
function daysOf(span: Span, day: Date, weekStartsOn: number): Date[] {
  if (span === "week") return Array.from({ length: 7 }, (_, index) => dayAfter(day, index));
  const first = new Date(day.getFullYear(), day.getMonth(), 1);
  // Day 0 of the following month is the last day of this one.
  const last = new Date(day.getFullYear(), day.getMonth() + 1, 0);
  // Goes back to the nearest start of a week. If the first is a Wednesday (3) and weeks start on
  // Monday (1), that is (3 - 1 + 7) % 7 = 2 days. Adding 7 keeps the remainder from being
  // negative: a Sunday (0) gives 6.
  const start = dayAfter(first, -((first.getDay() - weekStartsOn + 7) % 7));
  // Counts the weeks that the month touches. With 30 days and 2 days before the first, the last
  // day lies 31 days after the start: 4 full weeks plus 1 make 5 rows, or 35 days.
  const weeks = Math.floor(daysBetween(start, last) / 7) + 1;
  return Array.from({ length: weeks * 7 }, (_, index) => dayAfter(start, index));
}
