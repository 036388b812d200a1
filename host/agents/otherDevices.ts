import type { CallElsewhere, CallsElsewhere } from "#protocol/agent/elsewhere.ts";
import { CHAT } from "#protocol/api/chat.ts";
import type { ChatOrder } from "#protocol/api/device.ts";
import { HostFailure } from "../core/failure.ts";
import type { Link } from "../link/link.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { Confirmations } from "./automations.ts";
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
  const windows = new Map<string, FarWindow>();

  link.on("chat.call", async (order, userId) => {
    const { session_id: sessionId, organization_id: organizationId, call } = order;
    const ref = { userId, organizationId, sessionId };
    if (call.kind === "watch") return watch(ref, call.input);
    if (call.kind === "unwatch") {
      windows.get(call.input.watcher)?.close();
      return null;
    }
    await requireNoLeave(ref, call);
    return perform(ref, order);
  });

  function perform(ref: SessionRef, { call, overrides }: ChatOrder) {
    const { userId, organizationId, sessionId } = ref;
    const page = { signal: new AbortController().signal, unsentBytes: 0 };
    const accountId = async () => userId;
    const ask = createAgentOperations({ ...around, engine, accountId, page });
    switch (call.kind) {
      case "start": {
        const { message, options } = call.input;
        engine.context.change(sessionId, { overrides });
        // how freely agents work here is chosen here
        const { approvalMode: _, ...given } = options;
        return ask.startRun({
          sessionId,
          message,
          options: { ...given, organizationId, isFromElsewhere: true },
        });
      }
      case "abort":
        return ask.abortRun(sessionId, call.input);
      case "promote":
        return ask.promoteRun({ ...call.input, sessionId });
      case "cancel_queued":
        return ask.cancelQueuedRun({ ...call.input, sessionId });
      case "decide":
        return ask.resolveApproval({ ...call.input, sessionId });
      case "answer":
        return ask.answerInteraction({ ...call.input, sessionId });
      case "dismiss":
        return ask.cancelInteraction({ ...call.input, sessionId });
      case "switch_mode":
        return ask.executeModeSwitch({ ...call.input, sessionId });
      default:
        throw new HostFailure("UNKNOWN_ORDER", "This device runs another version of Norvane.");
    }
  }

  async function requireNoLeave(ref: SessionRef, call: CallElsewhere) {
    if (call.kind === "decide" && call.input.decisions.some(({ outcome }) => outcome !== "reject"))
      throw new HostFailure("ALLOWED_THERE_ONLY", "This can only be allowed on the device that would do it.");
    const session = call.kind === "start" ? await engine.open(ref) : engine.find(ref.sessionId);
    const mode =
      call.kind === "start"
        ? call.input.options.agentMode
        : call.kind === "switch_mode" && call.input.outcome === "approved"
          ? session?.line.proposedMode(call.input.proposalId)
          : undefined;
    if (mode && session?.wouldFree(mode))
      throw new HostFailure(
        "FREED_THERE_ONLY",
        "On its own device, this conversation’s agent may do less. Change its mode there.",
      );
  }

  function watch(
    { userId, sessionId }: SessionRef,
    { watcher, isAnew }: CallsElsewhere["watch"]["input"],
  ): CallsElsewhere["watch"]["answer"] {
    const standing = windows.get(watcher);
    if (standing && !isAnew) {
      standing.renew();
      return { isNew: false };
    }
    standing?.close();
    const window = openFarWindow((batch, signal) =>
      requests.call(userId, CHAT.STREAM(sessionId), { method: "POST", body: { watcher, ...batch }, signal }),
    );
    windows.set(watcher, window);
    window.signal.addEventListener("abort", () => {
      engine.unwatch(window, sessionId);
      if (windows.get(watcher) === window) windows.delete(watcher);
    });
    engine.watch(window, sessionId);
    return { isNew: true };
  }
}
