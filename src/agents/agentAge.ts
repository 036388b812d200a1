import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { formatAgo } from "#src/ui/times.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago an agent was changed: "just now", "29 d ago", then the day. */
export const agentAge = (updatedAt: string, now = Date.now()): string =>
  formatAgo(
    // clocks of other devices may go ahead of this one
    Date.parse(updatedAt) > now ? new Date(now).toISOString() : updatedAt,
    [
      [MINUTE, MINUTE, () => i18n.t("settings:myAgents.justNow", "刚刚")],
      [HOUR, MINUTE, (n) => i18n.t("settings:myAgents.minutesAgo", "{{n}} 分钟前", { n })],
      [DAY, HOUR, (n) => i18n.t("settings:myAgents.hoursAgo", "{{n}} 小时前", { n })],
      [30 * DAY, DAY, (n) => i18n.t("settings:myAgents.daysAgo", "{{n}} 天前", { n })],
    ],
    getCurrentLanguage(),
    now,
  );
