import { createRequire } from "node:module";
import { type Environment, populateGlobal } from "vitest/runtime";

/** Names that the tests take from the page itself, where Node has others of these names. */
const ALSO_OF_THE_PAGE = [
  "Request",
  "Response",
  "MessagePort",
  "fetch",
  "Headers",
  "AbortController",
  "AbortSignal",
  "URL",
  "URLSearchParams",
  "FormData",
];

/** Loads a module as Node does it: an import would have Vite make the file anew. */
const load = createRequire(import.meta.url);

/** A simulated document, as Vitest's own "happy-dom" gives it, but loaded in a quarter of the time. */
const environment: Environment = {
  name: "pages",
  viteEnvironment: "client",
  async setup(global: typeof globalThis, options) {
    const { GlobalWindow } = load(options["document"]) as typeof import("happy-dom");
    const window = new GlobalWindow({
      console: global.console,
      url: "http://localhost:3000",
      settings: { disableErrorCapturing: true } as object,
    });
    const { keys, originals } = populateGlobal(global, window, {
      bindFunctions: true,
      additionalKeys: ALSO_OF_THE_PAGE,
    });
    return {
      async teardown() {
        await window.happyDOM.abort();
        window.close();
        for (const key of keys) Reflect.deleteProperty(global, key);
        for (const [key, original] of originals) Reflect.set(global, key, original);
      },
    };
  },
};
export default environment;
