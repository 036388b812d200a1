import type { AnimationTrigger } from "#protocol/slides/model.ts";

/** Effects that begin together. */
export interface PlayStep<Effect> {
  effects: readonly Effect[];
  /** When the effect begins, in milliseconds after the click. */
  offset: number;
  /** How long it takes until the last effect of the step has ended. */
  length: number;
}

/**
 * What happens at each click, step by step: "meantime" begins with the one before it, "auto" when all before it have
 * ended. The first click has begun with its page already where its first effect waits for none.
 */
export function playOrder<Effect extends { trigger: AnimationTrigger }>(
  effects: readonly Effect[],
  lengthOf: (effect: Effect) => number,
): PlayStep<Effect>[][] {
  const clicks = new Array<PlayStep<Effect>[]>();
  for (const effect of effects) {
    if (clicks.length === 0 || effect.trigger === "click") clicks.push([]);
    const steps = clicks.at(-1)!;
    const last = steps.at(-1);
    const length = lengthOf(effect);
    if (last && effect.trigger === "meantime")
      steps[steps.length - 1] = {
        ...last,
        effects: [...last.effects, effect],
        length: Math.max(last.length, length),
      };
    else steps.push({ effects: [effect], offset: last ? last.offset + last.length : 0, length });
  }
  return clicks;
}
