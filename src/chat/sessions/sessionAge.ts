/*
 * Turns a moment into a short, translated age: the difference is cut down to whole minutes and
 * days, and the first unit whose limit it stays under gives the words.
 */
import type { ChatSession } from "#protocol/api/chat.ts";
import i18n from "#src/services/i18n.ts";

const MINUTE = 60_000;
/**
 * Counted in minutes, unlike `MINUTE`, which is in milliseconds.
 */
const DAY = 24 * 60;

/** How long ago somebody last said something in the session: "now", "5 min", "3 weeks". */
export const sessionAge = (
  { last_message_at, created_at }: Pick<ChatSession, "last_message_at" | "created_at">,
  now = Date.now(),
): string => formatSessionRelativeTime(Date.parse(last_message_at ?? created_at), now);

export function formatSessionRelativeTime(time: number, now = Date.now()): string {
  // An unreadable date parses to NaN and gives no text, as does 0.
  if (!time) return "";
  const minutes = Math.floor(Math.max(0, now - time) / MINUTE);
  const days = Math.floor(minutes / DAY);
  if (minutes < 1) return i18n.t("chat:sessionList.relJustNow", "刚刚");
  if (minutes < 60) return i18n.t("chat:sessionList.relMinutes", "{{n}} 分钟", { n: minutes });
  if (days < 1) return i18n.t("chat:sessionList.relHours", "{{n}} 小时", { n: Math.floor(minutes / 60) });
  if (days < 7) return i18n.t("chat:sessionList.relDays", "{{n}} 天", { n: days });
  if (days < 35) return i18n.t("chat:sessionList.relWeeks", "{{n}} 周", { n: Math.floor(days / 7) });
  if (days < 360) return i18n.t("chat:sessionList.relMonths", "{{n}} 个月", { n: Math.floor(days / 30) });
  // From 360 to 364 days the division yields 0, so it is raised to 1 year.
  return i18n.t("chat:sessionList.relYears", "{{n}} 年", { n: Math.max(1, Math.floor(days / 365)) });
}
