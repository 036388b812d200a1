import type { Context } from "hono";
import { z } from "zod";
import { type CallElsewhere, CALLS_ELSEWHERE, type StreamBatch } from "#protocol/agent/elsewhere.ts";
import type { Asker as Colleague } from "#protocol/agent/operations.ts";
import { CHAT, isActiveRun } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure, failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { SECOND } from "../core/time.ts";
import { deviceFailure } from "../devices/failures.ts";
import { askDevice, isOnLine } from "../devices/line.ts";
import { chatFailure } from "./failures.ts";
import { homeOf } from "./home.ts";
import { readSession } from "./records.ts";
import type { Asker } from "./rewinds.ts";
import { requireOwnSession } from "./rights.ts";
import { leaveRun } from "./runs.ts";
import { callOfGuest } from "./sharing/guestCalls.ts";
import { passStream, requireReader } from "./sharing/guests.ts";

/** How large a call may be: a message with what it points to, and a piece of an answer. */
const MAX_CALL_BYTES = 8 * 1024 * 1024;
/** How long a device is waited for, until it has stopped its agent, or has a message safely on its disk. */
const PATIENCE = 10 * SECOND;
const STOP_PATIENCE = 5 * SECOND;
/** How long a call may take for which files are put back, or read. */
const FILES_PATIENCE = 60 * SECOND;
const ABOUT_FILES: readonly CallElsewhere["kind"][] = [
  "preview_rewind",
  "read_file_change",
  "read_turn_changes",
  "rewind",
  "undo_rewind",
  "fork",
];
/** How long a claim holds, until the run's first report. */
const CLAIM_HOLDS = 10 * SECOND;

const id = z.string().min(1).max(200);
const requests = {
  // the host that does it judges what stands in it
  call: z.object({
    kind: z.enum(CALLS_ELSEWHERE),
    input: z.looseObject({}),
    share_id: id.optional(),
  }),
  message: z.looseObject({ session_id: id, message: z.string(), options: z.looseObject({}) }),
  stream: z.object({ watcher: id, number: z.number().int().min(1), messages: z.array(z.looseObject({})) }),
  claim: z.object({ run_id: id, begins_itself: z.boolean().default(false) }),
};

interface Surroundings {
  admit(c: Context): Asker;
  tellRunState(userId: string, sessionId: string): void;
}

/**
 * An agent works on one device at a time, and its person may sit at another: what they do there goes to the device that
 * works, and what it tells comes back.
 */
export function serveOtherDevices(backend: Backend, { admit, tellRunState }: Surroundings): void {
  const { api, db, gateway, now, sessions } = backend;
  /** Devices that are about to let an agent work, by session. */
  const claims = new Map<string, { runId: string; deviceId: string | undefined; at: number }>();

  backend.hooks.on("deviceOnLine", (device) => void withdraw(device).catch(console.error));

  backend.hooks.on("workspaceMoved", ({ workspaceId, userId, deviceId }) =>
    db.afterCommit(() => {
      const input = { session_ids: conversationsIn(workspaceId, userId) };
      const last = { userId, deviceId };
      askDevice(backend, last, "chat.follow_workspace", input, { within: PATIENCE }).catch((error) => {
        if (!isAway(error)) console.error(error);
      });
    }),
  );

  api.post(route(CHAT.REMOTE, "id"), async (c) => {
    const { share_id, ...call } = await readBody(c, requests.call, MAX_CALL_BYTES);
    if (!share_id)
      return answer<typeof CHAT.REMOTE>(c, await pass(admit(c), call as unknown as CallElsewhere));
    const { userId } = sessions.signedIn(c.req);
    const share = requireReader(backend, userId, pathId(c, "id"), share_id);
    if (!share) throw failure("NOT_FOUND");
    const { asker, call: allowed } = callOfGuest(backend, share, call);
    const owner = { userId: share.owner_id, sessionId: share.session_id };
    return answer<typeof CHAT.REMOTE>(c, await pass(owner, allowed, asker));
  });

  gateway.answer("chat.send_message", async ({ who: { userId }, payload }) => {
    const request = requests.message.safeParse(payload);
    if (!request.success) throw failure("VALIDATION_ERROR");
    const { session_id: sessionId, ...input } = request.data;
    requireOwnSession(backend, userId, sessionId);
    const call = { kind: "start", input } as unknown as CallElsewhere;
    return (await pass({ userId, sessionId }, call)) as Record<string, unknown>;
  });

  api.post(route(CHAT.STREAM, "id"), async (c) => {
    const batch = (await readBody(c, requests.stream)) as unknown as StreamBatch;
    const { sessionId } = admit(c);
    passStream(backend, sessionId, batch);
    return answer<typeof CHAT.STREAM>(c);
  });

  api.post(route(CHAT.CLAIM, "id"), async (c) => {
    const { run_id: runId, begins_itself: beginsItself } = await readBody(c, requests.claim);
    const { userId, deviceId, sessionId } = admit(c);
    const home = homeOf(backend, sessionId);
    if (beginsItself && home && home !== deviceId) throw chatFailure("RUNS_ELSEWHERE");
    const isThere = (other: string | null | undefined) =>
      Boolean(other) && other !== deviceId && isOnLine(backend, { userId, deviceId: other! });
    const claim = claims.get(sessionId);
    // once it has begun, the run speaks for itself
    const isOpen = claim !== undefined && readSession(backend, sessionId).run_state?.run_id !== claim.runId;
    const isClaimed = isOpen && now() - claim.at < CLAIM_HOLDS && isThere(claim.deviceId);
    const working = workingDevice(sessionId);
    if (isClaimed || isThere(working)) throw chatFailure("RUNS_ELSEWHERE");
    // a device that nobody can reach holds up nobody
    if (working && working !== deviceId) leave(userId, sessionId);
    claims.set(sessionId, { runId, deviceId, at: now() });
    for (const [key, { at }] of claims) if (now() - at >= CLAIM_HOLDS) claims.delete(key);
    return answer<typeof CHAT.CLAIM>(c);
  });

  api.post(route(CHAT.TAKE_OVER, "id"), async (c) => {
    const { userId, sessionId } = admit(c);
    const deviceId = workingDevice(sessionId);
    const call: CallElsewhere = { kind: "abort", input: { entirely: true } };
    if (deviceId) await order({ userId, sessionId }, deviceId, call, STOP_PATIENCE).catch(unlessAway);
    claims.delete(sessionId);
    leave(userId, sessionId);
    return answer<typeof CHAT.TAKE_OVER>(c);
  });

  api.get(route(CHAT.LEFT_WORK, "id"), async (c) =>
    answer<typeof CHAT.LEFT_WORK>(c, await askAboutLeftWork(c, false)),
  );
  api.delete(route(CHAT.END_LEFT_WORK, "id"), async (c) =>
    answer<typeof CHAT.END_LEFT_WORK>(c, await askAboutLeftWork(c, true)),
  );

  async function askAboutLeftWork(c: Context, ends: boolean): Promise<{ names: string[] }> {
    const { userId } = sessions.signedIn(c.req);
    const workspaceId = pathId(c, "id");
    const workspace = db.get<{ device_id: string | null }>`SELECT device_id FROM workspaces
      WHERE id = ${workspaceId} AND user_id = ${userId}`;
    if (!workspace) throw failure("NOT_FOUND");
    const { device_id: deviceId } = workspace;
    if (!deviceId || !isOnLine(backend, { userId, deviceId })) return { names: [] };
    const input = { session_ids: conversationsIn(workspaceId, userId), ends };
    return askDevice(backend, { userId, deviceId }, "chat.left_work", input, { within: PATIENCE });
  }

  function conversationsIn(workspaceId: string, userId: string): string[] {
    return db.all<{ id: string }>`SELECT id FROM chat_sessions
      WHERE workspace_id = ${workspaceId} AND user_id = ${userId}`.map(({ id }) => id);
  }

  function leave(userId: string, sessionId: string) {
    if (db.transaction(() => leaveRun(backend, sessionId))) tellRunState(userId, sessionId);
  }

  /**
   * Passes a call to another device. What concerns a run goes to where it is; a new one begins where the session's
   * files are.
   */
  async function pass(who: Asker, call: CallElsewhere, asker?: Colleague): Promise<unknown> {
    const { sessionId } = who;
    const deviceId = (call.kind !== "start" && workingDevice(sessionId)) || homeOf(backend, sessionId);
    if (!deviceId) throw deviceFailure("DEVICE_OFFLINE");
    const patience = ABOUT_FILES.includes(call.kind) ? FILES_PATIENCE : PATIENCE;
    try {
      const placed = call.kind === "start" ? toFolder(sessionId, call) : call;
      return await order(who, deviceId, placed, patience, asker);
    } catch (error) {
      const isWithdrawn = call.kind === "cancel_queued" && codeOf(error) === "DEVICE_OFFLINE";
      const runId = isWithdrawn && id.safeParse(call.input.runId).data;
      if (runId)
        db.run`INSERT OR IGNORE INTO chat_withdrawn (session_id, run_id, device_id)
          VALUES (${sessionId}, ${runId}, ${deviceId})`;
      throw error;
    }
  }

  /** What has waited names the folder of the device from which the workspace has come. */
  function toFolder(sessionId: string, call: CallElsewhere & { kind: "start" }): CallElsewhere {
    const folder = db.get<{ working_dir: string | null }>`SELECT working_dir FROM workspaces
      WHERE id = (SELECT workspace_id FROM chat_sessions WHERE id = ${sessionId})`?.working_dir;
    const options = { ...call.input.options, ...(folder && { workingDir: folder }) };
    return { ...call, input: { ...call.input, options } };
  }

  /** The person has these words back since the device was last heard of. */
  async function withdraw({ userId, deviceId }: { userId: string; deviceId: string }) {
    const rows = db.all<{ session_id: string; run_id: string }>`SELECT session_id, run_id FROM chat_withdrawn
      WHERE device_id = ${deviceId}`;
    for (const { session_id: sessionId, run_id: runId } of rows) {
      const call: CallElsewhere = { kind: "cancel_queued", input: { runId } };
      try {
        await order({ userId, sessionId }, deviceId, call, PATIENCE);
      } catch (error) {
        if (isAway(error)) return;
      }
      db.run`DELETE FROM chat_withdrawn WHERE session_id = ${sessionId} AND run_id = ${runId}`;
    }
  }

  function order(
    { userId, sessionId }: Asker,
    deviceId: string,
    call: CallElsewhere,
    within: number,
    asker?: Colleague,
  ) {
    const { organization_id, model_param_overrides: overrides = null } = readSession(backend, sessionId);
    const input = { organization_id, session_id: sessionId, overrides, call, ...(asker && { asker }) };
    return askDevice(backend, { userId, deviceId }, "chat.call", input, { within });
  }

  function workingDevice(sessionId: string): string | null {
    const row = db.get<{ run_device_id: string | null }>`SELECT run_device_id FROM chat_sessions
      WHERE id = ${sessionId}`;
    const { run_state: run } = readSession(backend, sessionId);
    return run && isActiveRun(run) ? (row?.run_device_id ?? null) : null;
  }
}

const codeOf = (error: unknown) => (error instanceof ApiFailure ? error.code : "");
const isAway = (error: unknown) => ["DEVICE_OFFLINE", "TASK_TIMEOUT"].includes(codeOf(error));

function unlessAway(error: unknown) {
  if (!isAway(error)) throw error;
}
