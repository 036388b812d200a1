/*
 * Shows the current month's name as a button that opens a grid of twelve months with arrows to
 * change the year. Browsing years touches local state only; the calendar hears of a choice through
 * `onShow` when a month is clicked. The shown month itself belongs to the caller and comes back as
 * a prop.
 */
import { ChevronDown, ChevronLeft, ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import type { Month } from "./month.ts";

interface MonthPickerProps {
  month: Month;
  /** The month as the calendar calls it. */
  name: string;
  /**
   * Gets the year being browsed together with the clicked month, numbered from 1 to 12.
   */
  onShow: (month: Month) => void;
}

/** The month that shows, behind which all others can be reached. */
export function MonthPicker({ month: shown, name, onShow }: MonthPickerProps) {
  const { i18n } = useTranslation();
  // The prop gives only the first value. Later changes of the shown month reach this state through
  // the reset in `onOpenChange`, which also drops a year that was browsed but not chosen.
  const [year, setYear] = useState(shown.year);
  // Must be UTC like the dates it formats: midnight UTC on 1 March is still February in zones west
  // of it, which would shift every name by one.
  const names = new Intl.DateTimeFormat(i18n.language, { month: "short", timeZone: "UTC" });
  return (
    <Popover onOpenChange={() => setYear(shown.year)}>
      <PopoverTrigger>
        <button type="button" className="-mx-1 flex items-center gap-1 rounded-control px-1 hover:bg-hover">
          {name}
          <ChevronDown size={14} aria-hidden className="text-faint" />
        </button>
      </PopoverTrigger>
      <PopoverContent className="w-60 p-2">
        <header className="flex items-center justify-between pb-1">
          <IconButton size="small" label={String(year - 1)} onClick={() => setYear(year - 1)}>
            <ChevronLeft size={16} />
          </IconButton>
          <span className="font-semibold tabular-nums" aria-live="polite">
            {year}
          </span>
          <IconButton size="small" label={String(year + 1)} onClick={() => setYear(year + 1)}>
            <ChevronRight size={16} />
          </IconButton>
        </header>
        <div className="grid grid-cols-3 gap-1">
          {Array.from({ length: 12 }, (_, index) => {
            // The year has to match too, or the same month would be marked in every year. `index`
            // counts from 0 and `shown.month` from 1.
            const isShown = year === shown.year && index + 1 === shown.month;
            return (
              <PopoverClose key={index}>
                <Button
                  variant="ghost"
                  aria-current={isShown ? "date" : undefined}
                  className={isShown ? "bg-selected" : undefined}
                  onClick={() => onShow({ year, month: index + 1 })}
                >
                  {names.format(Date.UTC(year, index))}
                </Button>
              </PopoverClose>
            );
          })}
        </div>
      </PopoverContent>
    </Popover>
  );
}
