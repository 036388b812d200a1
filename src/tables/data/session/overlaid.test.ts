/*
 * Checks that `overlaid` ends up with the server's list when a reading and a change cross on their
 * way. Answers queue up in the order of asking; each case lets the second arrive first, then the
 * rest follow.
 */
import { expect, test, vi } from "vitest";
import { overlaid } from "./overlaid.ts";

/** A server whose answers arrive when the test says so. */
function openList() {
  let onServer = ["a"];
  const onTheirWay: (() => void)[] = [];
  // The value is fixed at the time of asking, so a late answer carries the list as it stood then.
  const answer = <Answer>(value: Answer) =>
    new Promise<Answer>((arrive) => void onTheirWay.push(() => arrive(value)));
  const list = overlaid<readonly string[]>(
    [],
    () => answer(onServer),
    () => {},
  );
  return {
    list,
    add: (item: string) =>
      list.change({
        request: () => {
          onServer = [...onServer, item];
          return answer(item);
        },
        merge: (items, added) => [...items.filter((one) => one !== added), added],
      }),
    restore: () => (onServer = ["a"]),
    onServer: () => onServer,
    async arrive(place: number) {
      onTheirWay.splice(place, 1)[0]!();
      // Lets promise callbacks run, so that a request they make is queued before `arriveAll`
      // checks the length again.
      await new Promise((done) => setTimeout(done));
    },
    async arriveAll() {
      while (onTheirWay.length > 0) await this.arrive(0);
    },
  };
}

test.each([
  [
    "somebody restores a version before the answer to one's own change arrives",
    async ({ add, restore, list, arrive }: ReturnType<typeof openList>) => {
      void add("b");
      restore();
      void list.load();
      // The reading, `["a"]`, overtakes the answer "b", whose merge alone would leave `["a",
      // "b"]`.
      await arrive(1);
    },
  ],
  [
    "what was read before one's own change arrives after its answer",
    async ({ add, list, arrive }: ReturnType<typeof openList>) => {
      void list.load();
      void add("b");
      await arrive(1);
    },
  ],
])("the list is the server's when %s", async (_, happen) => {
  const opened = openList();
  await happen(opened);
  await opened.arriveAll();
  await vi.waitFor(() => expect(opened.list.read()).toEqual(opened.onServer()));
});
