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
