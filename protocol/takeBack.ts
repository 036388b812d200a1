/** How an agent's step left one piece: a file, a block, a cell. What isn't there is a value, too, such as null. */
export interface PieceStep<Value> {
  before: Value;
  after: Value;
}

export type TakeBack<Value> =
  /** What the piece was before the first of the steps. */
  | { to: Value }
  /** Somebody else has changed it since the last step, or between two of them. */
  | { reason: "changed_since" | "changed_between" };

/**
 * Whether a piece can go back to before these steps, given in their order, at least one: only when nobody else had a
 * hand in it. `now` is the piece as it is.
 */
export function planTakeBack<Value>(
  steps: readonly PieceStep<Value>[],
  now: Value,
  isSame: (one: Value, other: Value) => boolean = Object.is,
): TakeBack<Value> {
  if (!isSame(now, steps.at(-1)!.after)) return { reason: "changed_since" };
  const isUnbroken = steps.every(
    (step, index) => index === 0 || isSame(steps[index - 1]!.after, step.before),
  );
  return isUnbroken ? { to: steps[0]!.before } : { reason: "changed_between" };
}

/**
 * Those of the steps that still stand: where the piece is as an earlier one left it, the later ones have been taken back
 * already. For contents alone, which nobody hits upon by chance; a cell's history tells itself what was taken back.
 */
export function standingSteps<Value, Step extends PieceStep<Value>>(
  steps: readonly Step[],
  now: Value,
  isSame: (one: Value, other: Value) => boolean = Object.is,
): readonly Step[] {
  const last = steps.findLastIndex(({ after }) => isSame(now, after));
  return last < 0 ? steps : steps.slice(0, last + 1);
}
