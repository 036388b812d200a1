/*
 * Draws a button that tells how many of a day's records are hidden, and behind it a popover that
 * lists the whole day. Each listed record carries its own title, colours and `open` callback, so
 * this component needs no knowledge of how a record is opened. The button holds two wordings, and
 * a container query picks the one that shows: in a narrow month it is the bare number, while the
 * full sentence stays there for screen readers.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import { RecordCommentCountBadge } from "#src/tables/records/commentCounts.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import type { DrawnEvent } from "./calendarView.tsx";

interface CalendarDayMorePopoverProps {
  /** The day's name. */
  day: string;
  /**
   * Counts just what the day leaves out, whereas the popover's heading counts `events`. A day with
   * four records of which three are hidden has +3 on the button and 4 in the heading.
   */
  hiddenCount: number;
  /** All records of the day. */
  events: readonly (DrawnEvent & { id: string })[];
}

/** The records of a day that has no room for them. */
export function CalendarDayMorePopover({ day, hiddenCount, events }: CalendarDayMorePopoverProps) {
  const { t } = useTranslation("view");
  const { session } = useTableSurface();
  // Held here rather than left to the popover, because a click on a record has to close it from
  // code.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger>
        <button
          type="button"
          className="h-5 shrink-0 truncate rounded-[4px] px-1.5 text-left text-xs text-muted hover:bg-hover"
        >
          <span className="@max-[640px]/month:sr-only">
            {t("calendar.more", "还有 {{count}} 项", { count: hiddenCount })}
          </span>
          <span aria-hidden className="hidden @max-[640px]/month:inline">
            +{hiddenCount}
          </span>
        </button>
      </PopoverTrigger>
      <PopoverContent className="flex max-h-80 flex-col gap-1 p-2">
        <h3 className="px-1 font-semibold">
          {t("calendar.dayPopoverTitle", "{{date}}（{{count}}）", {
            date: day,
            count: events.length,
          })}
        </h3>
        <ul className="flex flex-col gap-1 overflow-y-auto">
          {events.map(({ id, title, colors, open }) => (
            <li key={id} className="flex items-center gap-1">
              <button
                type="button"
                title={title}
                style={colors}
                className="min-w-0 flex-1 truncate rounded-[4px] px-1.5 text-left text-sm leading-5"
                onClick={() => {
                  // Closes the list before the record opens, so that the popover does not stay
                  // open over what `open` brings up.
                  setIsOpen(false);
                  open();
                }}
              >
                {title}
              </button>
              {!session.parentDocumentId && <RecordCommentCountBadge recordId={id} />}
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}
