import { getCurrentLanguage } from "#src/services/i18n.ts";
import { cx } from "./className.ts";
import { formatAge, formatMoment } from "./times.ts";
import { useAsTimeGoes } from "./useToday.ts";

export interface AgeProps {
  time: string;
  /** How to tell ages, where their kind has words of its own. */
  words?: (isoTime: string) => string;
  title?: string;
  className?: string;
}

/** How long ago something was, at the end of its row; under the pointer the whole moment. */
export function Age({ time, words = (isoTime) => formatAge(isoTime), title, className }: AgeProps) {
  return (
    <time
      dateTime={time}
      title={title ?? formatMoment(time, getCurrentLanguage())}
      className={cx("shrink-0 text-xs text-faint tabular-nums", className)}
    >
      {useAsTimeGoes(() => words(time))}
    </time>
  );
}
