import { lazy } from "react";
import { loadAgain } from "#src/services/loadAgain.ts";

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
