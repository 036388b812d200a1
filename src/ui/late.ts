import { lazy } from "react";
import { delay } from "#src/services/flow.ts";

/** Together as long as Norvane's host may take to start anew. */
const WAITS_MS = [200, 600, 1_500, 3_000, 6_000];

/**
 * React's `lazy` for code that the host may not give at this moment: asked for only once, its place would stay broken.
 * Within `LateParts` it shows at once when it is there.
 */
export const late: typeof lazy = (load) =>
  lazy(async () => {
    try {
      return await loadAgain(load);
    } finally {
      for (const tell of waiting) tell();
    }
  });

const waiting = new Set<() => void>();

/** Tells whenever the code of some late component has come, until the answered function is called. */
export function onLoaded(tell: () => void): () => void {
  waiting.add(tell);
  return () => void waiting.delete(tell);
}

export async function loadAgain<Module>(load: () => Promise<Module>): Promise<Module> {
  for (const wait of WAITS_MS)
    try {
      return await load();
    } catch (error) {
      if (!isAway(error)) throw error;
      await delay(wait);
    }
  return load();
}

/** What a module itself throws, it would throw again. */
const isAway = (error: unknown) =>
  error instanceof Error && /dynamically imported|preload/i.test(error.message);
