import type { NimletCallName } from "#protocol/nimlets/calls.ts";

const MINUTE = 60_000;

/** What one Nimlet may ask for within a time, all its parts together. */
const LIMITS: Record<NimletCallName, { most: number; within: number }> = {
  agent: { most: 30, within: 60 * MINUTE },
  notify: { most: 3, within: MINUTE },
  runAutomation: { most: 10, within: 60 * MINUTE },
  writeRecords: { most: 30, within: MINUTE },
  get: { most: 100, within: 1_000 },
  set: { most: 100, within: 1_000 },
  send: { most: 200, within: 1_000 },
};

/** The moments at which Nimlets have asked for something. */
export type AskedBefore = readonly { instanceId: string; name: NimletCallName; at: number }[];

/** Counts a Nimlet's call; null when there are too many. */
export function countCall(before: AskedBefore, call: AskedBefore[number]): AskedBefore | null {
  const lasting = before.filter(({ name, at }) => call.at - at < LIMITS[name].within);
  const same = lasting.filter(({ instanceId, name }) => instanceId === call.instanceId && name === call.name);
  return same.length >= LIMITS[call.name].most ? null : [...lasting, call];
}
