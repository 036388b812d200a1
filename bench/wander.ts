import { fewest, kindOf, placeOf, wander } from "../tests/wander/wander.ts";
import type { Bench } from "../scripts/bench.ts";

const MINUTE = 60_000;
const ROUNDS = 15;

/**
 * Ten minutes of two people who work at random, each time with a new seed, or, by `npm run bench -- wander 140`, this
 * one alone. It measures nothing, and so runs only when it is named.
 */
export default async function letWander({ browser }: Pick<Bench, "browser">) {
  if (!process.argv.includes("wander")) return {};
  const only = process.argv.map(Number).find((seed) => seed >= 0);
  const end = Date.now() + 10 * MINUTE;
  const known = new Set<string>();
  let runs = 0;
  for (let seed = only ?? Date.now() % 1e6; Date.now() < end; seed++) {
    const { room, isOnePerson } = placeOf(seed);
    const { faults, steps } = await wander(browser, seed, ROUNDS);
    runs++;
    console.log(`${faults.length > 0 ? "✗" : "✓"} ${seed} ${room}${isOnePerson ? ", one person" : ""}`);
    for (const fault of faults) console.log(`    ${fault}`);
    const fresh = faults.find((fault) => !known.has(kindOf(fault)));
    for (const fault of faults) known.add(kindOf(fault));
    if (fresh) {
      const few = await fewest(browser, seed, steps, fresh, Date.now() + 3 * MINUTE);
      console.log(`  ${few.length} of ${steps.length} steps lead there:`);
      for (const { by, do: gesture, what } of few) console.log(`    ${by} ${gesture} ${what}`);
    }
    if (only !== undefined) break;
  }
  return { "wander: runs, and kinds of faults": `${runs}, ${known.size}` };
}
