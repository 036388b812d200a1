/*
 * Registers on the link what this device does when its person, or a colleague, acts from another
 * device. `chat.call` either opens a far window that hears a conversation or goes to `perform`,
 * which checks the order and then uses the same operations as a page of this device. The checks
 * come before the operation, so a refused order never reaches it. Open windows are shared state,
 * kept by watcher until their signal aborts. The two other orders act only on sessions at hand
 * that belong to the user named with the order.
 */
import { type CallsElsewhere, operationOf } from "#protocol/agent/elsewhere.ts";
import { AGENT_MODES, type AgentMode } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import type { ChatOrder } from "#protocol/api/device.ts";
import { HostFailure } from "../core/failure.ts";
import type { Link } from "../link/link.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { Confirmations } from "./automations.ts";
import { strictest } from "./ceilings.ts";
import { asApprovalMode } from "./context.ts";
import type { SessionRef } from "./contracts.ts";
import type { Engine } from "./engine.ts";
import { type FarWindow, openFarWindow } from "./farWindows.ts";
import { createAgentOperations } from "./operations.ts";

interface Surroundings {
  link: Pick<Link, "on">;
  engine: Engine;
  requests: Pick<OwnRequests, "call">;
  confirmations: Confirmations;
  accounts: string;
}

/**
 * The person sits at another of their devices. What they do there is done here as for a window, but that it can't make
 * an agent freer: whoever could speak for the backend would else have this computer.
 */
export function answerOtherDevices({ link, engine, requests, ...around }: Surroundings): void {
  // By watcher, so that a renewal or an unwatch finds the window an earlier order opened.
  const windows = new Map<string, FarWindow>();

  link.on("chat.call", async (order, userId) => {
    const { session_id: sessionId, organization_id: organizationId, call } = order;
    const ref = { userId, organizationId, sessionId };
    // Watching is settled before `perform`, as its window must outlive the order, while the page
    // made there serves for one order only.
    if (call.kind === "watch") return watch(ref, call.input);
    if (call.kind === "unwatch") {
      // An unknown watcher is no error. The entry isn't deleted here but by the abort listener set
      // in `watch`.
      windows.get(call.input.watcher)?.close();
      return null;
    }
    return perform(ref, order);
  });

  link.on("chat.left_work", async ({ session_ids: ids, ends }, userId) => {
    const left = ids.flatMap((id) => {
      const session = engine.find(id);
      // A session that works is passed over, so neither its names are told nor its work ended.
      const isIdle = session?.ref.userId === userId && !session.state().busy;
      return isIdle && session.leftWork().length > 0 ? [session] : [];
    });
    // Collected before the abort below, which may leave nothing to name.
    const names = left.flatMap((session) => session.leftWork());
    if (ends) await Promise.all(left.map((session) => session.abort({ entirely: true })));
    return { names };
  });

  link.on("chat.follow_workspace", async ({ session_ids: ids }, userId) => {
    const sessions = ids.flatMap((id) => engine.find(id) ?? []).filter(({ ref }) => ref.userId === userId);
    await Promise.all(sessions.map((session) => session.followWorkspace()));
    return null;
  });

  async function perform(ref: SessionRef, { call, overrides, asker }: ChatOrder) {
    // Checked first, so an order a colleague may not give opens no session and changes nothing.
    if (asker && !OF_COLLEAGUES.includes(call.kind))
      throw new HostFailure("FOR_OWNER_ONLY", "Only the person whose agent this is can do that.");
    const { userId, organizationId, sessionId } = ref;
    // Nobody keeps the controller, so this signal never aborts. That is enough, because nothing is
    // watched through this page.
    const page = { signal: new AbortController().signal, unsentBytes: 0 };
    // The person is the one named with the order, not one asked for anew.
    const ask = createAgentOperations({ ...around, engine, accountId: async () => userId, page });
    switch (call.kind) {
      case "start": {
        const { message, options, isHeld = false } = call.input;
        // Must come before the overrides are written: if the mode is refused, the throw leaves
        // them as they were.
        await admit(ref, options.agentMode);
        engine.context.change(sessionId, { overrides });
        // Dropped because `startRun` would otherwise record it for the conversation and as the
        // person's usual mode, and so undo what `admit` has set.
        const { approvalMode: _, ...given } = options;
        return ask.startRun({
          sessionId,
          message,
          isHeld,
          options: { ...given, organizationId, isFromElsewhere: true, ...(asker && { asker }) },
        });
      }
      case "abort":
        return ask.abortRun(sessionId, call.input);
      case "decide":
        // One decision that isn't a rejection refuses the whole order, including the rejections
        // beside it.
        if (call.input.decisions.some(({ outcome }) => outcome !== "reject"))
          throw new HostFailure("ALLOWED_THERE_ONLY", "Only the device that would do it can allow this.");
        break;
      case "switch_mode": {
        const mode = engine.find(sessionId)?.line.proposedMode(call.input.proposalId);
        // Only an approval can free the agent. A refusal, or a proposal no longer known, goes on
        // to the operation, which answers for it.
        if (call.input.outcome === "approved" && mode) await refuseFreer(ref, mode);
        break;
      }
      case "choose_mode": {
        const mode = AGENT_MODES.find((known) => known === call.input.toMode);
        if (mode) await refuseFreer(ref, mode);
        break;
      }
      case "choose_approval": {
        const next = asApprovalMode(call.input.approvalMode);
        const now = engine.context.approvalMode(sessionId);
        // The wanted mode must itself be the stricter of the two, and an equal one passes. From
        // `auto` to `always_ask` is allowed, from `always_ask` to `auto` is refused.
        if (!next || strictest(next, now) !== next) throw stricterHere();
        // Pages open on this device didn't make the change themselves, so they are told.
        engine.find(sessionId)?.emit({ type: "agent.stream.approval_mode", payload: { mode: next } });
      }
    }
    // Kinds that left the switch with `break`, and those it has no case for, meet here; a kind
    // without an operation is refused.
    const operation = operationOf(call.kind);
    if (!operation) throw new HostFailure("UNKNOWN_ORDER", "This device runs another version of Norvane.");
    // what an earlier start of Norvane left here is known, too
    await engine.open(ref);
    // The ids of the order stand last and replace any in the input, so the operation acts on the
    // session that was checked.
    const request = { ...call.input, organizationId, sessionId };
    return (ask[operation] as (request: object) => Promise<unknown>)(request);
  }

  async function refuseFreer(ref: SessionRef, mode: AgentMode) {
    const session = await engine.open(ref);
    // A new session has no mode yet that could be loosened, so anything may be chosen for it.
    if (!session.isNew() && session.wouldFree(mode)) throw stricterHere();
  }

  /** How freely an agent works here is chosen here. A new task begins as one of this device would. */
  async function admit(ref: SessionRef, mode: AgentMode | undefined) {
    const session = await engine.open(ref);
    if (mode) await refuseFreer(ref, mode);
    // What was decided for an older conversation stays; only a new one takes over the person's
    // usual mode.
    if (!session.isNew()) return;
    engine.context.change(ref.sessionId, { approvalMode: engine.context.usualMode(ref.userId) });
  }

  function watch(
    { userId, sessionId }: SessionRef,
    { watcher, isRenewal }: CallsElsewhere["watch"]["input"],
  ): CallsElsewhere["watch"]["answer"] {
    const standing = windows.get(watcher);
    standing?.renew();
    // A renewal for a watcher not known here opens nothing and answers `isHeard: false`, which
    // tells the other side to watch afresh.
    if (standing || isRenewal) return { isHeard: standing !== undefined };
    const window = openFarWindow((batch, signal) =>
      requests.call(userId, CHAT.STREAM(sessionId), { method: "POST", body: { watcher, ...batch }, signal }),
    );
    windows.set(watcher, window);
    window.signal.addEventListener("abort", () => {
      engine.unwatch(window, sessionId);
      // Only its own entry is removed: a newer window under the same watcher must stay.
      if (windows.get(watcher) === window) windows.delete(watcher);
    });
    // of a queue that is empty by now, nothing else would tell
    const payload = { queued_run_ids: engine.find(sessionId)?.state().queuedRunIds ?? [] };
    // Told before the window begins to watch, so the state of the queue comes ahead of the events
    // that follow.
    window.tell({ sessionId, event: { type: "agent.stream.run_sync", payload } });
    engine.watch(window, sessionId);
    return { isHeard: true };
  }
}

/** What colleagues may do from their devices: they write, and answer the agent's questions. */
const OF_COLLEAGUES: readonly string[] = ["start", "answer", "dismiss"] satisfies (keyof CallsElsewhere)[];

/**
 * Makes a new failure for each refusal, for modes of work and of approval alike.
 */
const stricterHere = () =>
  new HostFailure(
    "FREED_THERE_ONLY",
    "This conversation has a stricter mode on the device where its agent works.",
  );
