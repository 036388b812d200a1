import { join } from "node:path";

/** Where Node keeps what it has made of our modules, so that whatever loads them again starts in a fraction of the time. */
export const COMPILE_CACHE = join(import.meta.dirname, "../.cache/node");

/**
 * The environment for threads and programs of our own with that folder for compiled modules, which they don't inherit.
 * Programs of other people get none of it.
 */
export const withCompileCache = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv => ({
  ...env,
  NODE_COMPILE_CACHE: COMPILE_CACHE,
});
