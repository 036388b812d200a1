import { withTimeout } from "./flow.ts";
import { createLogger } from "./log.ts";
import { endAccountWatches } from "./watchAccount.ts";

/**
 * What a room does when one of these happens. Whoever keeps something registers here, beside its store, and no
 * room knows the stores of another. An action that fails never stops the others.
 */
export interface ResetEvents {
  /**
   * The account ends: nothing of it may reach the next person, who waits for this. What they haven't sent or saved waits on
   * this computer for its own person, however it ends; after "token_refresh_failed", when they didn't leave by themselves,
   * also their tabs. "session_revoked": somebody ended it from elsewhere, mostly the person, by a new password.
   */
  reset: "logout" | "token_refresh_failed" | "session_revoked";
  /** The user can't reach this organisation any more. Of its spaces each is told as gone, too. */
  organizationLost: string;
  /** A space has gone, and nothing unsaved is left in it. */
  spaceGone: string;
  /** The connection is back: in the selected organisation something may have changed without a word. Whoever
   *  can't load it anew fails, and is asked again. */
  reconnected: string;
  /** The machine has woken up: what waited for an answer may have waited for hours. */
  awake: void;
}

export type ResetEvent = keyof ResetEvents;
type ResetAction = (about: never) => void | Promise<void>;

/** An action that hangs must not keep a sign-out from ending. */
const SIGN_OUT_LIMIT_MS = 5_000;

const log = createLogger("Resets");
const actions = new Map<ResetEvent, Map<string, ResetAction>>();

/** Registers an action, one for each name and event: a second registration replaces the first. */
export function registerResetAction<Event extends ResetEvent>(
  name: string,
  event: Event,
  action: (about: ResetEvents[Event]) => void | Promise<void>,
): void {
  if (!actions.has(event)) actions.set(event, new Map());
  actions.get(event)!.set(name, action);
}

interface ResettableStore<State> {
  getInitialState(): State;
  setState(state: State, replace: true): void;
}

/** Has a store simply start anew when the account ends. */
export function registerStoreReset<State>(name: string, store: ResettableStore<State>): void {
  registerResetAction(name, "reset", () => store.setState(store.getInitialState(), true));
}

/** Ends the account in this window. Settles when every action has run, failed or used up its time. */
export async function runAllResetActions(reason: ResetEvents["reset"]): Promise<void> {
  endAccountWatches();
  await runResetActions("reset", reason);
  // what was asked meanwhile was still asked for the last user
  endAccountWatches();
}

/** Tells all who registered, or those named in `only`. Answers the names of those that failed. */
export async function runResetActions<Event extends ResetEvent>(
  event: Event,
  about: ResetEvents[Event],
  only?: readonly string[],
): Promise<string[]> {
  const due = [...(actions.get(event) ?? [])].filter(([name]) => !only || only.includes(name));
  const outcomes = await Promise.all(
    due.map(async ([name, action]) => {
      try {
        const run = Promise.resolve().then(() => action(about as never));
        await (event === "reset" ? inTime(run) : run);
        return undefined;
      } catch (error) {
        // after an interruption the next one may come at once, and whoever failed is asked again
        log[event === "reconnected" ? "warn" : "error"](`"${name}" failed at "${event}":`, error);
        return name;
      }
    }),
  );
  return outcomes.filter((name) => name !== undefined);
}

async function inTime(run: Promise<void>): Promise<void> {
  const late = Symbol("late");
  if ((await withTimeout(run, SIGN_OUT_LIMIT_MS, late)) === late) throw new Error("did not end in time");
}
