/*
 * Checks on real repositories in a temporary folder which states tidyCheckpoints lets go. Git
 * prunes by the times of object files, so the helper takes states one after another and sets back
 * the times of what each one added. The function it returns then tells which ages can still be
 * compared.
 */
import { globSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createCheckpoints } from "./checkpoints.ts";
import { tidyCheckpoints } from "./tidy.ts";

const DAY_MS = 24 * 60 * 60_000;
let base: string;
let root: string;
let folder: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), "norvane-tidy-"));
  [root, folder] = [join(base, "checkpoints"), join(base, "work")];
  mkdirSync(folder);
});
afterEach(() => rmSync(base, { recursive: true }));

/** States of the folder, which were taken so many days ago. */
async function keepStates(...days: number[]) {
  const checkpoints = createCheckpoints(root, base);
  const states = new Map<number, string>();
  for (const age of days) {
    writeFileSync(join(folder, "a.txt"), `${age} days ago`);
    const before = new Set(globSync(join(root, "*/objects/??/*")));
    states.set(age, (await checkpoints.writeTree(folder)).treeHash!);
    const then = new Date(Date.now() - age * DAY_MS);
    for (const object of globSync(join(root, "*/objects/??/*")))
      if (!before.has(object)) utimesSync(object, then, then);
  }
  return async () => {
    // A comparison needs both states, so the last age given must be one that survives, or none
    // would count as standing.
    const found = await Promise.all(
      days.map(async (age) =>
        (await checkpoints.diff(folder, states.get(age)!, states.get(days.at(-1)!)!)).success ? age : [],
      ),
    );
    return found.flat();
  };
}

test("once a week, states go that are older than 90 days", async () => {
  const standing = await keepStates(100, 40, 0);
  await tidyCheckpoints(root);
  expect(await standing()).toEqual([40, 0]);
  const soon = Date.now() + 60 * DAY_MS;
  // A day after the first run its mark still holds this one back, even with no room allowed.
  await tidyCheckpoints(root, 0, Date.now() + DAY_MS);
  expect(await standing()).toEqual([40, 0]);
  // Sixty days on, 40 has become 100 and passes 90, while 0 is only 60.
  await tidyCheckpoints(root, undefined, soon);
  expect(await standing()).toEqual([0]);
});

test("the oldest go sooner when all need too much room", async () => {
  const standing = await keepStates(40, 10, 1, 0);
  // The size stays above 0, so the limits go down to 2 days: 40 and 10 are past that, 1 isn't.
  await tidyCheckpoints(root, 0);
  expect(await standing()).toEqual([1, 0]);
});
