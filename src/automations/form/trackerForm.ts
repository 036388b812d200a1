/*
 * Translates between a stored automation and the state of its form. formOf reads a record,
 * problemIn says what still prevents saving, and requestOf builds the request, with
 * buildTriggerSpec for the schedule. A schedule that the form can't show, or that nobody has
 * touched, is marked with keepsSchedule and left out of the request, so it survives an edit
 * unchanged. followOther merges a newer record into a form under way.
 */
import type { TrackerRecord, TrackerRequest } from "#protocol/api/tracker.ts";
import { systemTimeZone } from "#src/ui/dateFormats.ts";
import { isSupportedTriggerType } from "../model/scheduledAutomation.ts";
import { clockTime, DAYS } from "../model/triggerFrequency.ts";

/** What people can set when something shall run, in the order in which the form offers it. */
export const SCHEDULE_PRESETS = [
  "manual",
  "hourly",
  "daily",
  "weekdays",
  "weekly",
  "interval",
  "at",
] as const;
export type SchedulePreset = (typeof SCHEDULE_PRESETS)[number];

export interface TrackerFormState {
  /**
   * Only sent along as created_via when the automation is new.
   */
  source: "ui" | "command_palette";
  name: string;
  description: string;
  instructions: string;
  agentId: string | null;
  workspaceId: string | null;
  preset: SchedulePreset;
  /** "HH:MM". */
  atTime: string;
  /**
   * Whole minutes when read from a record, but NaN or a fraction while the person types.
   */
  intervalMinutes: number;
  /** ISO time of what runs once. */
  onceAt: string;
  catchupPolicy: "run_once" | "skip";
  /**
   * Counts for the cron presets only; intervals and single moments are stored without it.
   */
  timeZone: string;
  /** Whether saving leaves the stored schedule as it is: it can't be shown here, or nobody has touched it. */
  keepsSchedule: boolean;
  /** Whether the times can't be shown here. */
  isForeign: boolean;
}

/** What whoever opens the form knows already. */
export type TrackerInitialValues = Partial<
  Pick<TrackerFormState, "source" | "name" | "instructions" | "preset" | "atTime" | "agentId" | "workspaceId">
>;

const DEFAULT_TIME = "09:00";
const DEFAULT_INTERVAL_MINUTES = 30;

/**
 * What the caller knows overrides the defaults. keepsSchedule starts as false, so a new automation
 * sends its schedule.
 */
export const newForm = (initial: TrackerInitialValues): TrackerFormState => ({
  source: "ui",
  name: "",
  description: "",
  instructions: "",
  agentId: null,
  workspaceId: null,
  preset: "daily",
  atTime: DEFAULT_TIME,
  intervalMinutes: DEFAULT_INTERVAL_MINUTES,
  onceAt: "",
  catchupPolicy: "run_once",
  timeZone: systemTimeZone(),
  keepsSchedule: false,
  isForeign: false,
  ...initial,
});

/**
 * The order of the spreads matters: defaults first, then the record, then what was read of the
 * schedule. When readSchedule gives nothing, the preset must be set to "manual" at the end, or the
 * default "daily" would show through.
 */
export function formOf(tracker: TrackerRecord): TrackerFormState {
  const { trigger_type: type, schedule_config: config } = tracker;
  const schedule = readSchedule(type, config);
  return {
    ...newForm({}),
    name: tracker.name,
    description: tracker.description,
    instructions: tracker.instructions,
    agentId: tracker.agent_id,
    workspaceId: tracker.workspace_id,
    catchupPolicy: config["catchup_policy"] === "skip" ? "skip" : "run_once",
    timeZone: validateTimeZone(config["timezone"]) ?? systemTimeZone(),
    ...schedule,
    keepsSchedule: true,
    isForeign: schedule === undefined,
    ...(!schedule && { preset: "manual" as const }),
  };
}

/** Takes over what somebody else has edited meanwhile: what the person has changed stays theirs, all else follows. */
export function followOther(
  form: TrackerFormState,
  before: TrackerRecord,
  other: TrackerRecord,
): TrackerFormState {
  // Three versions are compared: a field that still equals the one the person began from takes the
  // other's value, any other stays. The values are strings or null, so === is enough.
  const [was, is] = [formOf(before), formOf(other)];
  const follow = <Key extends keyof TrackerFormState>(key: Key) =>
    form[key] === was[key] ? is[key] : form[key];
  // The schedule moves as a whole, along with its zone and flags, so that a time from one version
  // never meets a preset from the other.
  return {
    ...(form.keepsSchedule ? is : form),
    name: follow("name"),
    description: follow("description"),
    instructions: follow("instructions"),
    agentId: follow("agentId"),
    workspaceId: follow("workspaceId"),
  };
}

function readSchedule(
  type: string,
  config: Readonly<Record<string, unknown>>,
): Partial<TrackerFormState> | undefined {
  // Undefined marks the schedule as foreign; formOf then keeps it as it is stored.
  if (!isSupportedTriggerType(type)) return undefined;
  if (type === "interval") {
    // Without either key the interval is 1800 seconds, thus 30 minutes.
    const seconds = Number(config["interval_seconds"] ?? config["seconds"] ?? DEFAULT_INTERVAL_MINUTES * 60);
    // The form knows whole minutes only: 90 seconds show as 2, and 20 seconds as 1 rather than 0.
    // Zero, negative or unreadable values show the default.
    const intervalMinutes = seconds > 0 ? Math.max(1, Math.round(seconds / 60)) : DEFAULT_INTERVAL_MINUTES;
    return { preset: "interval", intervalMinutes };
  }
  if (type === "at") return { preset: "at", onceAt: normalizeIsoTime(config["at"]) };
  return parseCronForForm(String(config["cron_expression"] ?? config["expression"] ?? ""), type);
}

/** Reads a schedule for the form; nothing for an expression of which the form would lose something. */
function parseCronForForm(
  expression: string,
  type: string,
): Pick<TrackerFormState, "preset" | "atTime"> | undefined {
  if (type === "manual") return { preset: "manual", atTime: DEFAULT_TIME };
  const text = expression.trim();
  // Compared as exact text; another spelling of an hourly run counts as foreign.
  if (text === "0 * * * *") return { preset: "hourly", atTime: DEFAULT_TIME };
  // Takes a plain minute and hour, any day of the month, any month and one of three day patterns.
  // "30 9 * * 1-5" gives minute 30, hour 9 and days "1-5", thus weekdays at 09:30.
  const [, minute, hour, days] = /^(\d+)\s+(\d+)\s+\*\s+\*\s+(\*|1-5|1)$/.exec(text) ?? [];
  // Without a match all parts are undefined. The comparisons with NaN are then false, so it is the
  // test of days that turns the text down.
  if (Number(minute) > 59 || Number(hour) > 23 || !days) return undefined;
  return { preset: DAYS[days as keyof typeof DAYS], atTime: clockTime(Number(hour), Number(minute)) };
}

export function parseTimeOfDay(text: string): [hour: number, minute: number] {
  // A missing part becomes NaN and fails the check below, so "7" gives 9:00, just as "25:00" does.
  const [hour = Number.NaN, minute = Number.NaN] = text.trim().split(":").map(Number);
  const isTime =
    Number.isInteger(hour) &&
    Number.isInteger(minute) &&
    hour >= 0 &&
    hour <= 23 &&
    minute >= 0 &&
    minute <= 59;
  return isTime ? [hour, minute] : [9, 0];
}

function validateTimeZone(zone: unknown): string | undefined {
  if (typeof zone !== "string" || !zone.trim()) return undefined;
  try {
    // Made only to be tried: the constructor throws a RangeError for a zone it doesn't know.
    new Intl.DateTimeFormat("en", { timeZone: zone.trim() });
    return zone.trim();
  } catch {
    return undefined;
  }
}

function normalizeIsoTime(value: unknown): string {
  // Gives UTC whatever offset the text had, or an empty string when there is no readable date,
  // which problemIn reports as missing.
  const time = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? "" : new Date(time).toISOString();
}

/**
 * The way back from the day patterns that parseCronForForm accepts. A pattern added here must be
 * readable there, or a saved schedule comes back as foreign.
 */
const CRON_DAYS = { daily: "*", weekdays: "1-5", weekly: "1" } as const;

/** The schedule as it is stored. */
export function buildTriggerSpec({
  preset,
  atTime,
  intervalMinutes,
  onceAt,
  catchupPolicy: catchup_policy,
  timeZone,
}: Pick<
  TrackerFormState,
  "preset" | "atTime" | "intervalMinutes" | "onceAt" | "catchupPolicy" | "timeZone"
>): Required<Pick<TrackerRequest, "trigger_type" | "trigger_config">> {
  // Manual and single runs carry no catch-up policy, and the form doesn't offer one for them.
  if (preset === "manual") return { trigger_type: "manual", trigger_config: {} };
  if (preset === "at") return { trigger_type: "at", trigger_config: { at: normalizeIsoTime(onceAt) } };
  if (preset === "interval") {
    // Cuts fractions off: 2.7 becomes 2 and thus 120 seconds. Anything below 1 would give 0, which
    // problemIn prevents.
    const interval_seconds = Number.isFinite(intervalMinutes) ? Math.trunc(intervalMinutes) * 60 : 0;
    return { trigger_type: "interval", trigger_config: { interval_seconds, catchup_policy } };
  }
  const [hour, minute] = parseTimeOfDay(atTime);
  // Cron puts the minute first: "07:05" with "weekly" becomes "5 7 * * 1". For "hourly" the time
  // of day isn't used.
  const cron_expression = preset === "hourly" ? "0 * * * *" : `${minute} ${hour} * * ${CRON_DAYS[preset]}`;
  const timezone = validateTimeZone(timeZone) ?? systemTimeZone();
  return { trigger_type: "cron", trigger_config: { cron_expression, timezone, catchup_policy } };
}

export type FormProblem =
  | "nameRequired"
  | "instructionsRequired"
  | "executionBindingRequired"
  | "intervalRequired"
  | "onceAtRequired"
  | "onceAtMustBeFuture";

/** The first thing that keeps an automation from being saved. */
export function problemIn(form: TrackerFormState, now = Date.now()): FormProblem | undefined {
  if (!form.name.trim()) return "nameRequired";
  if (!form.instructions.trim()) return "instructionsRequired";
  if (!form.agentId || !form.workspaceId) return "executionBindingRequired";
  // Must come before the checks of the schedule: otherwise a single run that is already over could
  // no longer be renamed.
  if (form.keepsSchedule) return undefined;
  // Any comparison with NaN is false, so an empty field fails here as well; the second test turns
  // down Infinity.
  if (form.preset === "interval" && !(form.intervalMinutes >= 1 && Number.isFinite(form.intervalMinutes)))
    return "intervalRequired";
  if (form.preset !== "at") return undefined;
  if (!form.onceAt) return "onceAtRequired";
  // One second of grace, for a person who picks the present moment. An unreadable date compares as
  // false and counts as past.
  return Date.parse(form.onceAt) >= now - 1000 ? undefined : "onceAtMustBeFuture";
}

/** What is sent to save an automation. Only a new one says how it came about. */
export function requestOf(form: TrackerFormState, isNew: boolean): TrackerRequest {
  // Call it only after problemIn has found nothing, as agent and workspace are asserted here. With
  // keepsSchedule set, the spread of false adds nothing, so the request has no trigger fields at
  // all.
  const values = {
    name: form.name.trim(),
    description: form.description.trim(),
    ...(!form.keepsSchedule && buildTriggerSpec(form)),
    skill_params: { instructions: form.instructions.trim() },
    agent_id: form.agentId!,
    workspace_id: form.workspaceId!,
  };
  if (!isNew) return values;
  // The snapshot records the choices as the form had them, such as the preset, which the cron text
  // alone doesn't name. An empty description is written as null there.
  return {
    ...values,
    activate_on_create: true,
    intent_snapshot: {
      created_via: form.source,
      final_values: {
        name: values.name,
        description: values.description || null,
        instructions: values.skill_params.instructions,
        schedule_preset: form.preset,
        at_time: form.atTime,
        agent_id: form.agentId,
        workspace_id: form.workspaceId,
        activate_on_create: true,
      },
    },
  };
}
