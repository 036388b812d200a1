import { withTimeout } from "./flow.ts";
import { createLogger } from "./log.ts";

/**
 * What every store forgets when the account ends. Each store registers its own reset here; signing out runs
 * them all before the next person sees a screen.
 */

type ResetReason = "logout" | "token_refresh_failed";
type ResetAction = (reason: ResetReason) => void | Promise<void>;

/** A reset that hangs must not keep the sign-out from ending. */
const RESET_TIME_LIMIT_MS = 5_000;

const log = createLogger("Resets");
const actions = new Map<string, ResetAction>();

/** A second registration under the same name replaces the first. */
export function registerResetAction(name: string, _kind: "reset", action: ResetAction): void {
  actions.set(name, action);
}

interface ResettableStore<State> {
  getInitialState(): State;
  setState(state: State, replace: true): void;
}

/** For stores that simply start anew. */
export function registerStoreReset<State>(name: string, store: ResettableStore<State>): void {
  registerResetAction(name, "reset", () => store.setState(store.getInitialState(), true));
}

/** Settles when every action has run, failed or used up its time; one failing never stops the others. */
export async function runAllResetActions(reason: ResetReason): Promise<void> {
  await Promise.all([...actions].map(([name, action]) => runOne(name, action, reason)));
}

async function runOne(name: string, action: ResetAction, reason: ResetReason): Promise<void> {
  try {
    const late = Symbol("late");
    const outcome = await withTimeout(
      Promise.resolve().then(() => action(reason)),
      RESET_TIME_LIMIT_MS,
      late,
    );
    if (outcome === late) log.error(`"${name}" did not end in time`);
  } catch (error) {
    log.error(`"${name}" failed:`, error);
  }
}
