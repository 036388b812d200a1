import { type ReactNode, useId } from "react";
import { cx } from "./className.ts";

export interface MeterBarProps {
  value: number;
  max: number;
  /** "share" has one colour, since its name stands beside it; "threshold" tells by its colour how full it is. */
  variant?: "share" | "threshold";
  /** Replaces the colour of the filled part. */
  color?: string;
  /** The meter's name. Without it only the bar is drawn; then give an `aria-label`. */
  label?: ReactNode;
  icon?: ReactNode;
  /** What stands after the bar: an amount and its limit, for instance. */
  valueLabel?: ReactNode;
  "aria-label"?: string;
  labelClassName?: string;
  valueClassName?: string;
  className?: string;
  trackClassName?: string;
}

/** How much of something is used. */
export function MeterBar({
  value,
  max,
  variant = "share",
  color,
  label,
  icon,
  valueLabel,
  labelClassName,
  valueClassName,
  className,
  trackClassName,
  ...rest
}: MeterBarProps) {
  const labelId = useId();
  const percent = value > 0 && max > 0 ? Math.min((value / max) * 100, 100) : 0;
  const background = color ?? (variant === "threshold" ? thresholdColor(percent) : "hsl(var(--chart-1))");
  const bar = (
    <div className={cx("h-1.5 min-w-0 flex-1 overflow-hidden rounded-full bg-selected", trackClassName)}>
      {/* the browser's own gauge speaks, ours is the one to look at */}
      <meter
        className="sr-only"
        max={100}
        value={Math.round(percent)}
        aria-label={rest["aria-label"]}
        aria-labelledby={label && !rest["aria-label"] ? labelId : undefined}
        aria-valuetext={typeof valueLabel === "string" ? valueLabel : undefined}
      />
      <div
        className="h-full rounded-full transition-[width] duration-(--motion-normal)"
        style={{ width: `${percent}%`, background }}
      />
    </div>
  );
  if (!label) return <div className={cx("flex w-full", className)}>{bar}</div>;
  return (
    <div className={cx("flex w-full items-center gap-2 text-sm", className)}>
      {icon && <span className="flex shrink-0 text-muted [&_svg]:size-3.5">{icon}</span>}
      <span
        id={labelId}
        title={typeof label === "string" ? label : undefined}
        className={cx("w-24 shrink-0 truncate", labelClassName)}
      >
        {label}
      </span>
      {bar}
      {valueLabel && (
        <span
          className={cx("w-24 shrink-0 text-right whitespace-nowrap text-muted tabular-nums", valueClassName)}
        >
          {valueLabel}
        </span>
      )}
    </div>
  );
}

function thresholdColor(percent: number): string {
  return `hsl(var(--${percent >= 95 ? "danger" : percent >= 80 ? "warning" : "info"}))`;
}
