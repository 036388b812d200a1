/*
 * Shows records on a month's grid, placed by a start field and, if there is one, an end field.
 * CalendarView settles on a month, derives its weeks and reports their range of days to the
 * calendar store, whose content comes back through a subscription. MonthGrid turns the records
 * into events, lays them out week by week and cuts them to the lines that fit the measured height.
 * Bars lie over the cells of their week, while other events stand inside their day. Months picked
 * by the person are kept in a map outside the components, so they outlast unmounting but not a
 * reload.
 */
import { ChevronLeft, ChevronRight, Plus } from "lucide-react";
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { dayInField } from "#protocol/tables/calendarDays.ts";
import { classOfField, isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { labelled } from "#src/services/phrases.ts";
import { choiceOf } from "#src/tables/data/cellDisplay.ts";
import { useRecords, useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { CalendarContent } from "#src/tables/data/types.ts";
import { openNewRecord, openRecord } from "#src/tables/records/openRecord.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { choiceChipStyle } from "#src/ui/colors.ts";
import { getDatePickerLocale } from "#src/ui/dateFormats.ts";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { getRecordTitle } from "../cards/cardLayout.ts";
import { type CardScene, useCardScene } from "../cards/useCardScene.ts";
import { ViewFrame } from "../cards/viewFrame.tsx";
import type { ViewBodyProps } from "../pane/viewBody.tsx";
import { CalendarDayMorePopover } from "./dayMorePopover.tsx";
import { MonthPicker } from "./monthPicker.tsx";
import {
  type CalendarEvent,
  calendarEvents,
  fitWeek,
  initialCalendarMonth,
  layWeek,
  type Month,
  monthAfter,
  monthOf,
  type ShownDay,
  type WeekBar,
  weeksOf,
} from "./month.ts";

/** The month that each calendar shows when the person comes back to it. */
const shownMonths = new Map<string, Month>();

/** Records on the days of a month. */
export function CalendarView(props: ViewBodyProps) {
  const { i18n } = useTranslation();
  const { calendar } = useTableSurface();
  const view = useShownView();
  const fields = useTable((state) => state.fields);
  const scene = useCardScene();
  const content = useSyncExternalStore(calendar.subscribe, () => calendar.content);
  // Without a start field nothing is drawn inside the frame; the end field is optional.
  const start = fields.find(({ id }) => id === view?.config.date_field);
  const end = fields.find(({ id }) => id === view?.config.end_date_field);
  const now = useNow();
  // The start field decides which day an instant falls on. Without one, the first ten characters
  // of the ISO time give the day in UTC.
  const today = start ? dayInField(start, now) : now.slice(0, 10);

  // The map is read on the first drawing only; from then on the state holds the month.
  const [chosen, setChosen] = useState(() => shownMonths.get(view?.id ?? ""));
  // The person's month comes first, then one worked out from today and the store's metadata. It
  // can be undefined, which is why the next step needs a fallback that is not stored as chosen.
  const opened = chosen ?? initialCalendarMonth(today, content?.metadata);
  // until the server has said where the records are, this month is asked for
  const { year, month } = opened ?? monthOf(today);
  const { weekStartsOn } = getDatePickerLocale(i18n.language);
  // Depends on the two numbers and not on a month object, which may be a new one on each drawing.
  // The weeks stay the same array as long as the month does.
  const weeks = useMemo(() => weeksOf({ year, month }, weekStartsOn), [year, month, weekStartsOn]);
  // Runs from the first day of the first week to the last day of the last, so it takes in the days
  // of neighbouring months that the grid shows too.
  const range = `${weeks[0]![0]},${weeks.at(-1)!.at(-1)}`;
  // The range is a string, so equal ranges compare as equal and the store is told only of real
  // changes. What see returns goes to React, which calls a returned function as cleanup.
  useEffect(() => calendar.see(range), [calendar, range]);
  // where it has opened, it stays, also when the last record goes
  if (opened && !chosen) setChosen(opened);
  // Writes the state for this drawing and the map for the next visit. Only months picked here
  // reach the map; one that merely opened is worked out anew next time.
  const show = (next: Month) => {
    setChosen(next);
    if (view) shownMonths.set(view.id, next);
  };

  return (
    <ViewFrame {...props} isRead={content !== undefined && scene !== undefined}>
      {content && scene && start && (
        <>
          <MonthHeader month={{ year, month }} today={today} content={content} onShow={show} />
          <MonthGrid {...{ weeks, month, today, content, scene, start, end }} />
        </>
      )}
    </ViewFrame>
  );
}

const MINUTE_MS = 60_000;

/** A calendar that is open over midnight has another day. */
function useNow(): string {
  // An ISO time in UTC, from which the caller derives the day.
  const [now, setNow] = useState(() => new Date().toISOString());
  useEffect(() => {
    // Each tick draws the calendar again, so a new day shows about a minute after it begins at the
    // latest while timers run on time.
    const timer = setInterval(() => setNow(new Date().toISOString()), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}

interface MonthHeaderProps {
  month: Month;
  today: string;
  content: CalendarContent;
  onShow: (month: Month) => void;
}

/**
 * The content holds the ids that were delivered and the total that exists. With 500 ids of 800,
 * the header says that only the first 500 are shown.
 */
function MonthHeader({ month, today, content: { ids, total }, onShow }: MonthHeaderProps) {
  const { t, i18n } = useTranslation("view");
  // Months count from 1 here but from 0 in Date.UTC, hence the minus 1. Formatting has to be in
  // UTC as well: west of it, midnight on the first would still belong to the month before.
  const format = (shown: Month, options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(i18n.language, { ...options, timeZone: "UTC" }).format(
      Date.UTC(shown.year, shown.month - 1),
    );
  const nameOf = (shown: Month) => format(shown, { month: "long" });
  // The neighbouring months serve twice, as targets of the arrow buttons and, by name, as their
  // labels.
  const [before, after] = [monthAfter(month, -1), monthAfter(month, 1)];
  return (
    <header className="flex h-9 shrink-0 items-center gap-1 pr-2 pb-1 pl-4">
      <h2 className="text-lg font-semibold" aria-live="polite">
        <MonthPicker month={month} name={format(month, { month: "long", year: "numeric" })} onShow={onShow} />
      </h2>
      {total > ids.length && (
        <span className="ml-2 text-muted">
          {t("calendar.tooMany", "只显示前 {{shown}} 条，共 {{total}} 条", {
            shown: ids.length.toLocaleString(i18n.language),
            total: total.toLocaleString(i18n.language),
          })}
        </span>
      )}
      <span className="flex-1" />
      <Button size="small" onClick={() => onShow(monthOf(today))}>
        {t("calendar.today", "今天")}
      </Button>
      <IconButton size="small" label={nameOf(before)} onClick={() => onShow(before)}>
        <ChevronLeft size={16} />
      </IconButton>
      <IconButton size="small" label={nameOf(after)} onClick={() => onShow(after)}>
        <ChevronRight size={16} />
      </IconButton>
    </header>
  );
}

/**
 * The part of a day above its first line: 4 of padding, 20 for the date and a gap of 2. Bars are
 * placed by this number and cells by their classes, so the two must change together.
 */
const DATE_PX = 26;
/**
 * One line of 20 and the gap of 2 below it. The height in ONE_LINE and the gap in Day have to add
 * up to this.
 */
const ROW_PX = 22;
/** The height of a week below which it scrolls: a record shows, and how many more there are. */
const WEEK_PX = DATE_PX + 2 * ROW_PX + 2;

interface MonthGridProps {
  weeks: readonly string[][];
  month: number;
  today: string;
  content: CalendarContent;
  scene: CardScene;
  start: TableField;
  end: TableField | undefined;
}

function MonthGrid({ weeks, month, today, content, scene, start, end }: MonthGridProps) {
  const { t, i18n } = useTranslation("view");
  const surface = useTableSurface();
  // A field that the table fills in can't be given a day, so no add button appears for it whatever
  // the person's rights.
  const mayAdd = useTable(({ rights }) => rights.records) && !isSystemField(start.field_type);
  const records = useRecords(content.ids);
  // Laying out starts from this list on every drawing, so it is built again only when records or
  // fields change.
  const events = useMemo(() => calendarEvents(records, start, end), [records, start, end]);
  const box = useRef<HTMLDivElement>(null);
  const { height } = useElementSize(box);
  // Lines that fit in a day below its date. A height of 600 over 5 weeks gives 120 each; less 28
  // that is 92, and 92 / 22 rounds down to 4. Before the box is measured the result would be
  // negative, so at least 1 is kept.
  const room = Math.max(1, Math.floor((height / weeks.length - DATE_PX - 2) / ROW_PX));
  // The first field of the select class among the card's facts gives events their colours; if
  // there is none, all are plain.
  const colored = scene.layout.facts.find(({ field_type }) => classOfField(field_type) === "select");
  // A bare day is parsed as midnight UTC, so it must be formatted in UTC to remain the same day
  // everywhere.
  const format = (day: string, options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(i18n.language, { ...options, timeZone: "UTC" }).format(Date.parse(day));

  // Day cells, bars and the popover behind a crowded day all get their title, colours and click
  // from here, so a record looks and acts the same in each.
  const draw = (record: TableRecord) => ({
    title: getRecordTitle(record, scene.layout.titles, scene.words) ?? t("calendar.untitledEvent", "未命名"),
    colors: colorsOf(record, colored),
    open: () => openRecord(surface, record.id),
  });
  // Only the start is filled in; an end field, where there is one, stays empty.
  const add = (day: string) => openNewRecord(surface, { fields: { [start.id]: day } });

  return (
    <div role="table" className="@container/month flex min-h-0 flex-1 flex-col overflow-y-auto">
      <div role="row" className="sticky top-0 z-2 grid grid-cols-7 bg-surface pb-1 text-xs text-faint">
        {weeks[0]!.map((day) => (
          <span key={day} role="columnheader" className="truncate pl-2">
            {format(day, { weekday: "short" })}
          </span>
        ))}
      </div>
      <div
        ref={box}
        role="rowgroup"
        className="grid flex-[1_0_auto] border-t border-line"
        style={{ gridTemplateRows: `repeat(${weeks.length}, minmax(${WEEK_PX}px, 1fr))` }}
      >
        {weeks.map((days) => {
          // layWeek places the events in these seven days, and fitWeek then limits them to the
          // room. Its days are in the order of the week, which is why a column number finds the
          // right one. Bars come after the cells and are positioned against the row, so they lie
          // on top.
          const week = fitWeek(layWeek(days, events), room);
          return (
            <div key={days[0]} role="row" className="relative grid min-h-0 grid-cols-7">
              {days.map((day, column) => (
                <Day
                  key={day}
                  day={day}
                  isToday={day === today}
                  isOutside={monthOf(day).month !== month}
                  name={format(day, { day: "numeric", month: "long" })}
                  label={
                    day.endsWith("-01")
                      ? format(day, { day: "numeric", month: "short" })
                      : String(Number(day.slice(-2)))
                  }
                  shown={week.days[column]!}
                  room={room}
                  draw={draw}
                  onAdd={mayAdd ? () => add(day) : undefined}
                />
              ))}
              {week.bars.map((bar) => (
                <Bar key={bar.event.record.id} bar={bar} {...draw(bar.event.record)} />
              ))}
            </div>
          );
        })}
      </div>
    </div>
  );
}

/** The look of a plain bar, through which the lines of days don't shine. */
const PLAIN = {
  background: "linear-gradient(hsl(var(--selected)) 0 0), hsl(var(--surface))",
  color: "hsl(var(--foreground))",
};

/** A record's colours, those of one of its choices, so that what belongs together looks alike. */
function colorsOf(record: TableRecord, field: TableField | undefined) {
  // Undefined if there is no field to colour by. The assertion on the next line relies on
  // isEmptyValue counting that as empty.
  const value = field && record.fields[field.id];
  return isEmptyValue(value) ? PLAIN : choiceChipStyle(choiceOf(field!, String(value as string)));
}

/**
 * Everything needed to draw an event, worked out beforehand, so that whoever draws it needs
 * neither record nor scene.
 */
export interface DrawnEvent {
  title: string;
  colors: ReturnType<typeof colorsOf>;
  open: () => void;
}

interface DayProps {
  day: string;
  isToday: boolean;
  isOutside: boolean;
  name: string;
  label: string;
  shown: ShownDay;
  /** How many lines a day has. */
  room: number;
  draw: (record: TableRecord) => DrawnEvent;
  onAdd: (() => void) | undefined;
}

/**
 * A day's content is stacked as date, a blank block as high as the bars that cross it, then its
 * own events. Spare lines go to the first events: with room for 4, 1 lane and 2 events, 1 line is
 * left, so the first title may take two lines and the second gets one. Once events are hidden,
 * none is spare.
 */
function Day({ day, isToday, isOutside, name, label, shown, room, draw, onAdd }: DayProps) {
  const { t } = useTranslation("table");
  // Both the parsing and the reading are in UTC; with local time the weekend shading could slip by
  // a day.
  const weekday = new Date(`${day}T00:00:00Z`).getUTCDay();
  // Adds the record's id, which tells the buttons in the list apart.
  const eventOf = ({ record }: CalendarEvent) => ({ id: record.id, ...draw(record) });
  // lines that are left let titles go on
  const left = shown.hidden > 0 ? 0 : room - shown.lanes - shown.shown.length;
  return (
    <div
      role="cell"
      aria-label={name}
      aria-current={isToday ? "date" : undefined}
      className={cx(
        "group/day flex min-w-0 flex-col gap-0.5 overflow-hidden border-r border-b border-line/70 p-1",
        (weekday === 0 || weekday === 6) && "bg-sunken",
      )}
    >
      <div className="flex h-5 shrink-0 items-center justify-between">
        <span
          className={cx(
            "min-w-5 shrink-0 px-1 text-sm leading-5 whitespace-nowrap tabular-nums",
            isToday && "rounded-full bg-foreground text-center font-semibold text-surface",
            isOutside && !isToday && "text-faint",
          )}
        >
          {label}
        </span>
        {onAdd && (
          <IconButton
            size="small"
            label={labelled(t("toolbar.addRecord", "添加记录"), name)}
            onClick={onAdd}
            className="size-5 opacity-0 group-hover/day:opacity-100 focus-visible:opacity-100"
          >
            <Plus size={14} />
          </IconButton>
        )}
      </div>
      {shown.lanes > 0 && <span className="shrink-0" style={{ height: shown.lanes * ROW_PX - 2 }} />}
      {shown.shown.map((event, index) => {
        // The index below counts from 0, so exactly as many events as there are spare lines get
        // the taller style.
        const { id, title, colors, open } = eventOf(event);
        return (
          <button
            key={id}
            type="button"
            title={title}
            onClick={open}
            style={colors}
            className={cx(EVENT, index < left ? TWO_LINES : ONE_LINE)}
          >
            {title}
          </button>
        );
      })}
      {shown.hidden > 0 && (
        <CalendarDayMorePopover day={name} hiddenCount={shown.hidden} events={shown.all.map(eventOf)} />
      )}
    </div>
  );
}

const EVENT = "shrink-0 rounded-[4px] px-1.5 text-left text-xs hover:brightness-97";
const ONE_LINE = "h-5 truncate leading-5";
/**
 * Two lines of 16 and 4 of padding make 36, which fits in the 42 between the top of one row and
 * the end of the next.
 */
const TWO_LINES = "line-clamp-2 py-0.5 leading-4 break-words";

/** A record's bar, open at the ends where the record goes on. */
function Bar({ bar, title, colors, open }: DrawnEvent & { bar: WeekBar }) {
  const { column, days, lane, isBefore, isAfter } = bar;
  // An end that stops in this week keeps clear of the day's edge, by 4 on the left and 5 on the
  // right; one that goes on touches it. A bar over 3 days from column 2 with both ends here starts
  // at 2/7 plus 4 pixels and is 3/7 less 9 pixels wide.
  const [left, right] = [isBefore ? 0 : 4, isAfter ? 0 : 5];
  return (
    <button
      type="button"
      title={title}
      onClick={open}
      className={cx(EVENT, ONE_LINE, "absolute", isBefore && "rounded-l-none", isAfter && "rounded-r-none")}
      style={{
        ...colors,
        top: DATE_PX + lane * ROW_PX,
        left: `calc(100% / 7 * ${column} + ${left}px)`,
        width: `calc(100% / 7 * ${days} - ${left + right}px)`,
      }}
    >
      {title}
    </button>
  );
}
