import type { Context } from "hono";
import { z } from "zod";
import { isOfNoList } from "#protocol/api/chat.ts";
import { TRACKER, type TrackerStatus } from "#protocol/api/tracker.ts";
import { newId } from "#protocol/ids.ts";
import { readAgent } from "../agents/records.ts";
import { deleteSession } from "../chat/deletion.ts";
import { readSession } from "../chat/records.ts";
import { requireOwnSession } from "../chat/rights.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { startClock } from "./clock.ts";
import { automationFailure } from "./failures.ts";
import { takeBackNotice } from "./notices.ts";
import {
  activeRun,
  editionOf,
  findTracker,
  listRuns,
  ownTracker,
  recordOf,
  runOf,
  type RunRow,
  tellChange,
  type TrackerRow,
  triggerOf,
} from "./records.ts";
import { createRuns } from "./runs.ts";
import { firstTime, problemIn, type Trigger } from "#protocol/automations/schedule.ts";
import { AUTOMATION_MIGRATIONS } from "./schema.ts";

const PAGE_SIZE = 200;
const RUNS_SHOWN = 100;
const MAX_MATERIAL_LENGTH = 64 * 1024;

const id = z.string().min(1).max(200);
const isShort = (value: object) => JSON.stringify(value).length <= MAX_MATERIAL_LENGTH;
const fields = {
  name: z.string().trim().min(1).max(200),
  description: z.string().trim().max(2_000),
  trigger_type: z.enum(["manual", "cron", "interval", "at"]),
  trigger_config: z.record(z.string(), z.unknown()).refine(isShort),
  skill_params: z.object({ instructions: z.string().trim().min(1).max(20_000) }),
  agent_id: id,
  workspace_id: id,
};

const requests = {
  list: z.object({
    organization_id: id,
    space_id: id.optional(),
    page: z.coerce.number().int().min(1).default(1),
    page_size: z.coerce.number().int().min(1).max(500).default(PAGE_SIZE),
  }),
  place: z.object({ organization_id: id, space_id: id }),
  create: z.object({
    ...fields,
    description: fields.description.default(""),
    trigger_type: fields.trigger_type.default("manual"),
    trigger_config: fields.trigger_config.default({}),
    workspace_id: id.optional(),
    activate_on_create: z.boolean().default(false),
    intent_snapshot: z.record(z.string(), z.unknown()).refine(isShort).optional(),
    from_session_id: id.optional(),
  }),
  update: z.object({ ...fields, expected_edition: z.string().max(200) }).partial(),
  trigger: z.object({ trigger_context: z.record(z.string(), z.unknown()).refine(isShort).optional() }),
};

/** What agents do by themselves, at set times. An automation belongs to one person, in one of their workspaces. */
export const automations: BackendPart = (backend) => {
  const { api, db, hooks, sessions, now } = backend;
  db.migrate("automations", AUTOMATION_MIGRATIONS);
  const runs = createRuns(backend);
  const clock = startClock(backend, runs);

  api.get(TRACKER.LIST, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const {
      organization_id: organizationId,
      space_id: spaceId = null,
      page,
      page_size,
    } = readQuery(c, requests.list);
    requireRole(backend, organizationId, userId);
    // whoever looks sees what has begun by now
    await clock.look();
    const all = db.all<TrackerRow>`SELECT * FROM trackers WHERE user_id = ${userId}
      AND organization_id = ${organizationId} AND (${spaceId} IS NULL OR workspace_id = ${spaceId})
      ORDER BY created_at DESC, id DESC`;
    const shown = all.slice((page - 1) * page_size, page * page_size);
    return answer<typeof TRACKER.LIST>(c, {
      events: shown.map((row) => recordOf(backend, row)),
      total: all.length,
      page,
      page_size,
      has_more: all.length > page * page_size,
    });
  });

  api.post("/tracker/events", async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const place = readQuery(c, requests.place);
    const request = await readBody(c, requests.create);
    const { organization_id } = place;
    requireRole(backend, organization_id, userId);
    const workspace_id = request.workspace_id ?? place.space_id;
    requirePlace(userId, { organization_id, workspace_id, agent_id: request.agent_id });
    const from = request.from_session_id ? listedSession(userId, request.from_session_id) : null;
    const trigger = readTrigger(request.trigger_type, request.trigger_config);
    const [trackerId, time] = [newId(now()), isoTime(now())];
    db.transaction(() => {
      db.run`INSERT INTO trackers (id, organization_id, user_id, workspace_id, agent_id, name, description, status,
          trigger_type, schedule_config, instructions, intent_snapshot, from_session_id, created_at, updated_at)
        VALUES (${trackerId}, ${organization_id}, ${userId}, ${workspace_id}, ${request.agent_id}, ${request.name},
          ${request.description}, 'draft', ${trigger.type}, ${JSON.stringify(trigger.config)},
          ${request.skill_params.instructions}, ${JSON.stringify(request.intent_snapshot ?? null)},
          ${from}, ${time}, ${time})`;
      const tracker = findTracker(backend, trackerId)!;
      if (request.activate_on_create) enable(tracker);
      tellChange(backend, tracker, "created");
    });
    return answer(c, current(trackerId));
  });

  api.get(route(TRACKER.DETAIL, "id"), (c) => {
    const { tracker } = admit(c);
    return answer<typeof TRACKER.DETAIL>(c, recordOf(backend, tracker));
  });

  api.put(route(TRACKER.UPDATE, "id"), async (c) => {
    const request = await readBody(c, requests.update);
    const { userId, tracker } = admitStanding(c);
    const { expected_edition: expected } = request;
    if (expected !== undefined && expected !== editionOf(tracker)) throw failure("VERSION_CONFLICT");
    const next = {
      ...tracker,
      ...request,
      instructions: request.skill_params?.instructions ?? tracker.instructions,
    };
    requirePlace(userId, next);
    const trigger =
      request.trigger_type && request.trigger_config
        ? readTrigger(request.trigger_type, request.trigger_config)
        : triggerOf(tracker);
    const isOtherTime = timesOf(trigger) !== timesOf(triggerOf(tracker));
    db.transaction(() => {
      db.run`UPDATE trackers SET name = ${next.name}, description = ${next.description},
        agent_id = ${next.agent_id}, workspace_id = ${next.workspace_id}, instructions = ${next.instructions},
        trigger_type = ${trigger.type}, schedule_config = ${JSON.stringify(trigger.config)},
        updated_at = ${isoTime(now())} WHERE id = ${tracker.id}`;
      if (!isOtherTime) return;
      db.run`UPDATE trackers SET missed_count = 0, last_missed_at = NULL WHERE id = ${tracker.id}`;
      // what has ended begins anew with another time
      if (tracker.status === "active" || tracker.status === "disabled")
        enable(findTracker(backend, tracker.id)!);
    });
    tellChange(backend, tracker, "updated");
    return answer<typeof TRACKER.UPDATE>(c, current(tracker.id));
  });

  api.delete(route(TRACKER.DELETE, "id"), async (c) => {
    const { tracker } = admit(c);
    setStatus(tracker, "archived");
    clock.changed();
    await runs.stop(tracker);
    if (sessionsOf(tracker).length === 0) remove(tracker);
    return answer<typeof TRACKER.DELETE>(c);
  });

  api.delete(route(TRACKER.DELETE_HISTORY, "id"), async (c) => {
    const { userId, tracker } = admit(c);
    if (tracker.status !== "archived") throw failure("NOT_FOUND");
    await runs.stop(tracker);
    for (const sessionId of sessionsOf(tracker))
      deleteSession(backend, userId, readSession(backend, sessionId));
    remove(tracker);
    return answer<typeof TRACKER.DELETE_HISTORY>(c);
  });

  for (const action of [TRACKER.ACTIVATE, TRACKER.RESUME])
    api.post(route(action, "id"), (c) => {
      const { userId, tracker } = admitStanding(c);
      requirePlace(userId, tracker);
      enable(tracker);
      tellChange(backend, tracker, "updated");
      return answer<typeof TRACKER.ACTIVATE>(c, current(tracker.id));
    });

  api.post(route(TRACKER.PAUSE, "id"), (c) => {
    const { tracker } = admitStanding(c);
    // what was due and waits for its device doesn't begin any more, what somebody has begun by hand does
    if (activeRun(backend, tracker.id)?.due_at) runs.drop(tracker.id);
    setStatus(tracker, "paused");
    return answer<typeof TRACKER.PAUSE>(c, current(tracker.id));
  });

  api.post(route(TRACKER.TRIGGER, "id"), async (c) => {
    const { trigger_context: material } = await readBody(c, requests.trigger);
    const { userId, tracker } = admitStanding(c);
    requirePlace(userId, tracker);
    if (activeRun(backend, tracker.id)) throw automationFailure("ALREADY_RUNNING");
    const runId = runs.begin(tracker, material ? { material } : {});
    return answer<typeof TRACKER.TRIGGER>(c, runOf(backend, findRun(tracker, runId)));
  });

  api.get(route(TRACKER.RUNS, "id"), (c) => {
    const { tracker } = admit(c);
    const listed = listRuns(backend, tracker.id, RUNS_SHOWN);
    return answer<typeof TRACKER.RUNS>(c, { runs: listed.map((run) => runOf(backend, run)) });
  });

  api.post(route(TRACKER.CANCEL_RUN, "id", "runId"), async (c) => {
    const { tracker } = admit(c);
    const runId = pathId(c, "runId");
    await runs.cancel(tracker, findRun(tracker, runId));
    return answer<typeof TRACKER.CANCEL_RUN>(c, runOf(backend, findRun(tracker, runId)));
  });

  // a person switches them on again, where they still want them
  hooks.on("agentResting", ({ agentId }) =>
    pauseAll(db.all<TrackerRow>`SELECT * FROM trackers WHERE agent_id = ${agentId}`),
  );
  hooks.on("agentGone", ({ agentId }) =>
    pauseAll(db.all<TrackerRow>`SELECT * FROM trackers WHERE agent_id = ${agentId}`),
  );
  hooks.on("spaceGone", ({ spaceId }) =>
    pauseAll(db.all<TrackerRow>`SELECT * FROM trackers WHERE workspace_id = ${spaceId}`),
  );
  hooks.on("memberGone", ({ organizationId, userId }) =>
    pauseAll(
      db.all<TrackerRow>`SELECT * FROM trackers WHERE organization_id = ${organizationId} AND user_id = ${userId}`,
    ),
  );

  return () => {
    clock.end();
    runs.end();
  };

  function admit(c: Context) {
    const { userId } = sessions.signedIn(c.req);
    return { userId, tracker: ownTracker(backend, userId, pathId(c, "id")) };
  }

  /** The person's automation, unless it is archived: then only its history is left. */
  function admitStanding(c: Context) {
    const admitted = admit(c);
    if (admitted.tracker.status === "archived") throw failure("NOT_FOUND");
    return admitted;
  }

  function sessionsOf({ id: trackerId }: TrackerRow): string[] {
    const rows = db.all<{ session_id: string }>`SELECT session_id FROM tracker_runs
      WHERE tracker_id = ${trackerId} AND session_id IS NOT NULL`;
    return rows.map(({ session_id }) => session_id);
  }

  function remove(tracker: TrackerRow) {
    takeBackNotice(backend, tracker);
    db.run`DELETE FROM trackers WHERE id = ${tracker.id}`;
    tellChange(backend, tracker, "deleted");
  }

  function findRun(tracker: TrackerRow, runId: string): RunRow {
    const run = db.get<RunRow>`SELECT * FROM tracker_runs WHERE id = ${runId} AND tracker_id = ${tracker.id}`;
    if (!run) throw failure("NOT_FOUND");
    return run;
  }

  function current(trackerId: string) {
    clock.changed();
    return recordOf(backend, findTracker(backend, trackerId)!);
  }

  function requirePlace(
    userId: string,
    {
      organization_id,
      workspace_id,
      agent_id,
    }: Pick<TrackerRow, "organization_id" | "workspace_id" | "agent_id">,
  ) {
    if (!workspace_id || !agent_id) throw automationFailure("NO_WORKSPACE");
    const isThere = db.get`SELECT 1 FROM workspaces
      WHERE id = ${workspace_id} AND organization_id = ${organization_id}`;
    if (!isThere || !ownsWorkspace(backend, userId, workspace_id)) throw failure("NOT_FOUND");
    const agent = readAgent(backend, userId, agent_id);
    if (agent.organization_id !== organization_id) throw failure("NOT_FOUND");
    if (!agent.is_active) throw automationFailure("AGENT_RESTS");
  }

  /** The conversation to be told; nothing where its person wouldn't find what is told there. */
  function listedSession(userId: string, sessionId: string): string | null {
    requireOwnSession(backend, userId, sessionId);
    return isOfNoList(readSession(backend, sessionId)) ? null : sessionId;
  }

  /** Switches an automation on. From now on it begins by itself, and what went wrong before doesn't count. */
  function enable(tracker: TrackerRow) {
    const trigger = triggerOf(tracker);
    const next = firstTime(trigger, now());
    if (next === null && trigger.type !== "manual") throw automationFailure("TIME_PASSED");
    db.run`UPDATE trackers SET status = 'active', next_run_at = ${next && isoTime(next)},
      enabled_at = ${isoTime(now())}, updated_at = ${isoTime(now())} WHERE id = ${tracker.id}`;
  }

  function setStatus(tracker: TrackerRow, status: TrackerStatus) {
    db.run`UPDATE trackers SET status = ${status}, next_run_at = NULL, updated_at = ${isoTime(now())}
      WHERE id = ${tracker.id}`;
    tellChange(backend, tracker, "updated");
  }

  function pauseAll(rows: TrackerRow[]) {
    for (const tracker of rows) {
      runs.drop(tracker.id);
      if (tracker.status === "active") setStatus(tracker, "paused");
      else tellChange(backend, tracker, "updated");
    }
  }
};

/** The times of an automation, whatever happens to those that are missed. */
const timesOf = ({ type, config: { catchup_policy: _policy, ...times } }: Trigger): string =>
  JSON.stringify([type, times]);

/** Reads a trigger. What the server itself keeps there begins with "_". */
function readTrigger(type: string, given: Record<string, unknown>): Trigger {
  const config = Object.fromEntries(Object.entries(given).filter(([name]) => !name.startsWith("_")));
  const problem = problemIn({ type, config });
  if (problem) throw automationFailure(problem === "often" ? "TOO_OFTEN" : "SCHEDULE_INVALID");
  return { type, config };
}
