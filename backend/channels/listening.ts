/*
 * Runs one loop for each account that is switched on: it asks the platform for news, hands them on
 * and asks again from the next number. A map keeps the means to end each loop and its latest
 * state, which is what the API shows. Failures become such a state, followed by a growing pause.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { ChannelRuntimeStatus } from "#protocol/api/channel.ts";
import { MINUTE, SECOND } from "../core/time.ts";
import { type ChannelAdapter, type ChannelNews, ChannelTrouble } from "./adapter.ts";

type State = Pick<ChannelRuntimeStatus, "status" | "last_error">;

interface Listening {
  adapter: ChannelAdapter;
  token: string;
  /** The first message that isn't taken in yet; nothing once the account has gone. */
  from: () => number | undefined;
  take: (news: ChannelNews) => void;
}

/** Asks each connected account for news, for as long as it is switched on. */
export function createListeners() {
  const listeners = new Map<string, { ending: AbortController; state: State }>();

  function stop(accountId: string) {
    listeners.get(accountId)?.ending.abort();
    listeners.delete(accountId);
  }

  return {
    start(accountId: string, listening: Listening) {
      // Ends a former loop first, so that two never ask for the same account with one token.
      stop(accountId);
      const listener = {
        ending: new AbortController(),
        state: { status: "starting", last_error: null } as State,
      };
      listeners.set(accountId, listener);
      void listen(listening, listener.ending.signal, (state) => (listener.state = state));
    },
    stop,
    stopAll: () => [...listeners.keys()].forEach(stop),
    stateOf: (accountId: string): State =>
      listeners.get(accountId)?.state ?? { status: "stopped", last_error: null },
  };
}

async function listen(
  { adapter, token, from, take }: Listening,
  signal: AbortSignal,
  tell: (state: State) => void,
): Promise<void> {
  let pause = SECOND;
  while (!signal.aborted)
    try {
      // Read anew each round, since `take` has moved the number on.
      const first = from();
      if (first === undefined) return;
      const news = await adapter.listen(token, first, signal);
      // News that come after the end are dropped; their number hasn't moved, so a later loop gets
      // them again.
      if (signal.aborted) return;
      tell({ status: "running", last_error: null });
      take(news);
      pause = SECOND;
    } catch (error) {
      if (signal.aborted) return;
      const isKnown = error instanceof ChannelTrouble;
      if (!isKnown) console.error("[backend] news of a chat platform were not taken in:", error);
      const problem = isKnown && error.problem !== "refused" ? error.problem : "unreachable";
      tell({ status: "failed", last_error: problem });
      // nothing but another token helps
      if (problem === "token_refused") return;
      // The platform's own wait goes first; otherwise 1, 2, 4, 8, 16, 32 and then 60 seconds, back
      // to 1 after a success.
      const wait = (isKnown && error.retryAfterMs) || pause;
      // An abort ends the sleep by an error, which is swallowed so that the loop's condition can
      // finish it.
      await sleep(wait, undefined, { signal, ref: false }).catch(() => undefined);
      pause = Math.min(pause * 2, MINUTE);
    }
}
