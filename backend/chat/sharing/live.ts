import { applySharedTaskLiveEvent, EMPTY_SHARED_TASK } from "#protocol/agent/sharedTask.ts";
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import type { RunState } from "#protocol/api/chat.ts";
import { collaborationTopic, type SessionShareEvents } from "#protocol/api/sessionShare.ts";
import type { Backend } from "../../core/backend.ts";
import type { ShareRow } from "./schema.ts";

interface LiveEvent {
  type: string;
  payload: Record<string, unknown>;
}

/** Messages of a run that are looked at for its last steps. */
const LAST_MESSAGES = 6;

/** How far the task's last run is, for the colleague's card; `tellRunLive` goes on from there. */
export function liveOf({ db }: Pick<Backend, "db">, sessionId: string) {
  const row = db.get<{
    run_state: string | null;
  }>`SELECT run_state FROM chat_sessions WHERE id = ${sessionId}`;
  if (!row?.run_state) return EMPTY_SHARED_TASK;
  const run = JSON.parse(row.run_state) as RunState;
  const messages = db.all<{ message: string }>`SELECT message FROM chat_messages
    WHERE session_id = ${sessionId} AND run_id = ${run.run_id} AND rewind_id IS NULL
    ORDER BY +position DESC LIMIT ${LAST_MESSAGES}`.toReversed();
  const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM chat_messages
    WHERE session_id = ${sessionId} AND run_id = ${run.run_id} AND rewind_id IS NULL
      AND message ->> 'role' = 'assistant' AND coalesce(message ->> 'message_kind', 'llm') = 'llm'`!;
  const events = messages.flatMap(({ message }) => stepsIn(JSON.parse(message)));
  const live = [...events, runEvent(run)].reduce(applySharedTaskLiveEvent, EMPTY_SHARED_TASK);
  return { ...live, step_count: count };
}

/** Tells the cards that follow a task right now of its run. Whoever looks later reads `liveOf`. */
export function tellRunLive(backend: Backend, sessionId: string, run: RunState) {
  tell(backend, sessionId, () => [runEvent(run)]);
}

/** Tells of a message before it is stored: what it says beyond the one that stands. */
export function tellMessageLive(backend: Backend, sessionId: string, message: StoredMessage) {
  tell(backend, sessionId, () => {
    const row = backend.db.get<{ message: string }>`SELECT message FROM chat_messages
      WHERE session_id = ${sessionId} AND id = ${message.id}`;
    const before = row && (JSON.parse(row.message) as StoredMessage);
    const known = new Set(before ? stepsIn(before).map(keyOf) : []);
    const { role, message_kind, agent_run_id: run_id } = message;
    const committed = { type: "agent.stream.message_committed", payload: { role, message_kind, run_id } };
    const steps = stepsIn(message).filter((event) => !known.has(keyOf(event)));
    return before ? steps : [...steps, committed];
  });
}

function tell(backend: Backend, sessionId: string, make: () => LiveEvent[]) {
  const shares = backend.db.all<ShareRow>`SELECT * FROM session_shares
    WHERE session_id = ${sessionId} AND status = 'active'`;
  if (shares.length === 0) return;
  for (const event of make())
    for (const share of shares)
      backend.events.publish({
        type: "session.collaboration.live",
        payload: {
          collaboration_id: share.id,
          event,
        } satisfies SessionShareEvents["session.collaboration.live"],
        audience: { topic: collaborationTopic(share) },
        isPassing: true,
      });
}

const runEvent = ({
  run_id,
  status,
  started_at,
  state_changed_at,
  ended_at,
  stop_reason,
}: RunState): LiveEvent => ({
  type: "chat.session.run_state.updated",
  payload: { run_state: { run_id, status, started_at, state_changed_at, ended_at, stop_reason } },
});

/** Which steps began and ended, without what they were about. */
const stepsIn = ({ content_blocks_json: blocks = [] }: StoredMessage): LiveEvent[] =>
  blocks.flatMap((block) => {
    const shown = isBlock(block, "tool_use")
      ? { type: block.type, id: block.id, name: block.name }
      : isBlock(block, "tool_result")
        ? { type: block.type, tool_use_id: block.tool_use_id, is_error: block.is_error }
        : undefined;
    return shown ? [{ type: "agent.stream.content_block_start", payload: { block: shown } }] : [];
  });

const keyOf = ({ payload }: LiveEvent) => JSON.stringify(payload);
