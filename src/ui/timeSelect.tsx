import { cx } from "./className.ts";
import { parseTime } from "./dateFormats.ts";
import { type KitTextKey, useKitTexts } from "./kitTexts.ts";
import { Select } from "./select.tsx";

export interface TimeSelectProps {
  /** The time as "HH:mm" or "HH:mm:ss". */
  value: string;
  /** Receives the whole time, with seconds when they are shown. */
  onChange: (time: string) => void;
  disabled?: boolean;
  showSeconds?: boolean;
  /** Whether hours go from 1 to 12, with AM or PM. */
  hour12?: boolean;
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
  hour12 = false,
  className,
  portalContainer,
}: TimeSelectProps) {
  const t = useKitTexts();
  const { hour, minute, second } = parseTime(value);
  const parts = [HOURS[hour]!, MINUTES[minute]!, ...(showSeconds ? [MINUTES[second]!] : [])];
  const change = (index: number, part: string) => onChange(parts.with(index, part).join(":"));
  const isAfternoon = hour >= HALF_DAY;
  const hours = !hour12 ? HOUR_OPTIONS : isAfternoon ? AFTERNOON_OPTIONS : MORNING_OPTIONS;
  const list = {
    disabled,
    portalContainer,
    size: "small",
    className: "gap-0.5 px-1.5 tabular-nums",
  } as const;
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
            {...list}
            aria-label={t(LABELS[index]!)}
            value={part}
            onValueChange={(next) => change(index, next)}
            options={index === 0 ? hours : MINUTE_OPTIONS}
          />
        </div>
      ))}
      {hour12 && (
        <Select
          {...list}
          aria-label={t("datePicker.halfOfDay")}
          value={isAfternoon ? "PM" : "AM"}
          onValueChange={(half) => change(0, HOURS[(hour % HALF_DAY) + (half === "PM" ? HALF_DAY : 0)]!)}
          options={HALVES}
        />
      )}
    </div>
  );
}

const HALF_DAY = 12;
const HALVES = [
  { value: "AM", label: "AM" },
  { value: "PM", label: "PM" },
];

const LABELS: KitTextKey[] = ["datePicker.hour", "datePicker.minute", "datePicker.second"];

const upTo = (count: number) => Array.from({ length: count }, (_, part) => String(part).padStart(2, "0"));
const HOURS = upTo(24);
const MINUTES = upTo(60);
const HOUR_OPTIONS = HOURS.map((value) => ({ value, label: value }));
const MINUTE_OPTIONS = MINUTES.map((value) => ({ value, label: value }));
/** A clock's first hour is called 12. */
const halfOptions = (hours: string[]) =>
  hours.map((value, index) => ({ value, label: HOURS[index || HALF_DAY]! }));
const MORNING_OPTIONS = halfOptions(HOURS.slice(0, HALF_DAY));
const AFTERNOON_OPTIONS = halfOptions(HOURS.slice(HALF_DAY));
