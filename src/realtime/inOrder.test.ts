/*
 * Checks that a new start makes an older catch-up answer void, along with the changes that waited
 * for it.
 */
import { expect, test } from "vitest";
import { takeInOrder } from "./inOrder.ts";

test("what was asked for before another one answers doesn't hide what that one tells", async () => {
  const asked = Promise.withResolvers<number>();
  const applied: number[] = [];
  const changes = takeInOrder({
    apply: ({ latest_version }) => applied.push(latest_version),
    catchUp: () => asked.promise,
  });
  changes.start(1);
  changes.ask();
  changes.take({ latest_version: 9, previous_version: 8 });
  // it counts for itself, from where the window was
  changes.start(1);
  changes.take({ latest_version: 2, previous_version: 1 });
  // Had this 9 been accepted, the version would jump from 2 to 9 and change 3 would be dropped as
  // old.
  asked.resolve(9);
  await new Promise(setImmediate);
  changes.take({ latest_version: 3, previous_version: 2 });
  expect(applied).toEqual([2, 3]);
});
