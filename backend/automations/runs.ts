import type { RunState } from "#protocol/api/chat.ts";
import type { TrackerRunStatus } from "#protocol/api/tracker.ts";
import { newId } from "#protocol/ids.ts";
import { insertSession } from "../chat/create.ts";
import { lastAnswerIn } from "../chat/messages.ts";
import { bringReport } from "../chat/reports.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import { HOUR, isoTime, MINUTE, SECOND } from "../core/time.ts";
import { askDevice, isOnLine } from "../devices/line.ts";
import { takeBackNotice, tellPerson } from "./notices.ts";
import {
  activeRun,
  findTracker,
  type RunRow,
  statusOf,
  tellChange,
  type TrackerRow,
  triggerOf,
} from "./records.ts";
import { isMissed, missedAt } from "#protocol/automations/schedule.ts";

/** Agents at work at the same time on one device, beside those whom its person has asked. */
const AT_ONCE = 2;
const BEGINS_WITHIN = MINUTE;
const STOPS_WITHIN = 20 * SECOND;
/** How long a run waits: nobody comes any more after that. */
const MOST_WAITING = 12 * HOUR;
const REPORT_LENGTH = 2_000;
const FAILURES_TO_PAUSE = 5;
/** Says nothing against the automation: the network, or the model's service, wasn't there, or a budget was used up. */
const NO_FAULT = new Set(["NETWORK_ERROR", "SERVER_ERROR", "RATE_LIMITED", "USAGE_LIMIT"]);

interface Place {
  userId: string;
  deviceId: string;
}

type WaitingRow = RunRow & { working_dir: string | null; workspace_name: string };

export type AutomationRuns = ReturnType<typeof createRuns>;

/** The runs of automations, from the moment they are due to what they report. */
export function createRuns(backend: Backend) {
  const { db, hooks, now } = backend;
  /** Orders on their way, by run. */
  const asked = new Map<string, Place>();
  /** Devices that are about to get what they may work on next. */
  const waiting = new Set<string>();
  let isEnded = false;

  hooks.on("runChanged", ({ sessionId, run }) => follow(sessionId, run));
  hooks.on("deviceOnLine", (place) => {
    // what began here and was never heard of again may have been lost with its host
    db.run`UPDATE tracker_runs SET status = 'pending' WHERE status = 'running' AND id IN (
      SELECT tracker_runs.id FROM tracker_runs JOIN chat_sessions ON chat_sessions.id = session_id
      JOIN workspaces ON workspaces.id = chat_sessions.workspace_id
      WHERE device_id = ${place.deviceId} AND tracker_runs.status = 'running' AND run_state IS NULL)`;
    sendAgain(place);
  });

  return {
    /** Puts a run into its device's line; `dueAt` is missing when somebody has begun it by hand. */
    begin(tracker: TrackerRow, { dueAt, material }: { dueAt?: string; material?: object } = {}): string {
      const id = newId(now());
      db.run`INSERT INTO tracker_runs (id, tracker_id, run_index, status, due_at, material, created_at)
        VALUES (${id}, ${tracker.id},
          (SELECT coalesce(max(run_index), 0) + 1 FROM tracker_runs WHERE tracker_id = ${tracker.id}), 'pending',
          ${dueAt ?? null}, ${material ? JSON.stringify(material) : null}, ${isoTime(now())})`;
      tellChange(backend, tracker, "run");
      db.afterCommit(() => {
        const place = placeOf(tracker);
        if (place) sendNext(place);
        else setStatus(id, "waiting_device");
      });
      return id;
    },

    /** Cancels a run. Fails while the device on which it works can't be reached. */
    async cancel(tracker: TrackerRow, run: RunRow): Promise<void> {
      const place = placeOfRun(run) ?? placeOf(tracker);
      const hasBegun = run.status === "running" || asked.has(run.id);
      if (hasBegun && run.session_id && place)
        await askDevice(
          backend,
          place,
          "automation.stop",
          { organization_id: tracker.organization_id, session_id: run.session_id, run_id: run.id },
          { within: STOPS_WITHIN },
        );
      end(run.id, "cancelled");
    },

    /**
     * Ends an automation's run now, whatever is at work. A device that can't be reached may still say how far it came.
     */
    async stop(tracker: TrackerRow): Promise<void> {
      const run = activeRun(backend, tracker.id);
      if (run) await this.cancel(tracker, run).catch(() => end(run.id, "cancelled"));
    },

    /** What nobody has sent yet goes no more. */
    drop(trackerId: string) {
      const run = activeRun(backend, trackerId);
      if (run && run.status !== "running") end(run.id, "cancelled");
    },

    end: () => void (isEnded = true),

    /** Looks from time to time for what waits too long or got no answer. */
    look() {
      const limit = isoTime(now() - MOST_WAITING);
      const forgotten = db.all<RunRow>`SELECT * FROM tracker_runs
        WHERE status = 'running' AND waiting_since < ${limit}`;
      for (const run of forgotten)
        // a device that is away is asked again with the next look
        void this.cancel(findTracker(backend, run.tracker_id)!, run).then(
          () => noteUnanswered(run),
          () => undefined,
        );
      const places = db.all<Place>`SELECT DISTINCT trackers.user_id AS userId, device_id AS deviceId
        FROM tracker_runs JOIN trackers ON trackers.id = tracker_id
        JOIN workspaces ON workspaces.id = trackers.workspace_id
        WHERE tracker_runs.status IN ('pending', 'waiting_device') AND device_id IS NOT NULL`;
      for (const place of places) if (isOnLine(backend, place)) sendAgain(place);
    },
  };

  function sendAgain(place: Place) {
    db.run`UPDATE tracker_runs SET status = 'pending' WHERE status = 'waiting_device' AND tracker_id IN (
      SELECT trackers.id FROM trackers JOIN workspaces ON workspaces.id = workspace_id
      WHERE trackers.user_id = ${place.userId} AND device_id = ${place.deviceId})`;
    sendNext(place);
  }

  /** Sends a device its next run, once for all that became due together. */
  function sendNext(place: Place) {
    const key = `${place.userId} ${place.deviceId}`;
    if (waiting.has(key)) return;
    waiting.add(key);
    setImmediate(() => {
      waiting.delete(key);
      if (!isEnded) sendOldest(place);
    });
  }

  /** Sends a device the oldest runs, as many as it may work on at once. */
  function sendOldest(place: Place) {
    const oldest = db.all<WaitingRow>`SELECT tracker_runs.*, working_dir, workspaces.name AS workspace_name
      FROM tracker_runs JOIN trackers ON trackers.id = tracker_id
      JOIN workspaces ON workspaces.id = trackers.workspace_id
      WHERE tracker_runs.status = 'pending' AND trackers.user_id = ${place.userId} AND device_id = ${place.deviceId}
      ORDER BY tracker_runs.created_at, tracker_runs.id LIMIT ${AT_ONCE + asked.size}`;
    for (const run of oldest) {
      if (asked.has(run.id)) continue;
      if (isOnLine(backend, place) && atWork(place) >= AT_ONCE) return;
      void send(place, run);
    }
  }

  function atWork({ deviceId }: Place): number {
    const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM tracker_runs
      JOIN trackers ON trackers.id = tracker_id JOIN workspaces ON workspaces.id = trackers.workspace_id
      WHERE tracker_runs.status = 'running' AND waiting_since IS NULL AND device_id = ${deviceId}`!;
    return count + [...asked.values()].filter((place) => place.deviceId === deviceId).length;
  }

  async function send(place: Place, run: WaitingRow) {
    const tracker = findTracker(backend, run.tracker_id)!;
    if (run.due_at && !run.session_id && isMissed(triggerOf(tracker), Date.parse(run.due_at), now())) {
      noteMissed(tracker, run);
      return sendNext(place);
    }
    if (!isOnLine(backend, place)) return void setStatus(run.id, "waiting_device");
    asked.set(run.id, place);
    try {
      const { agent_run_id } = await askDevice(backend, place, "automation.run", orderOf(tracker, run), {
        within: BEGINS_WITHIN,
      });
      // its agent may have been heard of before this answer
      db.run`UPDATE tracker_runs SET agent_run_id = ${agent_run_id} WHERE id = ${run.id} AND agent_run_id IS NULL`;
      setStatus(run.id, "running");
    } catch (error) {
      if (!(error instanceof ApiFailure)) throw error;
      const isAway = error.code === "DEVICE_OFFLINE" || error.code === "TASK_TIMEOUT";
      if (isAway) setStatus(run.id, "waiting_device");
      else end(run.id, "failed", { error: error.messageIn("en") });
    } finally {
      asked.delete(run.id);
    }
    sendNext(place);
  }

  function orderOf(tracker: TrackerRow, run: WaitingRow) {
    const { id: tracker_id, organization_id, instructions } = tracker;
    const [workspace_id, agent_id] = [tracker.workspace_id!, tracker.agent_id!];
    const session_id =
      run.session_id ??
      insertSession(backend, tracker.user_id, {
        organization_id,
        workspace_id,
        agent_id,
        tracker_run: { tracker_id, tracker_name: tracker.name, run_index: run.run_index },
      });
    db.run`UPDATE tracker_runs SET session_id = ${session_id} WHERE id = ${run.id}`;
    const last = db.get<{ started_at: string }>`SELECT started_at FROM tracker_runs
      WHERE tracker_id = ${tracker_id} AND run_index < ${run.run_index} AND started_at IS NOT NULL
      ORDER BY run_index DESC LIMIT 1`;
    const missed_at = missedAt(run.due_at, now());
    return {
      run_id: run.id,
      tracker_id,
      organization_id,
      session_id,
      workspace_id,
      workspace_name: run.workspace_name,
      working_dir: run.working_dir,
      agent_id,
      instructions,
      ...(last && { last_run_at: last.started_at }),
      ...(missed_at && { missed_at }),
      ...(run.material && { material: JSON.parse(run.material) as Record<string, unknown> }),
    };
  }

  /** Notes a run for which the device came too late, of an automation that wants nothing later. */
  function noteMissed(tracker: TrackerRow, run: RunRow) {
    db.run`DELETE FROM tracker_runs WHERE id = ${run.id}`;
    db.run`UPDATE trackers SET missed_count = missed_count + 1, last_missed_at = ${run.due_at}
      WHERE id = ${tracker.id}`;
    tellChange(backend, tracker, "run");
  }

  /** The person who comes back after a weekend hears why there is no result. */
  function noteUnanswered({ id, tracker_id, session_id: sessionId }: RunRow) {
    const changes = db.run`UPDATE tracker_runs SET error_class = 'UNANSWERED'
      WHERE id = ${id} AND status = 'cancelled'`;
    const tracker = findTracker(backend, tracker_id);
    if (!tracker || changes === 0) return;
    tellPerson(backend, tracker, "unanswered", { sessionId });
    tellChange(backend, tracker, "run");
  }

  /** Sets the status of a run that hasn't come to an end meanwhile. */
  function setStatus(runId: string, status: TrackerRunStatus) {
    const time = isoTime(now());
    const row = db.get<RunRow>`UPDATE tracker_runs SET status = ${status},
        started_at = coalesce(started_at, iif(${status} = 'running', ${time}, NULL))
      WHERE id = ${runId} AND status IN ('pending', 'waiting_device') AND status <> ${status} RETURNING *`;
    if (row) tellChange(backend, findTracker(backend, row.tracker_id)!, "run");
  }

  function end(runId: string, status: TrackerRunStatus, { error = null }: { error?: string | null } = {}) {
    const row = db.get<RunRow>`UPDATE tracker_runs SET status = ${status}, error = ${error},
        is_fault = ${Number(status === "failed")}, waiting_since = NULL, ended_at = ${isoTime(now())}
      WHERE id = ${runId} AND status IN ('pending', 'running', 'waiting_device') RETURNING *`;
    if (row) hasEnded(findTracker(backend, row.tracker_id)!, row);
  }

  /** What the device says of the agent's run. Whatever the person writes there later is another run. */
  function follow(sessionId: string, run: RunState) {
    const row = db.get<RunRow>`SELECT * FROM tracker_runs WHERE session_id = ${sessionId}
      AND coalesce(agent_run_id, ${run.run_id}) = ${run.run_id}`;
    if (!row) return;
    const tracker = findTracker(backend, row.tracker_id)!;
    const status = statusOf(run);
    const isWaiting = run.status === "waiting_user";
    const isEnd = status !== "running";
    const isFault = status === "failed" && run.status === "failed" && !NO_FAULT.has(run.error_class ?? "");
    const next: RunRow = {
      ...row,
      status,
      agent_run_id: run.run_id,
      waiting_since: isWaiting ? (row.waiting_since ?? isoTime(now())) : null,
      started_at: row.started_at ?? run.started_at ?? isoTime(now()),
      ended_at: isEnd ? (run.ended_at ?? isoTime(now())) : null,
      report: isEnd ? lastAnswerIn(backend, sessionId, REPORT_LENGTH) : null,
      error_class: classOf(run, row),
      is_fault: Number(isFault),
    };
    db.run`UPDATE tracker_runs SET status = ${next.status}, agent_run_id = ${next.agent_run_id},
      waiting_since = ${next.waiting_since}, started_at = ${next.started_at}, ended_at = ${next.ended_at},
      report = ${next.report}, error_class = ${next.error_class}, is_fault = ${next.is_fault}
      WHERE id = ${row.id}`;
    if (isEnd && row.status !== status) return hasEnded(tracker, next);
    if (isWaiting && !row.waiting_since) tellPerson(backend, tracker, "waiting", { sessionId });
    if (!isWaiting && row.waiting_since) takeBackNotice(backend, tracker);
    if (row.status !== status || isWaiting !== (row.waiting_since !== null))
      tellChange(backend, tracker, "run");
  }

  function hasEnded(tracker: TrackerRow, run: RunRow) {
    const { session_id: sessionId, status } = run;
    const mustPause = tracker.status === "active" && keepsFailing(tracker);
    if (mustPause)
      db.run`UPDATE trackers SET status = 'paused', next_run_at = NULL, updated_at = ${isoTime(now())}
        WHERE id = ${tracker.id}`;
    if (status !== "cancelled") tellConversation(tracker, run);
    if (status === "completed") tellPerson(backend, tracker, "completed", { sessionId, body: run.report });
    else if (status === "failed")
      tellPerson(backend, tracker, mustPause ? "paused" : "failed", { sessionId, body: run.error });
    else takeBackNotice(backend, tracker);
    tellChange(backend, tracker, mustPause ? "updated" : "run");
    const place = placeOf(tracker);
    if (place) db.afterCommit(() => sendNext(place));
  }

  /** Tells the conversation in which an automation was made what came of it: its person goes on there. */
  function tellConversation({ id, name, user_id, from_session_id }: TrackerRow, run: RunRow) {
    if (from_session_id)
      bringReport(backend, user_id, from_session_id, {
        tracker_id: id,
        tracker_name: name,
        session_id: run.session_id,
        has_failed: run.status === "failed",
        words: run.report ?? "",
      });
  }

  /** Whether an automation has kept failing since somebody has last switched it on. */
  function keepsFailing({ id, enabled_at }: TrackerRow): boolean {
    const { faults } = db.get<{ faults: number }>`SELECT coalesce(sum(is_fault), 0) AS faults FROM (
      SELECT is_fault FROM tracker_runs WHERE tracker_id = ${id} AND ended_at IS NOT NULL
        AND created_at >= ${enabled_at ?? ""} ORDER BY run_index DESC LIMIT ${FAILURES_TO_PAUSE})`!;
    return faults === FAILURES_TO_PAUSE;
  }

  /** Where a run's agent is at work, also once the workspace has gone on to another device. */
  function placeOfRun({ session_id }: RunRow): Place | undefined {
    return db.get<Place>`SELECT user_id AS userId, run_device_id AS deviceId FROM chat_sessions
      WHERE id = ${session_id} AND run_device_id IS NOT NULL`;
  }

  /** Where an automation's workspace works; nothing while that has no device. */
  function placeOf({ user_id: userId, workspace_id }: TrackerRow): Place | null {
    const row = db.get<{
      device_id: string | null;
    }>`SELECT device_id FROM workspaces WHERE id = ${workspace_id}`;
    return row?.device_id ? { userId, deviceId: row.device_id } : null;
  }
}

/** The class of a run's failure. What ended since nobody came for it stays so when its device says it, too. */
function classOf(run: RunState, before: RunRow): string | null {
  const status = statusOf(run);
  if (status === "cancelled") return before.error_class;
  if (status !== "failed") return null;
  return run.status === "failed" ? (run.error_class ?? null) : "INTERRUPTED";
}
