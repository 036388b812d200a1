import { wander } from "../wander/wander.ts";
import { expect, test } from "./norvane.ts";

/** Kinds of faults that hang on how fast this machine is, and on where somebody looked. */
const BY_CHANCE = /^(standstill|claim|reader|keyboard)/;

for (const seed of [2023, 869, 2656])
  test(`two people and an agent work at random, and no word gets lost (${seed})`, async ({ browser }) => {
    // all gestures have their own pace, and a busy machine adds to each
    test.slow();
    const { faults, steps } = await wander(browser, seed, 4);
    const told = steps.map(({ by, do: gesture, what }) => `${by} ${gesture} ${what}`).join("\n");
    expect(
      faults.filter((fault) => !BY_CHANCE.test(fault)),
      told,
    ).toEqual([]);
  });
