import { randomUUID } from "node:crypto";
import type {
  SpaceCheckpoint,
  SpaceCheckpointDetail,
  SpaceCheckpointPage,
  SpaceCheckpointRequest,
} from "#protocol/api/checkpoint.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { requireOwnSession } from "./rights.ts";

interface Row {
  id: string;
  workspace_id: string;
  device_id: string | null;
  record: string;
  created_at: string;
}

const DEFAULT_PAGE = 20;

/** Notes that a workspace's folder was kept; the states themselves lie on the device that made them. */
export function addCheckpoint(
  backend: Pick<Backend, "db" | "now">,
  { userId, deviceId = null }: { userId: string; deviceId?: string | null | undefined },
  request: SpaceCheckpointRequest,
): SpaceCheckpoint {
  const { db, now } = backend;
  const { space_id: spaceId, anchor_session_id: sessionId = null } = request;
  requireWorkspace(backend, userId, spaceId);
  if (sessionId) requireOwnSession(backend, userId, sessionId);
  const id = randomUUID();
  const record = JSON.stringify({ trigger: "agent_turn_done", ...request });
  db.run`INSERT INTO space_checkpoints (id, workspace_id, session_id, user_id, device_id, record, created_at)
    VALUES (${id}, ${spaceId}, ${sessionId}, ${userId}, ${deviceId}, ${record}, ${isoTime(now())})`;
  return checkpointOf(db.get<Row>`SELECT * FROM space_checkpoints WHERE id = ${id}`!);
}

export function listCheckpoints(
  backend: Pick<Backend, "db">,
  userId: string,
  spaceId: string,
  { limit = DEFAULT_PAGE, offset = 0 }: { limit?: number | undefined; offset?: number | undefined },
): SpaceCheckpointPage {
  const { db } = backend;
  requireWorkspace(backend, userId, spaceId);
  const rows = db.all<Row>`SELECT * FROM space_checkpoints WHERE workspace_id = ${spaceId}
    ORDER BY created_at DESC, rowid DESC LIMIT ${limit} OFFSET ${offset}`;
  const { total } = db.get<{ total: number }>`SELECT count(*) AS total FROM space_checkpoints
    WHERE workspace_id = ${spaceId}`!;
  return { data: rows.map(checkpointOf), total };
}

/** What a turn did to files, with the messages of that turn as far as they still stand. */
export function readCheckpoint(
  backend: Pick<Backend, "db">,
  userId: string,
  id: string,
): SpaceCheckpointDetail {
  const { db } = backend;
  const row = db.get<Row>`SELECT * FROM space_checkpoints WHERE id = ${id}`;
  if (!row || !ownsWorkspace(backend, userId, row.workspace_id)) throw failure("NOT_FOUND");
  const checkpoint = checkpointOf(row);
  const { anchor_session_id: sessionId = null, agent_run_id: runId = null } = checkpoint;
  const messages = db.all<{
    id: string;
    role: string;
  }>`SELECT id, message ->> 'role' AS role FROM chat_messages
    WHERE session_id = ${sessionId} AND run_id = ${runId} AND rewind_id IS NULL ORDER BY position`;
  return {
    ...checkpoint,
    context: {
      agent_run_id: runId,
      user_message_id: messages.find(({ role }) => role === "user")?.id ?? null,
      assistant_message_id: messages.findLast(({ role }) => role === "assistant")?.id ?? null,
    },
  };
}

const checkpointOf = ({ id, device_id, record, created_at }: Row): SpaceCheckpoint => ({
  ...JSON.parse(record),
  id,
  device_id,
  created_at,
});

function requireWorkspace(backend: Pick<Backend, "db">, userId: string, spaceId: string) {
  if (!ownsWorkspace(backend, userId, spaceId)) throw failure("NOT_FOUND");
}
