import i18n from "#src/services/i18n.ts";
import { type AgeStep, formatAgo } from "#src/ui/times.ts";

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

const STEPS: readonly AgeStep[] = [
  [MINUTE, MINUTE, () => i18n.t("context:home.relative.justNow", "刚刚")],
  [HOUR, MINUTE, (count) => i18n.t("context:home.relative.minutesAgo", "{{count}} 分钟前", { count })],
  [DAY, HOUR, (count) => i18n.t("context:home.relative.hoursAgo", "{{count}} 小时前", { count })],
  [7 * DAY, DAY, (count) => i18n.t("context:home.relative.daysAgo", "{{count}} 天前", { count })],
];

/** When something was changed or opened, in as few words as serve. Nothing for a time to come. */
export function formatRelativeTime(isoTime: string | null): string {
  if (!isoTime || Date.parse(isoTime) > Date.now()) return "";
  return formatAgo(isoTime, STEPS, i18n.language);
}
