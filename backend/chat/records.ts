import type { AgentMode } from "#protocol/agent/operations.ts";
import type { ChatSession, RunState, SessionReadState } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime, MINUTE } from "../core/time.ts";
import { failure } from "../core/failure.ts";
import { GROUP_SESSION } from "./create.ts";

interface SessionRow {
  id: string;
  organization_id: string;
  user_id: string;
  workspace_id: string;
  agent_id: string | null;
  draft_message_id: string | null;
  title: string;
  title_is_default: number;
  title_generation_status: ChatSession["title_generation_status"] & string;
  status: ChatSession["status"];
  is_pinned: number;
  agent_mode: AgentMode;
  current_model_id: string | null;
  context_tier_id: string | null;
  model_param_overrides: string | null;
  target_device_id: string | null;
  run_state: string | null;
  latest_completed_run: string | null;
  read_run_sequence: number;
  read_terminal_revision: number;
  read_at: string | null;
  revision: number;
  message_count: number;
  last_message_id: string | null;
  last_message_at: string | null;
  last_message_preview: string | null;
  created_at: string;
  rollback_state: string | null;
  forked_from_id: string | null;
  fork_point_message_id: string | null;
  fork_count: number;
  tracker_run: string | null;
  imported_from: string | null;
  task_run: string | null;
  /** The project of the session's workspace. */
  project_id: string | null;
}

/** Reads a session. Whoever calls this has made sure that it may be read. */
export function readSession({ db }: Pick<Backend, "db">, sessionId: string): ChatSession {
  const row = db.get<SessionRow>`SELECT *,
      (SELECT count(*) FROM chat_sessions AS forks WHERE forks.forked_from_id = chat_sessions.id) AS fork_count,
      (SELECT project_id FROM workspaces WHERE workspaces.id = workspace_id) AS project_id
    FROM chat_sessions WHERE id = ${sessionId}`;
  if (!row) throw failure("NOT_FOUND");
  return sessionOf(row);
}

interface ListQuery {
  organizationId?: string | undefined;
  spaceId?: string | undefined;
  status?: ChatSession["status"] | undefined;
  before?: string | undefined;
  /** How many sessions of each workspace to list, the newest ones; without it, of all together. */
  perWorkspace?: number;
  /** Whether sessions in use come along that are pinned and older than the newest of their workspace. */
  withPinned?: boolean;
  /** Whether sessions come along that automations have begun. */
  withAutomated?: boolean;
  limit: number;
}

/**
 * A session is made for its first message. Where that never came, as after a reload at the wrong moment, nobody finds
 * anything in it; the next try with the same draft gets it again.
 */
const FIRST_MESSAGE_WITHIN = 10 * MINUTE;

/** The user's own sessions, those with the newest message first. */
export function listSessions(
  { db, now }: Pick<Backend, "db" | "now">,
  userId: string,
  query: ListQuery,
): ChatSession[] {
  const { organizationId = null, spaceId = null, status = null, before = null } = query;
  return db.all<SessionRow>`
    WITH own AS (
      SELECT chat_sessions.id, coalesce(last_message_at, created_at) AS active_at, row_number() OVER (
        PARTITION BY workspace_id ORDER BY coalesce(last_message_at, created_at) DESC, chat_sessions.id DESC) AS place
      FROM chat_sessions JOIN members USING (organization_id, user_id)
      WHERE user_id = ${userId}
        AND (${organizationId} IS NULL OR organization_id = ${organizationId})
        AND (${spaceId} IS NULL
          OR workspace_id IN (SELECT id FROM workspaces WHERE ${spaceId} IN (id, project_id)))
        AND (${status} IS NULL OR status = ${status})
        AND (tracker_run IS NULL OR ${Number(query.withAutomated ?? false)})
        AND (draft_message_id IS NULL OR draft_message_id NOT GLOB ${`${GROUP_SESSION}*`})
        AND (message_count > 0 OR run_state IS NOT NULL OR created_at > ${isoTime(now() - FIRST_MESSAGE_WITHIN)})
    )
    SELECT chat_sessions.*,
      (SELECT count(*) FROM chat_sessions AS forks WHERE forks.forked_from_id = chat_sessions.id) AS fork_count,
      (SELECT project_id FROM workspaces WHERE workspaces.id = workspace_id) AS project_id
    FROM own JOIN chat_sessions USING (id)
    WHERE (${before} IS NULL OR (active_at, id) < (SELECT coalesce(last_message_at, created_at), id
      FROM chat_sessions WHERE id = ${before} AND user_id = ${userId}))
      AND (place <= ${query.perWorkspace ?? Number.MAX_SAFE_INTEGER}
        OR (${Number(query.withPinned ?? false)} AND is_pinned AND status = 'active'))
    ORDER BY active_at DESC, id DESC LIMIT ${query.limit}`.map(sessionOf);
}

/** The user's own conversations with one agent, the newest first, each with the name of its workspace. */
export function listAgentSessions(
  { db }: Pick<Backend, "db">,
  userId: string,
  agentId: string,
  limit: number,
): (ChatSession & { space_name: string | null })[] {
  return db.all<SessionRow & { space_name: string | null }>`
    SELECT chat_sessions.*, 0 AS fork_count, workspaces.name AS space_name,
      workspaces.project_id
    FROM chat_sessions LEFT JOIN workspaces ON workspaces.id = workspace_id
    WHERE chat_sessions.user_id = ${userId} AND chat_sessions.agent_id = ${agentId} AND message_count > 0
    ORDER BY coalesce(last_message_at, chat_sessions.created_at) DESC, chat_sessions.id DESC LIMIT ${limit}`.map(
    (row) => ({ ...sessionOf(row), space_name: row.space_name }),
  );
}

function sessionOf(row: SessionRow): ChatSession {
  const read_state = readStateOf(row);
  return {
    id: row.id,
    title: row.title,
    title_is_default: Boolean(row.title_is_default),
    title_generation_status: row.title_generation_status,
    last_message_preview: row.last_message_preview,
    status: row.status,
    is_pinned: Boolean(row.is_pinned),
    organization_id: row.organization_id,
    space_id: row.project_id ?? row.workspace_id,
    workspace_id: row.workspace_id,
    project_id: row.project_id,
    agent_id: row.agent_id,
    agent_mode: row.agent_mode,
    current_model_id: row.current_model_id,
    context_tier_id: row.context_tier_id,
    model_param_overrides: row.model_param_overrides && JSON.parse(row.model_param_overrides),
    target_device_id: row.target_device_id,
    run_state: row.run_state && JSON.parse(row.run_state),
    read_state,
    has_unread_reply: isUnread(read_state),
    message_count: row.message_count,
    last_message_at: row.last_message_at,
    last_message_id: row.last_message_id,
    revision: row.revision,
    created_at: row.created_at,
    rollback_state: row.rollback_state && JSON.parse(row.rollback_state),
    forked_from_id: row.forked_from_id,
    fork_point_message_id: row.fork_point_message_id,
    fork_count: row.fork_count,
    ...(row.tracker_run && { tracker_run: JSON.parse(row.tracker_run) }),
    ...(row.draft_message_id?.startsWith(GROUP_SESSION) && { is_of_group: true }),
    ...(row.task_run && { task_run: JSON.parse(row.task_run) }),
    ...(row.imported_from && { imported_from: JSON.parse(row.imported_from) }),
  };
}

/** A session without what no list shows: in one of thousands, that costs more than all else. */
export function briefly(session: ChatSession): ChatSession {
  const { last_message_preview: _, title_generation_status: __, project_id, ...rest } = session;
  const { fork_point_message_id: ___, ...others } = rest;
  const shown = { ...others, ...(project_id && { project_id }) };
  if (!session.run_state) return shown;
  const { run_id, sequence, revision, status, queue_depth, state_changed_at } = session.run_state;
  return { ...shown, run_state: { run_id, sequence, revision, status, queue_depth, state_changed_at } };
}

function readStateOf(row: SessionRow): SessionReadState {
  const completed = row.latest_completed_run && (JSON.parse(row.latest_completed_run) as RunState);
  return {
    last_read_run_sequence: row.read_run_sequence,
    last_read_terminal_revision: row.read_terminal_revision,
    read_at: row.read_at,
    latest_completed_run_id: completed ? completed.run_id : null,
    latest_completed_run_sequence: completed ? completed.sequence : null,
    latest_completed_terminal_revision: completed ? completed.revision : null,
  };
}

function isUnread(state: SessionReadState): boolean {
  const { latest_completed_run_sequence: sequence, latest_completed_terminal_revision: revision } = state;
  if (sequence === null || revision === null) return false;
  if (sequence !== state.last_read_run_sequence) return sequence > state.last_read_run_sequence;
  return revision > state.last_read_terminal_revision;
}

/** What somebody's own conversations are called, by their ids. */
export const titlesOf = ({ db }: Pick<Backend, "db">, userId: string, ids: string[]): Map<string, string> =>
  new Map(
    db.all<{ id: string; title: string }>`SELECT id, title FROM chat_sessions WHERE user_id = ${userId}
      AND id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`.map(({ id, title }) => [id, title]),
  );
