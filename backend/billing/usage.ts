/*
 * Reads back what requests to models have used. Totals for the dashboard and for members come from
 * the day sums in usage_days, while lists of single requests come from usage_events, where
 * findEvents picks the rows and describeEvents makes them presentable. Both ways keep other
 * people's private rows out by is_private. Credits stay numbers while they are added up and become
 * text at the very end.
 */
import type { SQLInputValue } from "node:sqlite";
import type {
  ChargeStatus,
  MemberUsageRecord,
  UsageDashboard,
  UsageEvent,
  UsageFigures,
  UsageScene,
} from "#protocol/api/billing.ts";
import type { Backend } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { isoTime } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { textOf } from "./amounts.ts";
import { daysBetween } from "./calendar.ts";
import { nameSessions } from "./sessionNames.ts";

/** Who looks at whose use. What somebody uses by a key of their own, nobody else ever sees. */
export interface Look {
  organizationId: string;
  userId: string;
  /**
   * True adds the rows of others that aren't private; false leaves only the viewer's own.
   */
  seesAll: boolean;
}

/**
 * Days are compared as text with usage_days.day, which is written in the time zone of the terms.
 */
export interface Period {
  from: string;
  to: string;
}

interface Sums {
  events: number;
  tokens: number;
  credits: number;
}

export async function usageOf(backend: Backend, look: Look, period: Period): Promise<UsageDashboard> {
  const { db, terms } = backend;
  const { organizationId, userId, seesAll } = look;
  const { from, to } = period;
  // Each day is its own query, so a model used on three days comes back as at least three rows,
  // which the groupings below add up. The flag is bound as 0 or 1 because node:sqlite takes no
  // booleans.
  const rows = await byDay(
    period,
    (day) =>
      db.all<Sums & { day: string; model_name: string; model: string; scene: UsageScene; meter_key: string }>`
        SELECT day, model_name, max(model_display_name) AS model, scene_key AS scene, meter_key,
          sum(events) AS events, sum(tokens) AS tokens, sum(credits) AS credits
        FROM usage_days WHERE organization_id = ${organizationId} AND day = ${day}
          AND (user_id = ${userId} OR (${Number(seesAll)} AND is_private = 0))
        GROUP BY model_name, scene_key, meter_key`,
  );
  // Groups the rows by one key, dearest first; groups of equal credits, such as those that cost
  // nothing, are ordered by their tokens.
  const by = <Key extends string>(key: (row: (typeof rows)[number]) => Key) =>
    [...Map.groupBy(rows, key)]
      .map(([name, of]) => ({ name, of, sum: sumOf(of) }))
      .sort((a, b) => b.sum.credits - a.sum.credits || b.sum.tokens - a.sum.tokens);
  // Looked up by date, so that by_day has an entry for every day of the period, with zeros where
  // nothing was used.
  const days = new Map(by((row) => row.day).map(({ name, sum }) => [name, sum]));
  return {
    scope: seesAll ? "organization" : "own",
    start_date: from,
    end_date: to,
    time_zone: terms.time_zone,
    ...figuresOf(sumOf(rows)),
    by_day: daysBetween(from, to).map((date) => ({ date, ...figuresOf(days.get(date) ?? NOTHING) })),
    by_model: by((row) => row.model_name).map(({ name, of, sum }) => ({
      model_name: name,
      model_display_name: of.at(-1)!.model,
      ...figuresOf(sum),
    })),
    by_scene: by((row) => row.scene).map(({ name, sum }) => ({ scene_key: name, ...figuresOf(sum) })),
    by_meter: by((row) => row.meter_key).map(({ name, sum }) => ({
      meter_key: name,
      quantity: sum.tokens,
      ...figuresOf(sum),
    })),
  };
}

/**
 * Takes no notice of seesAll: whoever calls this must have made sure that the viewer may see the
 * others. People without any use in the period don't appear.
 */
export async function memberUsage(
  { db }: Backend,
  { organizationId, userId }: Look,
  period: Period,
): Promise<MemberUsageRecord[]> {
  const rows = await byDay(
    period,
    (day) =>
      db.all<Sums & { user: string; meter_key: string }>`SELECT user_id AS user, meter_key,
          sum(events) AS events, sum(tokens) AS tokens, sum(credits) AS credits
        FROM usage_days WHERE organization_id = ${organizationId} AND day = ${day}
          AND (user_id = ${userId} OR is_private = 0)
        GROUP BY user_id, meter_key`,
  );
  const people = Map.groupBy(rows, ({ user }) => user);
  const profiles = namesIn(db, organizationId, [...people.keys()]);
  // The whole against which each share is measured. Shares are rounded to one decimal: 1 of 3
  // credits gives 333 after rounding, hence 33.3, so three equal shares add up to 99.9. Where
  // nothing cost credits, the share is 0 instead of a division by zero.
  const all = sumOf(rows).credits;
  return [...people]
    .map(([user, of]) => ({ user, of, sum: sumOf(of) }))
    .sort((a, b) => b.sum.credits - a.sum.credits || b.sum.tokens - a.sum.tokens)
    .map(({ user, of, sum }) => ({
      user_id: user,
      display_name: profiles.get(user)?.nickname ?? "",
      avatar: profiles.get(user)?.avatar ?? "",
      percentage: all > 0 ? Math.round((sum.credits / all) * 1000) / 10 : 0,
      ...figuresOf(sum),
      by_meter: [...Map.groupBy(of, ({ meter_key }) => meter_key)].map(([meter_key, days]) => {
        const { tokens, credits } = sumOf(days);
        return { meter_key, quantity: tokens, credits: textOf(credits) };
      }),
    }));
}

/** A large organisation's year takes half a second, in which others have their turns. */
async function byDay<Row>({ from, to }: Period, read: (day: string) => Row[]): Promise<Row[]> {
  const rows = new Array<Row>();
  await inSlices(
    (function* () {
      // Each yield ends one day's reading and is where others can get their turn. What is recorded
      // meanwhile still counts for days not yet read, but not for those already read.
      for (const day of daysBetween(from, to)) yield rows.push(...read(day));
    })(),
  );
  return rows;
}

/**
 * Fields left out don't narrow the list, and neither do empty strings. Times are checked against
 * undefined instead, so 0 is a real bound.
 */
export interface EventFilter {
  userId?: string | undefined;
  meterKey?: string | undefined;
  sceneKey?: string | undefined;
  search?: string | undefined;
  /** The time from which on events count, and that up to which they do. */
  after?: number | undefined;
  before?: number | undefined;
}

export interface EventRow {
  id: number;
  user_id: string;
  at: number;
  meter_key: string;
  scene_key: UsageScene;
  model_name: string;
  model_display_name: string;
  read_tokens: number;
  /**
   * Already contained in read_tokens, which is why quantity adds only read and written: 1,000
   * read, 800 of them cached, and 200 written make 1,200.
   */
  cached_tokens: number;
  written_tokens: number;
  is_estimated: number;
  credits: number;
  charge_status: ChargeStatus;
  session_id: string | null;
}

interface Stretch {
  limit: number;
  offset?: number;
  oldestFirst?: boolean;
}

export function findEvents(
  backend: Backend,
  look: Look,
  filter: EventFilter,
  { limit, offset = 0, oldestFirst = false }: Stretch,
): EventRow[] {
  const { text, values } = conditions(backend, look, filter);
  // The id settles the order of events with the same time; without it, neighbouring pages could
  // repeat or skip some of them.
  const order = oldestFirst ? "at, id" : "at DESC, id DESC";
  return backend.db.query<EventRow>({
    text: `SELECT * FROM usage_events WHERE ${text} ORDER BY ${order} LIMIT ? OFFSET ?`,
    values: [...values, limit, offset],
  });
}

/**
 * Shares its conditions with findEvents, so the count fits the pages as long as both get the same
 * look and filter.
 */
export function countEvents(backend: Backend, look: Look, filter: EventFilter): number {
  const { text, values } = conditions(backend, look, filter);
  const query = { text: `SELECT count(*) AS count FROM usage_events WHERE ${text}`, values };
  return backend.db.query<{ count: number }>(query)[0]!.count;
}

/**
 * Each piece carries its text together with its values, so the question marks and the values stay
 * in the same order however many pieces there are. findEvents relies on this when it appends limit
 * and offset.
 */
function conditions(backend: Backend, look: Look, filter: EventFilter) {
  const { organizationId, userId, seesAll } = look;
  // Somebody who sees only their own use gets just that, whatever person the filter names.
  const wanted = seesAll ? filter.userId : userId;
  const pieces: [text: string, ...values: SQLInputValue[]][] = [["organization_id = ?", organizationId]];
  if (wanted) pieces.push(["user_id = ?", wanted]);
  // Needed whenever the rows may be someone else's. Asking for another person leaves their rows
  // that aren't private; asking for nobody in particular leaves those of everyone, plus all of the
  // viewer's own. Asking for oneself needs no such condition.
  if (wanted !== userId) pieces.push(["(is_private = 0 OR user_id = ?)", userId]);
  if (filter.after !== undefined) pieces.push(["at >= ?", filter.after]);
  if (filter.before !== undefined) pieces.push(["at <= ?", filter.before]);
  if (filter.meterKey) pieces.push(["meter_key = ?", filter.meterKey]);
  if (filter.sceneKey) pieces.push(["scene_key = ?", filter.sceneKey]);
  if (filter.search) {
    // Names are matched here and passed on as one JSON value, so the query keeps its shape for any
    // number of people. If nobody matches, the empty list leaves the model's name to decide.
    const named = peopleCalled(backend, organizationId, filter.search);
    pieces.push([
      "(instr(lower(model_display_name), lower(?)) OR user_id IN (SELECT value FROM json_each(?)))",
      filter.search,
      JSON.stringify(named),
    ]);
  }
  return {
    text: pieces.map(([text]) => text).join(" AND "),
    values: pieces.flatMap(([, ...values]) => values),
  };
}

/** The people of these names, also those who have left: their use stays in the list. */
function peopleCalled({ db }: Backend, organizationId: string, search: string): string[] {
  return profilesIn(db, organizationId)
    .filter(({ nickname }) => nickname.toLowerCase().includes(search.toLowerCase()))
    .map(({ id }) => id);
}

/** Requests to models as a list shows them: the names of conversations to their owner alone. */
export function describeEvents(backend: Backend, look: Look, rows: EventRow[]): UsageEvent[] {
  const { organizationId, userId } = look;
  const profiles = namesIn(
    backend.db,
    organizationId,
    rows.map((row) => row.user_id),
  );
  // Only the viewer's own sessions are looked up, and the check is repeated for each row below, so
  // a session id on someone else's row never brings a name with it.
  const own = rows.flatMap((row) => (row.user_id === userId && row.session_id ? [row.session_id] : []));
  const tasks = nameSessions(backend, userId, own);
  return rows.map((row) => {
    // Stays undefined where the session has no name to be found; the row then goes out without
    // task_name and biz_id.
    const task = row.user_id === userId && row.session_id ? tasks.get(row.session_id) : undefined;
    return {
      id: String(row.id),
      user_id: row.user_id,
      display_name: profiles.get(row.user_id)?.nickname ?? "",
      meter_key: row.meter_key,
      scene_key: row.scene_key,
      quantity: row.read_tokens + row.written_tokens,
      amount: textOf(row.credits),
      charge_status: row.charge_status,
      is_estimated: Boolean(row.is_estimated),
      model_name: row.model_name,
      model_display_name: row.model_display_name,
      ...(task !== undefined && { task_name: task, biz_id: row.session_id! }),
      occurred_at: isoTime(row.at),
    };
  });
}

/**
 * Looks each person up once, however many rows they have. Those without a profile are missing from
 * the map, and callers show an empty name for them.
 */
export const namesIn = (db: Backend["db"], organizationId: string, userIds: string[]) =>
  new Map(profilesIn(db, organizationId, [...new Set(userIds)]).map((profile) => [profile.id, profile]));

const NOTHING: Sums = { events: 0, tokens: 0, credits: 0 };

/**
 * Gives zeros for no rows, and drops whatever else the rows carry, such as day or model.
 */
const sumOf = (rows: Sums[]): Sums => ({
  events: rows.reduce((sum, row) => sum + row.events, 0),
  tokens: rows.reduce((sum, row) => sum + row.tokens, 0),
  credits: rows.reduce((sum, row) => sum + row.credits, 0),
});

/**
 * Turns credits into text, so it belongs after all adding up: the results can't be summed again.
 */
const figuresOf = ({ events, tokens, credits }: Sums): UsageFigures => ({
  total_credits: textOf(credits),
  total_tokens: tokens,
  event_count: events,
});
