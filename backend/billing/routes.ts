/*
 * Puts the billing part together: it runs the migrations, registers the routes of its neighbours
 * and serves the reports on usage itself. A report request first passes admission, which settles
 * whose use may be seen, then has its query turned into a period or filter, and goes on to the
 * usage or export functions. One orders object is shared by the plan routes, the order routes and
 * the bookkeeping, and one limiter by the exports. What billing returns stops the work that it has
 * started in the background.
 */
import type { Context } from "hono";
import { z } from "zod";
import { BILLING_ORGANIZATION, USAGE_SCENES } from "#protocol/api/billing.ts";
import { languageFrom } from "#protocol/language.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, languageOf, readQuery, route } from "../core/http.ts";
import { createLimiter } from "../core/limiter.ts";
import { isTimeZone } from "../core/terms.ts";
import { DAY, every, HOUR } from "../core/time.ts";
import { admit } from "../organizations/rights.ts";
import { budgetRoutes } from "./budgetRoutes.ts";
import { addDays, dayAt } from "./calendar.ts";
import { csv, exportEvents, exportMembers } from "./exports.ts";
import { forgetOldEvents } from "./forget.ts";
import { keepBooks } from "./keepBooks.ts";
import { orderRoutes } from "./orderRoutes.ts";
import { createOrders } from "./orders/orders.ts";
import { planRoutes } from "./planRoutes.ts";
import { BILLING_MIGRATIONS } from "./schema.ts";
import { serviceRoutes } from "./services.ts";
import {
  countEvents,
  describeEvents,
  findEvents,
  type Look,
  memberUsage,
  type Period,
  usageOf,
} from "./usage.ts";
import { walletRoutes } from "./walletRoutes.ts";

/**
 * Counted with both ends, so a whole leap year still fits.
 */
const MOST_DAYS = 366;
/**
 * Per person, and for the exports of events and members together; walletRoutes is handed the same
 * limiter.
 */
const EXPORTS_AN_HOUR = 5;

/**
 * Stays text in the form YYYY-MM-DD, which is why checked can compare two dates with plain
 * operators.
 */
const date = z.iso.date();
/**
 * A time needs Z or an offset, so it names one moment wherever it was written; it becomes
 * milliseconds, the unit of the events' at column.
 */
const time = z.iso.datetime({ offset: true }).transform((text) => Date.parse(text));
const filter = {
  user_id: z.string().optional(),
  meter_key: z.string().optional(),
  scene_key: z.enum(USAGE_SCENES).optional(),
  search: z.string().trim().max(200).optional(),
};

/**
 * Values in a query arrive as text, hence the coercion to numbers before the limits are checked.
 */
const requests = {
  period: z.object({
    days: z.coerce.number().int().min(1).max(MOST_DAYS).default(30),
    start_date: date.optional(),
    end_date: date.optional(),
  }),
  summary: z.object({
    days: z.coerce.number().int().min(1).max(MOST_DAYS).default(30),
    event_limit: z.coerce.number().int().min(1).max(100).default(20),
  }),
  events: z.object({
    ...filter,
    limit: z.coerce.number().int().min(1).max(100).default(20),
    offset: z.coerce.number().int().min(0).default(0),
    occurred_after: time.optional(),
    occurred_before: time.optional(),
    order_by: z.enum(["occurred_at", "-occurred_at"]).default("-occurred_at"),
  }),
  exportEvents: z.object({
    ...filter,
    start_date: date,
    end_date: date,
    timezone: z.string().refine(isTimeZone).optional(),
  }),
  exportMembers: z.object({ start_date: date, end_date: date }),
};

/** What people use, how much of it they may, and what it costs. */
export const billing: BackendPart = (backend) => {
  const { api, db, now, terms } = backend;
  // Comes first, so that the tables are there before any route or the bookkeeping uses them.
  db.migrate("billing", BILLING_MIGRATIONS);
  budgetRoutes(backend);
  serviceRoutes(backend);
  const exports = createLimiter(EXPORTS_AN_HOUR, HOUR, now);
  const orders = createOrders(backend);
  planRoutes(backend, orders);
  orderRoutes(backend, orders);
  walletRoutes(backend, exports);
  const endBooks = keepBooks(backend, orders);

  api.get(route(BILLING_ORGANIZATION.USAGE_DASHBOARD, "id"), async (c) =>
    answer<typeof BILLING_ORGANIZATION.USAGE_DASHBOARD>(c, await usageOf(backend, lookOf(c), periodOf(c))),
  );

  api.get(route(BILLING_ORGANIZATION.MEMBER_USAGE, "id"), async (c) =>
    answer<typeof BILLING_ORGANIZATION.MEMBER_USAGE>(
      c,
      await memberUsage(backend, managerOf(c), periodOf(c)),
    ),
  );

  api.get(route(BILLING_ORGANIZATION.USAGE_EVENTS, "id"), (c) => {
    const look = lookOf(c);
    const { limit, offset, order_by, occurred_after, occurred_before, ...wanted } = readQuery(
      c,
      requests.events,
    );
    // The list and the total get the same filter, so total counts all matching events and not just
    // the page cut out by limit and offset.
    const filter = { ...filterOf(wanted), after: occurred_after, before: occurred_before };
    const rows = findEvents(backend, look, filter, {
      limit,
      offset,
      oldestFirst: order_by === "occurred_at",
    });
    return answer<typeof BILLING_ORGANIZATION.USAGE_EVENTS>(c, {
      events: describeEvents(backend, look, rows),
      total: countEvents(backend, look, filter),
    });
  });

  api.get(route(BILLING_ORGANIZATION.USAGE_EXPORT, "id"), async (c) => {
    const look = lookOf(c);
    const { start_date, end_date, timezone, ...wanted } = readQuery(c, requests.exportEvents);
    const period = { ...checked(start_date, end_date), timeZone: timezone ?? terms.time_zone };
    // Taken only after the query and its period have passed, so a mistyped date doesn't use up one
    // of the hour's exports.
    exports.take(look.userId);
    const text = await exportEvents(
      backend,
      look,
      { ...period, ...filterOf(wanted) },
      languageFrom(languageOf(c)),
    );
    return csv(c, text);
  });

  api.get(route(BILLING_ORGANIZATION.MEMBER_USAGE_EXPORT, "id"), async (c) => {
    const look = managerOf(c);
    const { start_date, end_date } = readQuery(c, requests.exportMembers);
    const period = checked(start_date, end_date);
    exports.take(look.userId);
    return csv(c, await exportMembers(backend, look, period, languageFrom(languageOf(c))));
  });

  api.get(route(BILLING_ORGANIZATION.SUMMARY, "id"), async (c) => {
    const look = lookOf(c);
    const { days, event_limit } = readQuery(c, requests.summary);
    const to = dayAt(now(), terms.time_zone).date;
    // Both ends count, hence 1 - days: with days 7 and today the 30th, from is six days back, the
    // 24th.
    const { total_credits, total_tokens, event_count } = await usageOf(backend, look, {
      from: addDays(to, 1 - days),
      to,
    });
    // The empty filter leaves the days out, so the newest events may be older than the period that
    // the totals cover.
    const recent = describeEvents(backend, look, findEvents(backend, look, {}, { limit: event_limit }));
    return answer<typeof BILLING_ORGANIZATION.SUMMARY>(c, {
      total_credits,
      total_tokens,
      event_count,
      recent_events: recent,
    });
  });

  // Nobody awaits this promise, so a failure is caught and logged here instead of becoming an
  // unhandled rejection; the next turn tries again.
  const endForgetting = every(DAY / 2, () => void forgetOldEvents(backend).catch(console.error));
  return () => {
    endForgetting();
    endBooks();
  };

  /** Owner and admins see everybody's use, others their own. */
  function lookOf(c: Context): Look {
    const { id, userId, role } = admit(backend, c);
    return { organizationId: id, userId, seesAll: role === "owner" || role === "admin" };
  }

  // Only for those whom admit accepts as admin, so seeing everybody's use needs no further look at
  // the role.
  function managerOf(c: Context): Look {
    const { id, userId } = admit(backend, c, "admin");
    return { organizationId: id, userId, seesAll: true };
  }

  // The end defaults to today in the installation's time zone. Without a start, days are counted
  // back from the end, whichever end that is; with a start, days has no effect.
  function periodOf(c: Context): Period {
    const { days, start_date, end_date } = readQuery(c, requests.period);
    const today = dayAt(now(), terms.time_zone).date;
    const to = end_date ?? today;
    return checked(start_date ?? addDays(to, 1 - days), to);
  }
};

/**
 * Both dates belong to the period, so the same date twice is one day. With 366 days at most, the
 * last date allowed is 365 days after from; the 366th day after it is refused, as is an end before
 * the start.
 */
function checked(from: string, to: string): Period {
  if (from > to || to >= addDays(from, MOST_DAYS))
    throw failure("VALIDATION_ERROR", { data: { problem: `a period has 1 to ${MOST_DAYS} days` } });
  return { from, to };
}

/**
 * Turns the query's names into those that the usage functions take; a filter that wasn't given
 * stays undefined.
 */
const filterOf = ({ user_id, meter_key, scene_key, search }: z.infer<z.ZodObject<typeof filter>>) => ({
  userId: user_id,
  meterKey: meter_key,
  sceneKey: scene_key,
  search,
});
