import type { RunRef } from "./contracts.ts";

/** A run, whoever started it, and so on, up to the run that answers the person. */
export const lineageOf = (run: RunRef): [RunRef, ...RunRef[]] =>
  run.child ? [run, ...lineageOf(run.child.parent)] : [run];

/** The run that answers the person. */
export const rootOf = (run: RunRef): RunRef => lineageOf(run).at(-1)!;

/** How deep a subagent works; 0 for the agent that the person speaks with. */
export const depthOf = (run: RunRef): number => lineageOf(run).length - 1;
