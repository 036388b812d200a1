import { LoaderCircle } from "lucide-react";
import { Progress } from "radix-ui";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";

export interface SpinnerProps {
  /** The spinner's size in pixels. */
  size?: number;
  /** What is being waited for. Leave it out where a text beside the spinner says so. */
  label?: string;
  /** Whether it comes into sight after a moment: most of these waits end before anybody could see it. */
  late?: boolean;
  className?: string;
}

export function Spinner({ size = 16, label, late = false, className }: SpinnerProps) {
  return (
    <span
      role={label ? "status" : undefined}
      className={cx(
        "inline-flex shrink-0 text-mark",
        late && "animate-fade-in [animation-delay:300ms] [animation-fill-mode:backwards]",
        className,
      )}
    >
      <LoaderCircle size={size} aria-hidden className="animate-turn" />
      {label && <span className="sr-only">{label}</span>}
    </span>
  );
}

export interface ProgressBarProps {
  /** How far it is; nothing while the end cannot be foreseen. */
  value?: number | null;
  max?: number;
  label?: string;
  tone?: "accent" | "success" | "warning" | "danger";
  className?: string;
}

export function ProgressBar({
  value = null,
  max = 100,
  label,
  tone = "accent",
  className,
}: ProgressBarProps) {
  const t = useKitTexts();
  const share = value === null || max <= 0 ? null : Math.min(Math.max(value / max, 0), 1);
  return (
    <Progress.Root
      value={share === null ? null : share * 100}
      aria-label={label ?? t("common.loading")}
      className={cx("relative h-1 w-full overflow-hidden rounded-full bg-selected", className)}
    >
      <Progress.Indicator
        className={cx(
          "h-full rounded-full transition-[width] duration-(--motion-normal)",
          TONES[tone],
          share === null && "absolute w-2/5 animate-travel",
        )}
        style={share === null ? undefined : { width: `${share * 100}%` }}
      />
    </Progress.Root>
  );
}

const TONES = { accent: "bg-mark", success: "bg-success", warning: "bg-warning", danger: "bg-danger" };
