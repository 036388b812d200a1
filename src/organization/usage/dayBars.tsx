/*
 * Turns the figures of each day into a bar whose height is its share of the biggest day, with a
 * tooltip and the same words for screen readers. One unit is chosen for the whole chart, credits
 * or tokens, so the bars can be compared with each other. The bars and the two dates under them
 * are hidden from assistive technology, which reads the list items instead.
 */
import { useTranslation } from "react-i18next";
import type { UsageDashboard } from "#protocol/api/billing.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { formatCredits } from "#src/services/figures.ts";
import { labelled } from "#src/services/phrases.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { formatUsageQuantity } from "./quantity.ts";

/** One bar for each day. Where nothing cost credits, they show tokens. */
export function DayBars({ days }: { days: UsageDashboard["by_day"] }) {
  const { t } = useTranslation("settings");
  // A single day that cost credits switches all bars to credits. Days that used nothing but free
  // tokens then have the size 0 and no bar, though their tooltip still names the tokens.
  const isFree = days.every(({ total_credits }) => Number(total_credits) === 0);
  const sizes = days.map(({ total_credits, total_tokens }) =>
    isFree ? total_tokens : Number(total_credits),
  );
  // The tiny floor keeps the division below from being 0 / 0 when all days are empty. With sizes 5
  // and 10 the bars are 50% and 100% high.
  const most = Math.max(...sizes, Number.MIN_VALUE);
  return (
    // a few days don't fill the page
    <div style={{ maxWidth: `${days.length * 2}rem` }}>
      <ul aria-label={t("usage.byDay", "按天")} className="flex h-28 items-stretch border-b border-line">
        {days.map(({ date, total_credits, total_tokens }, index) => {
          const words = labelled(
            dayName(date),
            [
              t("billing.tx.detail.creditsValue", { n: formatCredits(total_credits) }),
              formatUsageQuantity("llm.tokens", total_tokens),
            ].join(" · "),
          );
          return (
            <Tooltip key={date} content={words} delay={0}>
              <li className="flex min-w-0 flex-1 items-end rounded-t-[4px] px-px hover:bg-hover">
                <span className="sr-only">{words}</span>
                <span
                  aria-hidden
                  className="w-full rounded-t-[3px] bg-[hsl(var(--chart-1))]"
                  // the least use is in sight, too
                  style={{ height: sizes[index] ? `max(2px, ${(sizes[index] / most) * 100}%)` : 0 }}
                />
              </li>
            </Tooltip>
          );
        })}
      </ul>
      <div
        aria-hidden
        className="mt-1 flex justify-between gap-2 text-xs whitespace-nowrap text-faint tabular-nums"
      >
        <span>{dayName(days[0]?.date)}</span>
        {days.length > 1 && <span>{dayName(days.at(-1)?.date)}</span>}
      </div>
    </div>
  );
}

/** A plain day has no zone. */
const dayName = (date = ""): string =>
  new Date(`${date}T00:00:00Z`).toLocaleDateString(getCurrentLanguage(), {
    timeZone: "UTC",
    month: "short",
    day: "numeric",
  });
