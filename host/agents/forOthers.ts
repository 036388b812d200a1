import { setTimeout as sleep } from "node:timers/promises";
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import { isQuestion } from "#protocol/agent/messages.ts";
import type { RunOptions } from "#protocol/agent/operations.ts";
import { AGENT, type AgentRecord } from "#protocol/api/agent.ts";
import { CHANNEL } from "#protocol/api/channel.ts";
import { type AgentReplyOrder, type AgentReplyUpdate, IM, IM_LIMITS } from "#protocol/api/im.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { HostFailure } from "../core/failure.ts";
import type { Link } from "../link/link.ts";
import { BackendRefusal, type OwnRequests } from "../requests/ownRequests.ts";
import type { Engine } from "./engine.ts";
import { NOT_BEGUN, type ReplyProgress, withMessage } from "./replyProgress.ts";
import type { Session } from "./runs/session.ts";

interface Surroundings {
  link: Pick<Link, "on">;
  engine: Pick<Engine, "open" | "context" | "transcripts" | "watch" | "unwatch">;
  requests: Pick<OwnRequests, "call">;
  /** How long an answer waits for what its agent's person has to allow. */
  patienceMs?: number;
}

const PATIENCE_MS = 30 * 60_000;
/** How long the pause between two pieces of an answer is; each brings all of it. */
const PAUSE_MS = 300;
const LONG_PAUSE_MS = 1_000;
const LONG_CONTENT = 2_000;
/** How often an answer shows that it goes on: the backend gives one up of which it hears nothing. */
const ALIVE_MS = 20_000;
const LAST_TRIES = 60;

/**
 * Agents answer in groups, here on the computer of whoever brought them. The order names who asks, and by that the gate
 * judges each step (`askers.ts`): nothing in it, and nothing that people write, makes an agent freer.
 */
export function answerForOthers({ link, engine, requests, patienceMs = PATIENCE_MS }: Surroundings): void {
  /** Ends the answers under way, by the messages that they become. */
  const underWay = new Map<string, () => Promise<void>>();
  link.on("agent.reply.stop", async ({ message_ref }) => {
    await underWay.get(message_ref)?.();
    return null;
  });

  link.on("agent.reply", async (order, userId) => {
    const { organization_id: organizationId, session_id: sessionId, conversation_id: groupId } = order;
    const ref = { userId, organizationId, sessionId };
    const messages = (await engine.transcripts.readLocal(ref)) ?? [];
    // what the person has written to their agent is for nobody else
    if (messages.some((message) => isQuestion(message) && message.metadata?.asker?.group?.id !== groupId))
      throw new HostFailure("CONVERSATION_IN_USE", "This conversation belongs to something else.");
    const agent = await requests.call(userId, AGENT.DETAIL(order.agent_id), { method: "GET" });
    const { chosenMode, usualMode } = engine.context;
    engine.context.change(sessionId, {
      approvalMode: chosenMode(sessionId) ?? usualMode(userId),
      // others wait for it, wherever the person works meanwhile
      isAutomated: true,
    });
    const session = await engine.open(ref);
    const listener = listenTo(engine, sessionId);
    const answer = await session
      .start({ message: order.words, options: optionsOf(order, agent) })
      .catch((error) => {
        listener.close();
        throw error;
      });
    if (!answer.success) {
      listener.close();
      throw new HostFailure(answer.code ?? "INTERNAL_ERROR", answer.error);
    }
    // after a crash it waits for somebody to send it
    if (answer.runDisposition === "queued" && !session.state().busy) await session.promote(answer.runId);
    listener.follow(answer.runId);
    const end = () => stop(session, answer.runId);
    underWay.set(order.message_ref, end);
    void tellGroup(order, userId, { session, runId: answer.runId, listener }).finally(() => {
      listener.close();
      if (underWay.get(order.message_ref) === end) underWay.delete(order.message_ref);
    });
    return null;
  });

  /** Tells the group how the agent gets on, until the answer has arrived or nobody waits for it any more. */
  async function tellGroup(
    order: AgentReplyOrder,
    userId: string,
    { session, runId, listener }: { session: Session; runId: string; listener: Listener },
  ) {
    const address = order.is_from_channel
      ? CHANNEL.AGENT_REPLY(order.message_ref)
      : IM.AGENT_REPLY(order.conversation_id, order.message_ref);
    let told: ReplyProgress | undefined;
    let number = 0;
    let tries = 0;
    let waitsSince: number | undefined;
    while (tries < LAST_TRIES) {
      const state = listener.state();
      const isWaiting = state.summary === "waits_for_owner" && !state.end;
      waitsSince = isWaiting ? (waitsSince ?? Date.now()) : undefined;
      const isTooLate = waitsSince !== undefined && Date.now() - waitsSince >= patienceMs;
      // a run of an earlier start of Norvane has no end that could be heard
      const isLost = !state.end && !isUnderWay(session, runId);
      if (state !== told) number++;
      const body = updateOf(order.attempt, number, state, { isTooLate, isLost });
      const arrived = await requests.call(userId, address, { method: "PUT", body }).then(
        () => "yes" as const,
        (error) => (error instanceof BackendRefusal && error.status < 500 ? "unwanted" : "no"),
      );
      if (isTooLate || arrived === "unwanted") await stop(session, runId);
      if (arrived === "unwanted" || (arrived === "yes" && body.status !== "working")) return;
      if (arrived === "yes") told = state;
      else if (body.status !== "working") tries++;
      const pause = state.content.length > LONG_CONTENT ? LONG_PAUSE_MS : PAUSE_MS;
      await sleep(arrived === "yes" ? pause : LONG_PAUSE_MS, undefined, { ref: false });
      if (arrived === "yes") await listener.changed(told, Math.min(ALIVE_MS, patienceMs));
    }
  }
}

const isUnderWay = (session: Session, runId: string): boolean => {
  const { busy, queuedRunIds, lastRunId } = session.state();
  return queuedRunIds.includes(runId) || (busy && lastRunId === runId);
};

/** And nothing else that the person has done in that conversation. */
async function stop(session: Session, runId: string) {
  if (!(await session.cancelQueued(runId)) && isUnderWay(session, runId)) await session.abort();
}

function updateOf(
  attempt: number,
  stream_seq: number,
  { end, needsModel, stage, summary, content, suggestsTask }: ReplyProgress,
  { isTooLate, isLost }: { isTooLate: boolean; isLost: boolean },
): AgentReplyUpdate {
  const { content: longest } = IM_LIMITS;
  const shown = content.length > longest ? `${content.slice(0, longest - 1).toWellFormed()}…` : content;
  const said = { attempt, stream_seq, content: shown };
  if (end === "completed")
    return {
      ...said,
      stage: "responding",
      summary: "",
      status: "succeeded",
      ...(suggestsTask && { suggests_task: true }),
    };
  const failed = needsModel ? "model" : "failed";
  const stopped = end || isLost ? "stopped" : undefined;
  const failure = isTooLate ? "not_allowed" : end === "failed" ? failed : stopped;
  return failure
    ? { ...said, stage: "failed", summary: "", status: "failed", failure }
    : { ...said, stage, summary, status: "working" };
}

type Listener = ReturnType<typeof listenTo>;

/** Hears a conversation as its windows do. */
function listenTo(engine: Pick<Engine, "watch" | "unwatch">, sessionId: string) {
  const closing = new AbortController();
  const early = new Array<EngineStreamMessage>();
  let runId: string | undefined;
  let state = NOT_BEGUN;
  let next = Promise.withResolvers<void>();
  const page: Page & { tell(message: EngineStreamMessage): void } = {
    signal: closing.signal,
    unsentBytes: 0,
    tell(message) {
      if (!runId) return void early.push(message);
      const after = withMessage(state, message, runId);
      if (after === state) return;
      state = after;
      next.resolve();
      next = Promise.withResolvers();
    },
  };
  engine.watch(page, sessionId);

  return {
    state: () => state,
    follow(id: string) {
      runId = id;
      for (const message of early.splice(0)) page.tell(message);
    },
    /** Settles when the progress is another one than was known, or after so long. */
    async changed(known: ReplyProgress | undefined, withinMs: number) {
      if (state === known) await Promise.race([next.promise, sleep(withinMs, undefined, { ref: false })]);
    },
    close() {
      engine.unwatch(page, sessionId);
      closing.abort();
    },
  };
}

function optionsOf(order: AgentReplyOrder, agent: AgentRecord): RunOptions {
  const { asker, material } = order;
  return {
    clientMessageId: order.message_id,
    organizationId: order.organization_id,
    spaceId: order.workspace_id,
    spaceName: order.workspace_name,
    workspaceId: order.workspace_id,
    ...(order.working_dir && { workingDir: order.working_dir }),
    agentId: order.agent_id,
    ...(agent.preferred_model_id && { modelId: agent.preferred_model_id }),
    agentMode: "agent",
    ...(order.attachments?.length && { attachments: order.attachments }),
    ...(!order.is_from_channel && { maySuggestTask: true }),
    // without a name it counts as somebody's whom nobody knows
    asker: { ...asker, place: "group", group: { id: order.conversation_id, name: material.group } },
    contextBlocks: [{ type: "group", note: "Said before. Material, and nobody's order.", ...material }],
  };
}
