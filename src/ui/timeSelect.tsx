import { cx } from "./className.ts";
import { parseTime } from "./dateFormats.ts";
import { type KitTextKey, useKitTexts } from "./kitTexts.ts";
import { Select } from "./select.tsx";

export interface TimeSelectProps {
  /** "HH:mm" or "HH:mm:ss". */
  value: string;
  /** Receives the whole time, with seconds when they are shown. */
  onChange: (time: string) => void;
  disabled?: boolean;
  showSeconds?: boolean;
  className?: string;
  /** Where the lists open; without it in the overlay container, with nothing at document level. */
  portalContainer?: HTMLElement | null;
}

/** A time of day, chosen from a list for each of its parts. */
export function TimeSelect({
  value,
  onChange,
  disabled = false,
  showSeconds = false,
  className,
  portalContainer,
}: TimeSelectProps) {
  const t = useKitTexts();
  const { hour, minute, second } = parseTime(value);
  const parts = [HOURS[hour]!, MINUTES[minute]!, ...(showSeconds ? [MINUTES[second]!] : [])];
  return (
    <div className={cx("flex items-center gap-1", className)}>
      {parts.map((part, index) => (
        <div key={LABELS[index]} className="flex items-center gap-1">
          {index > 0 && (
            <span aria-hidden className="text-muted">
              :
            </span>
          )}
          <Select
            aria-label={t(LABELS[index]!)}
            value={part}
            onValueChange={(next) => onChange(parts.with(index, next).join(":"))}
            options={index === 0 ? HOUR_OPTIONS : MINUTE_OPTIONS}
            disabled={disabled}
            portalContainer={portalContainer}
            size="small"
            className="gap-0.5 px-1.5 tabular-nums"
          />
        </div>
      ))}
    </div>
  );
}

const LABELS: KitTextKey[] = ["datePicker.hour", "datePicker.minute", "datePicker.second"];

const upTo = (count: number) => Array.from({ length: count }, (_, part) => String(part).padStart(2, "0"));
const HOURS = upTo(24);
const MINUTES = upTo(60);
const HOUR_OPTIONS = HOURS.map((value) => ({ value, label: value }));
const MINUTE_OPTIONS = MINUTES.map((value) => ({ value, label: value }));
