/** Loads a module of the boot and says how long it took, so that a slow start shows where the time went. */
export async function timedLoad<Module>(name: string, load: () => Promise<Module>): Promise<Module> {
  const startedAt = performance.now();
  try {
    const module = await load();
    console.debug(`[Bootstrap] ${name} loaded in ${Math.round(performance.now() - startedAt)}ms`);
    return module;
  } catch (error) {
    console.error(`[Bootstrap] ${name} failed:`, error);
    throw error;
  }
}

/** Runs a start-up step that the window can do without. */
export function guardedInit(init: () => void, name: string): void {
  try {
    init();
  } catch (error) {
    console.error(`[Init] ${name} failed:`, error);
  }
}
