/*
 * Folds short lists of lines into facts and checks what comes out: the messages in their order,
 * the keys that wait to be sent, and the revision. The result then goes through `linesAnew` and is
 * folded once more, which must lose neither a message nor a waiting change.
 */
import { expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { RunState } from "#protocol/api/chat.ts";
import { factsOf, type Line, linesAnew } from "./facts.ts";

const stored = (id: string, content = id) => ({ id, content }) as StoredMessage;
const own = (id: string, content?: string): Line => ({ message: stored(id, content) });
const known = (id: string): Line => ({ known: stored(id) });
const sent = (id: string, revision: number | null): Line => ({ sent: id, revision });
const run: Line = { run: { run_id: "r" } as RunState };

it.each<[what: string, lines: Line[], texts: string, unsent: string, revision: number | null]>([
  ["what was written here waits", [own("a"), own("b")], "a b", "a b", 0],
  ["a message keeps its place in its last form", [own("a"), own("b"), own("a", "A")], "A b", "a b", 0],
  ["what has arrived waits no more", [own("a"), sent("a", 1)], "a", "", 1],
  ["a removal waits, too", [own("a"), sent("a", 1), { removed: "a" }], "", "a", 1],
  ["the backend's own needn't go there", [known("a"), sent("", 4)], "a", "", 4],
  ["somebody else has written", [own("a"), sent("a", null)], "a", "", null],
  ["the state of a run waits", [run, known("a")], "a", "run", 0],
])("%s", (_what, lines, texts, unsent, revision) => {
  const facts = factsOf(lines);
  expect([...facts.messages.values()].map(({ content }) => content).join(" ")).toBe(texts);
  expect([...facts.unsent.keys()].join(" ")).toBe(unsent);
  expect(facts.revision).toBe(revision);
  // read anew, and with nothing new at the backend, it comes to the same
  const fromBackend = [...facts.messages.values()].filter(({ id }) => !facts.unsent.has(id));
  // In the removal case nothing is known and `a` waits without a message, so the new lines end
  // with `{ removed: "a" }`: folded, `a` is again absent and again unsent.
  const anew = factsOf(linesAnew(facts, fromBackend, 7));
  // Sorted, because messages that wait come after the known ones and may change places.
  expect([...anew.messages.keys()].toSorted()).toEqual([...facts.messages.keys()].toSorted());
  expect([...anew.unsent.keys()].toSorted()).toEqual([...facts.unsent.keys()].toSorted());
});
