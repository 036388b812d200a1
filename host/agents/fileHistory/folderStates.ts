import { setTimeout as sleep } from "node:timers/promises";

/** A state of a folder, and when taking it began. */
export interface StateAt<State> {
  state: State | null;
  begunAt: number;
}

interface Boundary {
  /** Takes the state now: nobody waits any longer for company. */
  hurry(): void;
  done: Promise<void>;
  changes: (() => void)[];
}

/** How long whoever ends waits for somebody who begins: one state does for both. */
const COMPANY_MS = 20;
/** So long ago may a state have been taken for somebody who begins: what a person saves since would count as theirs. */
const FRESH_MS = 50;

/**
 * Cuts what happens in a folder into stretches, each between two states, and tells who was at work in it. So whatever
 * overlaps is told apart as far as it can be.
 */
export function createFolderStates<State, Worker>(
  take: () => Promise<State>,
  /** Answers when the stretch is noted; the next state waits for it. */
  onStretch: (from: StateAt<State>, to: StateAt<State>, workers: readonly Worker[]) => Promise<void>,
) {
  const atWork = new Set<Worker>();
  let last: StateAt<State> = { state: null, begunAt: 0 };
  let takenAt = -Infinity;
  /** Whether an agent's tool has written since the last state began to be taken. */
  let isOutdated = false;
  let taking: Promise<void> = Promise.resolve();
  /** The state that has not begun to be taken. */
  let next: Boundary | undefined;
  let isTaking = false;

  return {
    /** Begins work, on a state that shows the folder before it. */
    async enter(worker: Worker) {
      next?.hurry();
      await taking;
      if (isFresh()) atWork.add(worker);
      else await cut(() => atWork.add(worker), { isUrgent: true });
    },

    /** Leaves, and answers when it is noted what was done. */
    leave: (worker: Worker) => cut(() => atWork.delete(worker), { isUrgent: false }),

    /** A state for whoever begins soon. */
    async prepare(): Promise<StateAt<State>> {
      next?.hurry();
      await taking;
      if (!isFresh()) await cut(() => undefined, { isUrgent: true });
      return last;
    },

    /** Called when a tool has written: even a state of just now is too old for whoever begins. */
    outdate: () => void (isOutdated = true),

    isIdle: () => atWork.size === 0 && !next && !isTaking,
  };

  function isFresh() {
    const isRecent = performance.now() - takenAt < FRESH_MS && !isOutdated;
    return !next && atWork.size === 0 && last.state !== null && isRecent;
  }

  function cut(change: () => void, { isUrgent }: { isUrgent: boolean }): Promise<void> {
    next ??= begin();
    next.changes.push(change);
    if (isUrgent) next.hurry();
    return next.done;
  }

  function begin(): Boundary {
    const company = Promise.withResolvers<void>();
    const boundary: Boundary = { hurry: company.resolve, changes: [], done: Promise.resolve() };
    const earlier = taking;
    boundary.done = taking = (async () => {
      await Promise.all([earlier, Promise.race([company.promise, sleep(COMPANY_MS)])]);
      next = undefined;
      isTaking = true;
      isOutdated = false;
      const begunAt = Date.now();
      const state = await take().catch(() => null);
      const workers = [...atWork];
      const reached = { state, begunAt };
      if (workers.length > 0) await onStretch(last, reached, workers);
      last = reached;
      takenAt = performance.now();
      for (const each of boundary.changes) each();
      isTaking = false;
    })();
    return boundary;
  }
}
