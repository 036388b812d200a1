/*
 * Builds the table of methods through which one page uses the agent engine. A method that acts for
 * a person first asks `accountId`, then finds or opens the session in `engine` and leaves the work
 * to it, while settings such as the approval mode, the overrides and the place go to
 * `engine.context`. `find` may come back empty, and such a method then answers that nothing was
 * found or throws `notMine`. `startRun` and `compactSession` turn thrown errors into an answer
 * with `success: false`. The table is built for the life of one page: what it watches is released
 * when its signal aborts.
 */
import { join } from "node:path";
import { NOT_MINE } from "#protocol/agent/elsewhere.ts";
import type { InteractionOutcome } from "#protocol/agent/interactions.ts";
import type { InteractionAnswer } from "#protocol/agent/operations.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { attempt, errorCode, HostFailure } from "../core/failure.ts";
import { safeName } from "../core/safeName.ts";
import { asApprovalMode } from "./context.ts";
import type { Confirmations } from "./automations.ts";
import type { Engine } from "./engine.ts";
import { createTimelineOperations } from "./rewind/operations.ts";
import { wordsFor } from "./runs/failure.ts";
import type { Session } from "./runs/session.ts";
import { NEWS } from "./models/contextBlock.ts";
import { readPicture } from "./tools/pictures.ts";
import { removeAccount } from "./transcripts/removeAccount.ts";

interface Surroundings {
  engine: Engine;
  confirmations: Confirmations;
  /** The folder below which each account has its own. */
  accounts: string;
  /**
   * Asked anew in each method that needs it, so a change of account counts from the next call on.
   * An empty answer means that nobody is signed in.
   */
  accountId(): Promise<string>;
  page: Page;
}

/**
 * Spread into the answer of `abortRun`, which reaches only sessions of this engine.
 */
const NOTHING_REMOTE = { remoteRequested: false, remoteAccepted: false, remotePublished: false };

/** What the agent engine answers to one page. */
export function createAgentOperations(around: Surroundings): HostOperations["agentEngine"] {
  const { engine, accounts, accountId, confirmations, page } = around;
  const { context } = engine;
  // The conversations this page watches now. As a set it holds one entry however often the page
  // asks for the same conversation.
  const watched = new Set<string>();
  // A page that goes away doesn't unwatch by itself; without this the engine would keep it as a
  // watcher of each conversation still in the set.
  page.signal.addEventListener("abort", () => {
    for (const sessionId of watched) engine.unwatch(page, sessionId);
  });

  return {
    async prewarmRuntime() {
      engine.prewarm();
      return { success: true };
    },
    async startRun(request) {
      const { sessionId, options } = request;
      const userId = await accountId();
      if (!userId) return { success: false, error: "Nobody is signed in.", code: "SIGNED_OUT" };
      // A word that is no mode comes out empty here and is ignored: the run still starts, under
      // the mode that held before.
      const approvalMode = options.approvalMode && asApprovalMode(options.approvalMode);
      if (approvalMode) {
        // Recorded before the session is opened, so that the new mode already holds when the run
        // begins. It stays recorded if the start then fails.
        context.change(sessionId, { approvalMode });
        context.noteUsualMode(userId, approvalMode);
      }
      try {
        const session = await engine.open({ userId, organizationId: options.organizationId, sessionId });
        // what only the host may say of a message
        const triggeredBy = options.triggeredBy === NEWS ? undefined : options.triggeredBy;
        // The checked `triggeredBy` stands last and so replaces the one in the request: a page
        // that claims `NEWS` goes on with undefined, any other value passes unchanged.
        return await session.start({ ...request, options: { ...options, triggeredBy } });
      } catch (error) {
        // A failure to open or start is an answer and no rejection, so callers have to look at
        // `success`.
        return { success: false, error: wordsFor(error), code: codeOf(error) };
      }
    },

    async watchSession(sessionId) {
      watched.add(sessionId);
      // Both the set and the engine know of the page before the first await. If it leaves during
      // the refresh below, the abort listener still finds the conversation and releases it.
      engine.watch(page, sessionId);
      // limits may have been lowered since somebody has last worked in it
      if (context.approvalMode(sessionId) !== "always_ask")
        await engine.ceilings.refresh({ userId: await accountId(), organizationId: "", sessionId });
      const approvalMode = context.chosenMode(sessionId);
      // Without a chosen mode the key is left out altogether, since spreading undefined adds
      // nothing.
      return { success: true, ...(approvalMode && { approvalMode }) };
    },
    async unwatchSession(sessionId) {
      watched.delete(sessionId);
      engine.unwatch(page, sessionId);
      return { success: true };
    },

    async getState({ sessionId } = {}) {
      if (sessionId) {
        const session = engine.find(sessionId);
        // Asked before the session is looked at: the id may be that of a subagent, which is
        // reported as busy with nothing queued.
        if (engine.isSubagentAtWork(sessionId)) return { sessionId, busy: true, queuedRunIds: [] };
        return session ? { sessionId, ...session.state() } : { sessionId: "", busy: false, queuedRunIds: [] };
      }
      // A session whose own run has ended still counts while its subagents work: with `busy` false
      // and `hasSubagents` true it is listed, and the whole answer says `busy: true`.
      const busySessions = engine.all().flatMap((session) => {
        const { busy, hasSubagents, queuedRunIds } = session.state();
        return busy || hasSubagents ? [{ sessionId: session.ref.sessionId, queuedRunIds }] : [];
      });
      return { busy: busySessions.length > 0, busySessions };
    },

    async readMadePicture({ sessionId, organizationId, file }) {
      const userId = await accountId();
      // Null stands both for nobody signed in and for a picture that `readPicture` doesn't give.
      const data = userId ? readPicture(accounts, { userId, organizationId, sessionId }, { file }) : null;
      return data && { data };
    },

    async readSubagentSession({ sessionId, subagentRunId, organizationId }) {
      const userId = await accountId();
      if (!userId) return { ok: false, error: "SIGNED_OUT" };
      // Opened and not merely found, so the record of a subagent can be read in a conversation
      // that isn't at hand yet.
      const { children } = await engine.open({ userId, organizationId, sessionId });
      const found = await children.read(subagentRunId);
      if (!found) return { ok: false, error: "file_missing" };
      const { run, task } = found.record;
      // `task` lies beside `run` in the record and is folded into it only for the answer.
      return { ok: true, messages: found.messages, run: { ...run, task } };
    },
    async cancelSubagent({ sessionId, childId }) {
      const session = engine.find(sessionId);
      // A missing session and a missing child end in the same failure.
      if (!session?.children.has(childId)) throw notMine();
      return session.children.cancel(childId);
    },
    async abortRun(sessionId, options) {
      // `=== true` makes false of the undefined that comes when no session is found.
      return { localHit: (await engine.find(sessionId)?.abort(options)) === true, ...NOTHING_REMOTE };
    },
    async promoteRun({ sessionId, runId }) {
      const session = withRun(sessionId, runId);
      // The promotion is awaited before the queue is read, because members are evaluated in order.
      // Swapped, the answer would show the queue from before.
      return { ...(await session.promote(runId)), queuedRunIds: session.state().queuedRunIds };
    },
    async cancelQueuedRun({ sessionId, runId }) {
      const session = withRun(sessionId, runId);
      // An unknown run has already thrown in `withRun`. False therefore means a run this host
      // knows but could not take from the queue, and only then `GONE` is added.
      const cancelled = await session.cancelQueued(runId);
      const { queuedRunIds } = session.state();
      return { cancelled, queuedRunIds, ...(!cancelled && { error: GONE }) };
    },

    async resolveApproval({ sessionId, batchId, decisions }) {
      // No session is opened for this, nor for the two methods below: where none is found,
      // `outcomeOf` gets undefined and answers `not_found`.
      return outcomeOf(engine.find(sessionId)?.line.decide(batchId, decisions));
    },
    async answerInteraction({ sessionId, interruptId, payload }) {
      return outcomeOf(engine.find(sessionId)?.line.answer(interruptId, payload));
    },
    async cancelInteraction({ sessionId, requestKey, reason }) {
      return outcomeOf(engine.find(sessionId)?.line.dismiss(requestKey, reason));
    },

    async notifyApprovalModeChanged({ sessionId, approvalMode }) {
      const mode = asApprovalMode(approvalMode);
      if (!mode) return { success: false, applied: false, error: "There is no such mode." };
      const session = { userId: await accountId(), organizationId: "", sessionId };
      await engine.ceilings.refresh(session);
      // Kept to be put back if the limits refuse the new mode.
      const before = context.approvalMode(sessionId);
      context.change(sessionId, { approvalMode: mode });
      // The mode is written first and then compared with what holds under the limits. Say
      // `always_ask` stood, `full_access` is wanted and the limits don't let it: `applied` is
      // false, the record returns to `always_ask`, and the answer is `success: true, applied:
      // false`.
      const applied = context.modes.approvalMode(session) === mode;
      // what was refused must not begin to hold by itself once the limit is lifted
      if (!applied && context.approvalMode(sessionId) === mode)
        context.change(sessionId, { approvalMode: before });
      engine.tools.modeChanged(engine.find(sessionId)?.ref ?? session);
      return { success: true, applied };
    },
    async notifyModeSwitched({ sessionId, organizationId, toMode }) {
      const userId = await accountId();
      // also where nobody has worked since Norvane's start: messages from other devices are held against it
      const session = await engine.open({ userId, organizationId, sessionId });
      return { success: session.switchMode(toMode) };
    },
    async executeModeSwitch({ sessionId, proposalId, outcome }) {
      // Any outcome but "approved" settles the proposal as refused.
      return outcomeOf(engine.find(sessionId)?.settleProposal(proposalId, outcome === "approved"));
    },

    async compactSession({ sessionId, organizationId, focus = "", modelId }) {
      const userId = await accountId();
      if (!userId) return { success: false, error: "Nobody is signed in.", code: "SIGNED_OUT" };
      try {
        const session = await engine.open({ userId, organizationId, sessionId });
        await session.condense(focus, modelId);
        return { success: true };
      } catch (error) {
        return { success: false, error: wordsFor(error), code: codeOf(error) };
      }
    },

    async readModelRequests({ sessionId, organizationId, subagentRunId }) {
      const userId = await accountId();
      if (!userId) return [];
      return engine.modelRequests.read({ userId, organizationId, sessionId }, subagentRunId);
    },

    async setSessionModelParamOverrides(sessionId, overrides) {
      context.change(sessionId, { overrides });
      return { success: true };
    },
    async setSessionContext({ sessionId, context: place }) {
      // `place` is the request's `context`, renamed because that name already stands for the
      // engine's own.
      context.change(sessionId, { place });
      return { success: true };
    },
    async readTranscript({ sessionId, organizationId, limit = Infinity, isLevel = false }) {
      const userId = await accountId();
      const session = { userId, organizationId, sessionId };
      // The refresh has to come before the local read, or the answer would still show the older
      // messages.
      if (userId && isLevel) await engine.transcripts.refresh(session);
      const messages = userId ? await engine.transcripts.readLocal(session) : null;
      // Where the part to be returned begins. Of 10 messages with a limit of 3 it is 7, so the
      // last three are returned and `hasEarlier` is true. Without a limit, 10 minus Infinity is
      // raised to 0 and everything is returned. A limit of 0 gives 10 and thus no messages.
      const first = Math.max(0, (messages?.length ?? 0) - limit);
      return { exists: messages !== null, messages: messages?.slice(first) ?? [], hasEarlier: first > 0 };
    },
    async retryTool({ sessionId, toolName, input }) {
      const session = engine.find(sessionId);
      if (!session) return { success: false, error: "No agent has worked here since Norvane was started." };
      const result = await session.retryTool(toolName, input);
      if (result.success) return { success: true, result };
      return { success: false, error: result.error.message, error_kind: result.error_kind };
    },

    ...createTimelineOperations(engine.rewinds, accountId),

    async initCapabilityIdentity({ organizationId }) {
      await engine.keepOnly(context.identify(organizationId));
      return { success: true };
    },
    async upsertHostTurnState(state) {
      context.changeTurn(state);
      return { success: true };
    },
    /** Each run reads the configuration as it begins; limits that have changed bind those at work, too. */
    async invalidateAgentConfigCache() {
      // Sessions at rest are left out. Those with only subagents at work are kept, as their work
      // goes on under the limits too.
      const atWork = engine.all().filter((session) => session.state().busy || session.state().hasSubagents);
      await Promise.all(atWork.map(({ ref }) => engine.ceilings.refresh(ref)));
      return { success: true };
    },

    async confirmAutomation(automation) {
      await confirmations.confirm(await accountId(), automation);
      return { success: true };
    },
    isAutomationConfirmed: async (automation) => ({
      isConfirmed: await confirmations.isConfirmed(await accountId(), automation),
    }),

    resetAccountSync: ({ userId, organizationId }) =>
      attempt(async () => {
        // Awaited before the folder is removed, so that the engine has let go of the account by
        // the time its files disappear.
        await engine.forgetAccount({ userId, organizationId });
        const folder = join(accounts, safeName(userId), safeName(organizationId));
        return { clearedFiles: await removeAccount(folder) };
      }),
  };

  // Guards the methods that act on one run: they go on only with a session that knows the run.
  function withRun(sessionId: string, runId: string): Session {
    const session = engine.find(sessionId);
    if (!session?.hasRun(runId)) throw notMine();
    return session;
  }
}

const GONE = "This message no longer waits.";

/** Never "done" or "nothing there": another device may have what this one doesn't know. */
const notMine = () => new HostFailure(NOT_MINE, "This computer knows nothing of it.");

/**
 * The default covers the undefined of a missing session, which becomes `success: false` with
 * `not_found`. Of the statuses only `resolved` counts as success.
 */
const outcomeOf = (status: InteractionOutcome = "not_found"): InteractionAnswer => ({
  success: status === "resolved",
  status,
});

/**
 * A failure of the host keeps its own code, another error gives the one `errorCode` finds in it,
 * and whatever has none is `INTERNAL`.
 */
const codeOf = (error: unknown) =>
  error instanceof HostFailure ? error.code : (errorCode(error) ?? "INTERNAL");
