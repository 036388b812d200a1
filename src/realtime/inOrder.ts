/** Numbered changes that events bring, applied in their order and none twice. */
export interface InOrder<Change> {
  /** The version of what is held; undefined before the first reading. */
  version(): number | undefined;
  /** Everything up to this version has been read. Whoever answers from now on may count from another beginning. */
  start(version: number): void;
  take(change: Change): void;
  /** The answer to an own change: its event may come later, or others before it. */
  answered(change: NumberedChange): void;
  /** Something was missed, or may have been: asks for what came since. */
  ask(): void;
  end(): void;
}

export interface NumberedChange {
  latest_version: number;
  /** The version before the change: whoever holds it has everything before the change. */
  previous_version: number;
}

interface InOrderOptions<Change> {
  apply(change: Change): void;
  /** Reads and applies what came since a version. Answers the newest one. */
  catchUp(since: number): Promise<number>;
  /** An event that doesn't say what has changed. */
  isComplete?(change: Change): boolean;
}

const RETRY_STEP_MS = 5_000;
const LONGEST_RETRY_MS = 60_000;

export function takeInOrder<Change extends NumberedChange>({
  apply,
  catchUp,
  isComplete = () => true,
}: InOrderOptions<Change>): InOrder<Change> {
  let version: number | undefined;
  let waiting: Change[] = [];
  let isAsking = false;
  /** Whether somebody asked again while an answer was on its way. */
  let isAskedAgain = false;
  /** How many were asked for: what was before the last one counts differently. */
  let starts = 0;
  let failures = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let hasEnded = false;

  function takeWaiting(): void {
    const due = waiting.sort((one, other) => one.latest_version - other.latest_version);
    waiting = [];
    for (const change of due) take(change);
  }

  function take(change: Change): void {
    if (hasEnded || (version !== undefined && change.latest_version <= version)) return;
    if (version === undefined || isAsking) {
      waiting.push(change);
      return;
    }
    if (change.previous_version === version && isComplete(change)) {
      version = change.latest_version;
      apply(change);
    } else {
      waiting.push(change);
      void ask();
    }
  }

  async function ask(): Promise<void> {
    if (hasEnded || version === undefined) return;
    if (isAsking) {
      isAskedAgain = true;
      return;
    }
    clearTimeout(retry);
    isAsking = true;
    const begun = starts;
    try {
      const latest = await catchUp(version);
      if (begun !== starts) return;
      version = Math.max(version, latest);
      failures = 0;
      // events that don't say what has changed were answered just now
      waiting = waiting.filter((change) => change.latest_version > version!);
    } catch {
      if (begun !== starts) return;
      failures++;
      if (!hasEnded)
        retry = setTimeout(() => void ask(), Math.min(failures * RETRY_STEP_MS, LONGEST_RETRY_MS));
      return;
    } finally {
      if (begun === starts) isAsking = false;
    }
    if (isAskedAgain) {
      isAskedAgain = false;
      await ask();
    } else takeWaiting();
  }

  return {
    version: () => version,
    start(read) {
      if (version !== undefined) waiting = [];
      version = read;
      starts++;
      isAsking = isAskedAgain = false;
      takeWaiting();
    },
    take,
    answered(change) {
      if (change.previous_version === version && !isAsking) version = change.latest_version;
    },
    ask: () => void ask(),
    end() {
      hasEnded = true;
      waiting = [];
      clearTimeout(retry);
    },
  };
}
