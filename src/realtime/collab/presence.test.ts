/*
 * Checks how raw awareness states become the list of people in a document, by a fixed clock and
 * with client 1 as this window. States pass through `parseAwarenessStates`, in one test after the
 * activity log has restamped them. The peers that come out also feed the fingerprint.
 */
import { expect, it } from "vitest";
import { computePeersFingerprint, createActivityLog, parseAwarenessStates } from "./presence.ts";

const NOW = 1_000_000;
const person = (id: string) => ({ id, name: id.toUpperCase(), color: "#888" });
const parse = (...states: Parameters<typeof parseAwarenessStates>[0]) => parseAwarenessStates(states, 1, NOW);

it("shows each person once, where they were last active", () => {
  const peers = parse(
    { clientId: 1, user: person("me"), lastActive: NOW },
    { clientId: 2, user: person("ann"), lastActive: NOW - 10, cursor: "old" },
    { clientId: 3, user: person("bob") },
    { clientId: 4, user: person("ann"), lastActive: NOW - 5, cursor: "new" },
    { clientId: 5, user: person("ann"), lastActive: NOW - 5, cursor: "as old as the other" },
    { clientId: 6 },
    { clientId: 7, user: { name: "nobody" }, lastActive: NOW },
    { clientId: 8, user: person("gone"), lastActive: NOW - 90_001 },
    { clientId: 9, user: person("still here"), lastActive: NOW - 90_000, selectedNodes: "no list" },
  );
  // Ann keeps the place of her first window, as a map entry keeps its position when replaced.
  // Client 5 only ties with 4, and a tie replaces nothing. Bob has no time and so can't be stale;
  // 90,000 ms still counts, 90,001 doesn't.
  expect(peers.map(({ clientId }) => clientId)).toEqual([4, 3, 9]);
  expect(peers[0]).toMatchObject({ cursor: "new" });
  expect(peers[2]).not.toHaveProperty("selectedNodes");
});

it("shows people whose clock is wrong, and of their windows the one used last", () => {
  const byOwnClock = createActivityLog();
  const hour = 3_600_000;
  const states = [
    { clientId: 2, user: person("ann"), lastActive: NOW - hour },
    { clientId: 3, user: person("ann"), lastActive: NOW + hour },
  ];
  const shown = (now: number) => parseAwarenessStates(byOwnClock(states, now), 1, now);
  shown(NOW);
  // Only client 2 reports a new time, so it is restamped NOW + 10 while client 3 stays at NOW,
  // though its own clock runs an hour ahead.
  states[0]!.lastActive += 10;
  expect(shown(NOW + 10).map(({ clientId }) => clientId)).toEqual([2]);
  expect(shown(NOW + 100_000)).toEqual([]);
});

it("tells a change of people or selections from mere movement", () => {
  const of = (...states: object[]) =>
    computePeersFingerprint(parse(...states.map((state, index) => ({ clientId: index + 2, ...state }))));
  const [ann, bob] = [{ user: person("ann") }, { user: person("bob") }];
  const before = of(ann, bob);
  // Order and client ids differ here too: the lines are sorted, and no id of a window is in them.
  expect(of({ ...bob, cursor: 5, lastActive: NOW }, { ...ann, playhead: 7 })).toBe(before);
  expect(of({ ...ann, selectedNodes: ["a"] }, bob)).not.toBe(before);
  expect(of(ann)).not.toBe(before);
  expect(of()).toBe("");
});
