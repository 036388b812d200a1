import type { Context } from "hono";
import { z } from "zod";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { AGENT_MODES } from "#protocol/agent/operations.ts";
import {
  type SessionContextPayload,
  ACTIVE_RUN_STATUSES,
  CHAT,
  ENDED_RUN_STATUSES,
  type ChatGatewayEvents,
  type MessageChangeAnswer,
  type SessionModel,
} from "#protocol/api/chat.ts";
import { defaultAgentOf, readAgent } from "../agents/records.ts";
import { nameSessionsBy } from "../billing/sessionNames.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { requireModel } from "../llm/models.ts";
import { workspaceIn } from "../projects/records.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { findAgentRun, readSegment, workOf } from "./agentRuns.ts";
import { insertSession } from "./create.ts";
import { deleteSession } from "./deletion.ts";
import { serveOtherDevices } from "./elsewhere.ts";
import { deleteMessage, openInteractions, putMessage, readMessages } from "./messages.ts";
import { briefly, listSessions, readSession, titlesOf } from "./records.ts";
import { isOwnSession, requireOwnSession } from "./rights.ts";
import { isLeft, markRead, putRunState, readAnswerOf, writeOffRuns } from "./runs.ts";
import { CHAT_MIGRATIONS } from "./schema.ts";
import {
  messagesForGuests,
  questionsForGuests,
  requireReader,
  sessionForGuests,
  tellGuestsRewound,
} from "./sharing/guests.ts";
import { dropGivenFiles, keepGivenFiles } from "./givenFiles.ts";
import { tellMessageLive } from "./sharing/live.ts";
import { serveShares } from "./sharing/routes.ts";
import { tellMessages, tellSessionChanged } from "./tellSession.ts";
import { addTimeline } from "./timeline.ts";
import { forgetPendingTitles, forgetTitleOfNothing, generateTitle, publishTitle } from "./title.ts";

/** How large a message may be, with the results of many tools and pictures in it. */
const MAX_MESSAGE_BYTES = 32 * 1024 * 1024;
const MAX_CONTEXT_LENGTH = 256 * 1024;
const MAX_OVERRIDES_LENGTH = 32 * 1024;
const PER_WORKSPACE = 50;
const MAX_SESSIONS = 10_000;

const id = z.string().min(1).max(200);
const time = z.iso.datetime({ offset: true });
const count = z.number().int().min(0);
const status = z.enum(["active", "archived"]);
const limit = z.coerce.number().int().min(1).max(500).optional();
/** The choices for the session's model, also those that the person last made for other ones. */
const overrides = z
  .looseObject({
    reasoning_effort: z.string().optional(),
    thinking_mode: z.string().optional(),
    performance_profile: z.string().optional(),
  })
  .refine((value) => JSON.stringify(value).length <= MAX_OVERRIDES_LENGTH);

const requests = {
  list: z.object({
    organization_id: id.optional(),
    space_id: id.optional(),
    status: status.optional(),
    limit,
    before: id.optional(),
    include_tracker_runs: z.stringbool().optional(),
  }),
  create: z.object({
    organization_id: id,
    agent_id: id.nullish(),
    model_id: id.nullish(),
    workspace_id: id,
    target_device_id: id.nullish(),
    draft_message_id: id.optional(),
    imported_from: z
      .object({
        source: id,
        source_session_id: z.string().min(1).max(4096),
        title: z.string().trim().min(1).max(500),
        device_id: z.string().max(200),
      })
      .optional(),
  }),
  standing: z.object({ session_ids: z.array(id).max(10_000) }),
  update: z.object({
    title: z.string().trim().min(1).max(500).optional(),
    status: status.optional(),
    agent_id: id.optional(),
    agent_mode: z.enum(AGENT_MODES).optional(),
    is_pinned: z.boolean().optional(),
  }),
  title: z.object({
    user_message: z.string(),
    force: z.boolean().optional(),
    modelId: id.optional(),
  }),
  read: z.object({ run_sequence: count, terminal_revision: count }),
  messages: z.object({
    limit,
    before: id.optional(),
    around: id.optional(),
    offset: z.coerce.number().int().min(0).optional(),
  }),
  segment: z.object({
    around_message_id: id,
    before: z.coerce.number().int().min(0).max(50).default(3),
    after: z.coerce.number().int().min(0).max(50).default(2),
  }),
  message: z.looseObject({
    id,
    role: z.enum(["user", "assistant", "system"]),
    created_at: time,
    content: z.string().optional(),
    content_blocks_json: z.array(z.looseObject({ type: z.string() })).optional(),
    metadata: z
      .looseObject({
        hitl: z
          .looseObject({
            kind: z.string(),
            request_key: z.string(),
            status: z.string(),
            payload: z.record(z.string(), z.unknown()),
            expires_at: z.number().optional(),
          })
          .optional(),
      })
      .optional(),
  }),
  runState: z.object({
    run_id: id,
    sequence: count,
    revision: count,
    status: z.enum([...ACTIVE_RUN_STATUSES, ...ENDED_RUN_STATUSES]),
    queue_depth: count,
    state_changed_at: time,
    started_at: time.nullish(),
    ended_at: time.nullish(),
    stop_reason: z.string().nullish(),
    error_class: z.string().nullish(),
    waiting_interaction_id: z.string().nullish(),
  }),
  context: z
    .record(z.string(), z.unknown())
    .refine((value) => JSON.stringify(value).length <= MAX_CONTEXT_LENGTH),
  model: z.object({
    model_id: id,
    context_tier_id: id.optional(),
    model_param_overrides: overrides.nullish(),
  }),
  contextTier: z.object({ context_tier_id: id.nullable() }),
  modelParams: z.object({ model_param_overrides: overrides.nullable() }),
};

/** Conversations with agents: the host that runs them writes, all devices of their owner read. */
export const chat: BackendPart = (backend) => {
  const { api, db, events, gateway, hooks, sessions } = backend;
  db.migrate("chat", CHAT_MIGRATIONS);
  nameSessionsBy(backend, (userId, ids) => titlesOf(backend, userId, ids));
  forgetPendingTitles(db);
  gateway.judgeTopics("agent.session", ({ userId }, sessionId) => isOwnSession(backend, userId, sessionId));
  backend.resources.workOf = (userId, runs) => workOf(backend, userId, runs);

  api.get(CHAT.SESSIONS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { limit = PER_WORKSPACE, ...query } = readQuery(c, requests.list);
    // a workspace's list begins with all that is pinned, however old
    const isListsBegin = query.space_id && query.status === "active" && !query.before;
    const list = listSessions(backend, userId, {
      organizationId: query.organization_id,
      spaceId: query.space_id,
      status: query.status,
      before: query.before,
      withAutomated: query.include_tracker_runs ?? false,
      ...(isListsBegin ? { perWorkspace: limit, withPinned: true, limit: MAX_SESSIONS } : { limit }),
    });
    return answer<typeof CHAT.SESSIONS>(c, { sessions: list });
  });

  api.get(CHAT.ALL_SESSIONS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId, status } = readQuery(c, requests.list);
    const newest = { perWorkspace: PER_WORKSPACE, withPinned: true, limit: MAX_SESSIONS };
    const query = { organizationId, status, ...newest };
    return answer<typeof CHAT.ALL_SESSIONS>(c, {
      sessions: listSessions(backend, userId, query).map(briefly),
    });
  });

  api.post(CHAT.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { draft_message_id: _, ...request } = await readBody(c, requests.create);
    return answer<typeof CHAT.CREATE>(c, readSession(backend, create(userId, request)));
  });

  api.post(CHAT.QUICK_START, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    const sessionId = db.transaction(() => findByDraft(userId, request) ?? create(userId, request));
    return answer<typeof CHAT.QUICK_START>(c, readSession(backend, sessionId));
  });

  api.post(CHAT.STANDING, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { session_ids } = await readBody(c, requests.standing);
    const standing = session_ids.filter((sessionId) => isOwnSession(backend, userId, sessionId));
    return answer<typeof CHAT.STANDING>(c, { session_ids: standing });
  });

  api.get(route(CHAT.SESSION, "id"), (c) => {
    const { sessionId, share } = admitReader(c);
    return answer<typeof CHAT.SESSION>(
      c,
      share ? sessionForGuests(backend, sessionId) : readSession(backend, sessionId),
    );
  });

  api.put(route(CHAT.UPDATE, "id"), async (c) => {
    const changes = await readBody(c, requests.update);
    const { userId, sessionId } = admit(c);
    const session = readSession(backend, sessionId);
    if (changes.agent_id) requireAgentOf(userId, session.organization_id, changes.agent_id);
    const { agent_id = null, agent_mode = "agent", is_pinned, status } = { ...session, ...changes };
    db.run`UPDATE chat_sessions SET agent_id = ${agent_id}, agent_mode = ${agent_mode},
      is_pinned = ${Number(is_pinned)}, status = ${status} WHERE id = ${sessionId}`;
    if (changes.title) {
      db.run`UPDATE chat_sessions SET title = ${changes.title}, title_is_default = 0,
        title_generation_status = NULL WHERE id = ${sessionId}`;
      publishTitle(backend, userId, sessionId);
    }
    tellSessionChanged(backend, userId, session, "updated");
    return answer<typeof CHAT.UPDATE>(c, readSession(backend, sessionId));
  });

  api.delete(route(CHAT.DELETE, "id"), (c) => {
    const { userId, sessionId } = admit(c);
    deleteSession(backend, userId, readSession(backend, sessionId));
    return answer<typeof CHAT.DELETE>(c);
  });

  api.post(route(CHAT.GENERATE_TITLE, "id"), async (c) => {
    const request = await readBody(c, requests.title);
    const { userId, sessionId } = admit(c);
    return answer<typeof CHAT.GENERATE_TITLE>(c, generateTitle(backend, userId, sessionId, request));
  });

  api.put(route(CHAT.READ, "id"), async (c) => {
    const position = await readBody(c, requests.read);
    const { userId, sessionId } = admit(c);
    if (markRead(backend, sessionId, position))
      tellSessionChanged(backend, userId, readSession(backend, sessionId), "updated");
    return answer<typeof CHAT.READ>(c, readAnswerOf(backend, sessionId));
  });

  api.get(route(CHAT.MESSAGES, "id"), (c) => {
    const query = readQuery(c, requests.messages);
    const { sessionId, share } = admitReader(c);
    if (share) return answer<typeof CHAT.MESSAGES>(c, messagesForGuests(backend, sessionId, query));
    return answer<typeof CHAT.MESSAGES>(c, {
      ...readMessages(backend, sessionId, query),
      show_per_message_cost: backend.terms.models.length > 0,
    });
  });

  api.get(route(CHAT.CONVERSATION_SEGMENT, "id"), (c) => {
    const { around_message_id: around, before, after } = readQuery(c, requests.segment);
    const { sessionId } = admit(c);
    return answer<typeof CHAT.CONVERSATION_SEGMENT>(
      c,
      readSegment(backend, sessionId, { around, before, after }),
    );
  });

  api.get(route(CHAT.AGENT_RUN, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof CHAT.AGENT_RUN>(c, findAgentRun(backend, userId, pathId(c, "id")));
  });

  api.put(route(CHAT.PUT_MESSAGE, "id", "messageId"), async (c) => {
    const message = await readBody(c, requests.message, MAX_MESSAGE_BYTES);
    if (message.id !== pathId(c, "messageId")) throw failure("VALIDATION_ERROR");
    const change = (sessionId: string) => {
      tellMessageLive(backend, sessionId, message as StoredMessage);
      return db.transaction(() => {
        keepGivenFiles(backend, sessions.signedIn(c.req).userId, sessionId, message as StoredMessage);
        return putMessage(backend, sessionId, message as StoredMessage);
      });
    };
    return answer<typeof CHAT.PUT_MESSAGE>(c, changeMessages(c, change));
  });

  api.delete(route(CHAT.DELETE_MESSAGE, "id", "messageId"), (c) => {
    const change = (sessionId: string) => deleteMessage(backend, sessionId, pathId(c, "messageId"));
    const changed = changeMessages(c, change);
    const { userId, sessionId } = admit(c);
    if (forgetTitleOfNothing(backend, sessionId)) publishTitle(backend, userId, sessionId);
    return answer<typeof CHAT.DELETE_MESSAGE>(c, changed);
  });

  api.put(route(CHAT.RUN_STATE, "id"), async (c) => {
    const state = await readBody(c, requests.runState);
    const { userId, sessionId, deviceId = null } = admit(c);
    if (putRunState(backend, sessionId, state, deviceId)) tellRunState(userId, sessionId);
    const { run_state, status } = readSession(backend, sessionId);
    const isOver = isLeft(backend, sessionId, state.run_id);
    return answer<typeof CHAT.RUN_STATE>(c, {
      run_state: run_state!,
      status,
      ...(isOver && { is_taken_over: true }),
    });
  });

  api.get(route(CHAT.PENDING_INTERACTIONS, "id"), (c) => {
    const { sessionId, share } = admitReader(c);
    const interactions = (share ? questionsForGuests : openInteractions)(backend, sessionId);
    return answer<typeof CHAT.PENDING_INTERACTIONS>(c, { interactions });
  });

  api.get(route(CHAT.CONTEXT, "id"), (c) => {
    const { sessionId } = admit(c);
    return answer<typeof CHAT.CONTEXT>(c, contextOf(sessionId));
  });

  api.put(route(CHAT.PUT_CONTEXT, "id"), async (c) => {
    const context = await readBody(c, requests.context);
    const { sessionId } = admit(c);
    const { group_runtime } = contextOf(sessionId);
    const next = JSON.stringify({ ...(group_runtime && { group_runtime }), ...context });
    db.run`UPDATE chat_sessions SET context = ${next} WHERE id = ${sessionId}`;
    return answer<typeof CHAT.PUT_CONTEXT>(c, contextOf(sessionId));
  });

  api.delete(route(CHAT.CLEAR_CONTEXT, "id"), (c) => {
    const { sessionId } = admit(c);
    db.run`UPDATE chat_sessions SET context = '{}' WHERE id = ${sessionId}`;
    return answer<typeof CHAT.CLEAR_CONTEXT>(c);
  });

  api.put(route(CHAT.MODEL, "id"), async (c) => {
    const { model_id, context_tier_id = null, ...params } = await readBody(c, requests.model);
    const changes = { current_model_id: model_id, context_tier_id, ...params };
    return answer<typeof CHAT.MODEL>(c, changeModel(c, changes));
  });

  api.put(route(CHAT.CONTEXT_TIER, "id"), async (c) => {
    return answer<typeof CHAT.CONTEXT_TIER>(c, changeModel(c, await readBody(c, requests.contextTier)));
  });

  api.put(route(CHAT.MODEL_PARAMS, "id"), async (c) => {
    return answer<typeof CHAT.MODEL_PARAMS>(c, changeModel(c, await readBody(c, requests.modelParams)));
  });

  addTimeline(backend, {
    admit,
    tellRewound({ userId, sessionId }, { rewind }) {
      const session = readSession(backend, sessionId);
      const { target_message_id, keep, undone_at } = rewind;
      const payload = { session_id: sessionId, target_message_id, keep, is_undone: undone_at !== null };
      tell("chat.session.rewound", payload, { userId }, session.organization_id);
      tellGuestsRewound(backend, payload);
      tellSessionChanged(backend, userId, session, "updated");
    },
  });

  serveOtherDevices(backend, { admit, tellRunState });
  serveShares(backend, {
    tellEdited: (userId, sessionId, editedId) => tellMessages(backend, userId, sessionId, editedId),
  });

  // a page that closes or reloads takes leave of its device; what the host runs goes on
  hooks.on("spaceGone", () => db.afterCommit(() => dropGivenFiles(backend)));
  hooks.on("devicesSilent", ({ lastHeardBefore }) => {
    for (const { userId, sessionId } of writeOffRuns(backend, lastHeardBefore))
      tellRunState(userId, sessionId);
  });

  /** Who asks about the session of the path, which must be theirs. */
  function admit(c: Context) {
    const { userId, deviceId } = sessions.signedIn(c.req);
    const sessionId = pathId(c, "id");
    requireOwnSession(backend, userId, sessionId);
    return { userId, deviceId, sessionId };
  }

  /** Admits whoever may read a session: also a colleague with whom it is shared, who names the share. */
  function admitReader(c: Context) {
    const { userId } = sessions.signedIn(c.req);
    const sessionId = pathId(c, "id");
    return { sessionId, share: requireReader(backend, userId, sessionId, c.req.query("share_id")) };
  }

  /** The person's other devices read what this one writes. */
  function changeMessages(c: Context, change: (sessionId: string) => MessageChangeAnswer) {
    const { userId, sessionId } = admit(c);
    const before = readSession(backend, sessionId);
    const changed = change(sessionId);
    if (changed.revision !== before.revision) tellMessages(backend, userId, sessionId);
    return changed;
  }

  function create(userId: string, request: z.infer<typeof requests.create>): string {
    const { organization_id } = request;
    const workspace_id = workspaceIn(backend, userId, request.workspace_id)?.id ?? request.workspace_id;
    requireWorkspaceOf(userId, organization_id, workspace_id);
    if (request.agent_id) requireAgentOf(userId, organization_id, request.agent_id);
    const agent_id = request.agent_id ?? defaultAgentOf(backend, organization_id);
    const sessionId = insertSession(backend, userId, { ...request, workspace_id, agent_id });
    tellSessionChanged(backend, userId, readSession(backend, sessionId), "created");
    return sessionId;
  }

  /** The answer to the first request may have got lost: the draft has one session. */
  function findByDraft(
    userId: string,
    {
      draft_message_id: draft,
      organization_id,
    }: { draft_message_id?: string | undefined; organization_id: string },
  ) {
    return db.get<{
      id: string;
    }>`SELECT chat_sessions.id FROM chat_sessions JOIN members USING (organization_id, user_id)
      WHERE draft_message_id = ${draft ?? null} AND user_id = ${userId} AND organization_id = ${organization_id}`
      ?.id;
  }

  function requireWorkspaceOf(userId: string, organizationId: string, workspaceId: string) {
    const isThere = db.get`SELECT 1 FROM workspaces
      WHERE id = ${workspaceId} AND organization_id = ${organizationId}`;
    if (!isThere || !ownsWorkspace(backend, userId, workspaceId)) throw failure("NOT_FOUND");
  }

  function requireAgentOf(userId: string, organizationId: string, agentId: string) {
    const agent = readAgent(backend, userId, agentId);
    if (agent.organization_id !== organizationId || !agent.is_active) throw failure("NOT_FOUND");
  }

  function contextOf(sessionId: string): SessionContextPayload {
    return JSON.parse(
      db.get<{ context: string }>`SELECT context FROM chat_sessions WHERE id = ${sessionId}`!.context,
    );
  }

  function changeModel(c: Context, changes: Partial<SessionModel>): SessionModel {
    const { userId, sessionId } = admit(c);
    if (changes.current_model_id) requireModel(backend, userId, "use", changes.current_model_id);
    const session = { ...readSession(backend, sessionId), ...changes };
    const model = {
      current_model_id: session.current_model_id ?? null,
      context_tier_id: session.context_tier_id ?? null,
      model_param_overrides: session.model_param_overrides ?? null,
    };
    db.run`UPDATE chat_sessions SET current_model_id = ${model.current_model_id},
      context_tier_id = ${model.context_tier_id},
      model_param_overrides = ${model.model_param_overrides && JSON.stringify(model.model_param_overrides)}
      WHERE id = ${sessionId}`;
    const payload = { session_id: sessionId, ...model };
    tell("chat.session.model_updated", payload, { userId }, session.organization_id);
    return model;
  }

  function tellRunState(userId: string, sessionId: string) {
    const { organization_id, run_state, tracker_run } = readSession(backend, sessionId);
    const payload = {
      session_id: sessionId,
      run_state: run_state!,
      ...(tracker_run && { is_automated: true }),
    };
    tell("chat.session.run_state.updated", payload, { userId }, organization_id);
  }

  function tell<Type extends keyof ChatGatewayEvents>(
    type: Type,
    payload: ChatGatewayEvents[Type],
    audience: { userId: string },
    organizationId: string,
  ) {
    const about = { session_id: payload.session_id };
    events.publish({ type, payload: { ...payload }, audience, organizationId, about });
  }
};
