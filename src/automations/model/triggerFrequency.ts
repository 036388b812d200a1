/*
 * Turns a trigger's type and configuration into one translated line, and marks intervals that are
 * short enough for a warning. Intervals are worked out from their seconds; the other kinds go
 * through `summaryOf`, which hands cron expressions to a small parser. That parser knows a few
 * common shapes and leaves the rest to a general phrase, so an unusual schedule is told vaguely
 * rather than wrongly.
 */
import type { TFunction } from "i18next";
import { formatScheduleTime } from "./scheduledAutomation.ts";

/** The shortest time between two runs without a warning: more often, they cost more than people expect. */
const HIGH_FREQUENCY_INTERVAL_SECONDS = 1800;
const HOUR_SECONDS = 3600;
const DAY_SECONDS = 24 * HOUR_SECONDS;

interface Frequency {
  /** The times in one line; empty for a kind that this window doesn't know. */
  summary: string;
  isHighFrequency: boolean;
}

/** When an automation runs, in one line. */
export function describeTriggerFrequency(
  type: string,
  config: Readonly<Record<string, unknown>>,
  t: TFunction,
): Frequency {
  // A missing or unreadable number becomes NaN here, which `describeInterval` answers with its
  // general phrase.
  if (type === "interval") return describeInterval(Number(config["interval_seconds"]), t);
  return { summary: summaryOf(type, config, t), isHighFrequency: false };
}

function summaryOf(type: string, config: Readonly<Record<string, unknown>>, t: TFunction): string {
  switch (type) {
    case "manual":
      return t("kivtracker:frequencyHint.manual", "需手动触发，不会自动跑");
    case "cron":
      // The expression may stand under either key, and `cron_expression` wins. With neither, the
      // empty text ends in the phrase for custom schedules.
      return describeCron(String(config["cron_expression"] ?? config["expression"] ?? ""), t);
    case "at": {
      // What is no string or no valid date gives an empty text, and so the phrase without a time.
      const at = typeof config["at"] === "string" ? formatScheduleTime(config["at"]) : "";
      return at
        ? t("kivtracker:frequencyHint.atOnce", "{{at}} 执行一次", { at })
        : t("kivtracker:frequencyHint.atUnknown", "在设定时间执行一次");
    }
    case "webhook":
      return t("kivtracker:frequencyHint.webhook", "由 webhook 入站触发，频率取决于上游调用");
    case "table_event":
      return t("kivtracker:frequencyHint.tableEvent", "由表格事件触发（行新增/更新/删除时）");
    case "extension_event":
      return t("kivtracker:frequencyHint.extensionEvent", "由扩展事件触发");
    case "tracker_completed":
      return t("kivtracker:frequencyHint.trackerCompleted", "上游自动化完成时触发");
    default:
      return "";
  }
}

function describeCron(expression: string, t: TFunction): string {
  const known = parseCronForHint(expression);
  switch (known?.preset) {
    case "hourly":
      return t("kivtracker:frequencyHint.cronHourly", "每小时自动执行一次（约每天 24 次）");
    case "daily":
      return t("kivtracker:frequencyHint.cronDaily", "每天 {{at}} 自动执行一次", { at: known.at });
    case "weekdays":
      return t("kivtracker:frequencyHint.cronWeekdays", "每个工作日 {{at}} 自动执行一次", { at: known.at });
    case "weekly":
      return t("kivtracker:frequencyHint.cronWeekly", "每周一 {{at}} 自动执行一次", { at: known.at });
    default:
      return t("kivtracker:frequencyHint.cronCustom", "按自定义计划自动执行");
  }
}

/**
 * Keyed by the weekday field of a cron expression. `1` is Monday, which the weekly phrase names
 * outright, so another single day can't simply be added as "weekly".
 */
export const DAYS = { "*": "daily", "1-5": "weekdays", "1": "weekly" } as const;

/** What the expression says at a glance. The form is stricter: it must give back the whole of it. */
function parseCronForHint(expression: string) {
  const text = expression.trim();
  // Has to come before the fields are read, as `*` in place of the hour is no number and would be
  // turned down below.
  if (text === "0 * * * *") return { preset: "hourly", at: "" } as const;
  const fields = text.split(/\s+/);
  if (fields.length !== 5) return undefined;
  const [minute, hour] = [Number(fields[0]), Number(fields[1])];
  // "0 9 1 * *" is the first of each month
  if (fields[2] !== "*" || fields[3] !== "*") return undefined;
  // `hasOwn` keeps names that every object inherits, such as `constructor`, from passing as a
  // preset.
  const preset = Object.hasOwn(DAYS, fields[4]!) ? DAYS[fields[4] as keyof typeof DAYS] : undefined;
  const isTime = minute >= 0 && minute <= 59 && hour >= 0 && hour <= 23;
  return preset && isTime ? { preset, at: clockTime(hour, minute) } : undefined;
}

export const clockTime = (hour: number, minute: number): string =>
  [hour, minute].map((part) => String(part).padStart(2, "0")).join(":");

function describeInterval(seconds: number, t: TFunction): Frequency {
  // Written as a negation so that NaN is caught together with zero and negative numbers, before
  // anything is divided by it.
  if (!(seconds > 0))
    return {
      summary: t("kivtracker:frequencyHint.intervalUnknown", "按固定时间间隔自动执行"),
      isHighFrequency: false,
    };
  // Minutes and hours are rounded, hence the "about" in their texts: 5400 seconds are 1.5 hours
  // and told as 2, while the count below comes from the exact seconds, 86400 / 5400 = 16 a day.
  const unit =
    seconds < 60
      ? t("kivtracker:frequencyHint.unitSeconds", "每 {{n}} 秒一次", { n: seconds })
      : seconds < HOUR_SECONDS
        ? t("kivtracker:frequencyHint.unitMinutes", "约每 {{n}} 分钟一次", { n: Math.round(seconds / 60) })
        : t("kivtracker:frequencyHint.unitHours", "约每 {{n}} 小时一次", {
            n: Math.round(seconds / HOUR_SECONDS),
          });
  return {
    summary: t("kivtracker:frequencyHint.intervalSummary", "{{unit}}（预计每天约 {{count}} 次）", {
      unit,
      count: Math.round(DAY_SECONDS / seconds),
    }),
    isHighFrequency: seconds < HIGH_FREQUENCY_INTERVAL_SECONDS,
  };
}
