import { createLogger } from "#src/services/log.ts";

/** What the boot says goes into the diagnostics as well: a start that failed is read there. */
export const mainLog = createLogger("Main");
export const bootLog = createLogger("Bootstrap");
const initLog = createLogger("Init");

/** Loads a module of the boot and says how long it took, so that a slow start shows where the time went. */
export async function timedLoad<Module>(name: string, load: () => Promise<Module>): Promise<Module> {
  const startedAt = performance.now();
  try {
    const module = await load();
    bootLog.debug(`${name} loaded in ${Math.round(performance.now() - startedAt)}ms`);
    return module;
  } catch (error) {
    bootLog.error(`${name} failed:`, error);
    throw error;
  }
}

/** Runs a start-up step that the window can do without. */
export function guardedInit(init: () => void, name: string): void {
  try {
    init();
  } catch (error) {
    initLog.error(`${name} failed:`, error);
  }
}
