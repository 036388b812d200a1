import { join } from "node:path";

/** Where Node keeps what it has made of our modules, so that whatever loads them again starts in a fraction of the time. */
export const COMPILE_CACHE = join(import.meta.dirname, "../.cache/node");

/** For threads and programs of our own, which don't inherit it. Programs of other people get none of it. */
export const withCompileCache = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv => ({
  ...env,
  NODE_COMPILE_CACHE: COMPILE_CACHE,
});
