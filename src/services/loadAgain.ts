import { delay } from "./flow.ts";

/** How long to wait before each new try; together as long as Norvane's host may take to start anew. */
const WAITS_MS = [200, 600, 1_500, 3_000, 6_000];

/** Loads code or texts, and tries again where the host may not give them at this moment. */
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

/** Whether a module couldn't be loaded. What a module itself throws, it would throw again. */
const isAway = (error: unknown) =>
  error instanceof Error && /dynamically imported|preload/i.test(error.message);
