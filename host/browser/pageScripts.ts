import { setTimeout as sleep } from "node:timers/promises";
import { isAtWork, isOnSites, NIMLET } from "#protocol/api/nimlet.ts";
import { NIMLET_API, type NimletCall, type NimletWord, readNimletCall } from "#protocol/nimlets/calls.ts";
import { readJson } from "#protocol/values.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";

/** A script that somebody else has written, for the pages of some sites. */
export interface PageScript {
  /** The id of the installation. */
  id: string;
  sites: readonly string[];
  code: string;
}

export type ScriptsFor = (accountId: string, spaceId: string | undefined) => Promise<readonly PageScript[]>;

/** The scripts that a person has at work in a workspace, as the backend says. Asked anew when something has changed. */
export function createScriptList(requests: Pick<OwnRequests, "call">) {
  const known = new Map<string, Promise<readonly PageScript[]>>();

  const scriptsFor: ScriptsFor = (accountId, spaceId) => {
    if (!spaceId) return Promise.resolve([]);
    const key = `${accountId} ${spaceId}`;
    const standing = known.get(key) ?? read(accountId, spaceId);
    known.set(key, standing);
    standing.catch(() => known.delete(key));
    return standing;
  };
  return { scriptsFor, forget: () => known.clear() };

  async function read(accountId: string, space_id: string): Promise<readonly PageScript[]> {
    const options = { method: "GET", query: { space_id } } as const;
    const { instances } = await requests.call(accountId, NIMLET.INSTANCES, options);
    const written = instances.filter(({ nimlet }) => nimlet.content_script.trim() && nimlet.sites.length > 0);
    return written.filter(isAtWork).map(({ id, nimlet }) => ({
      id,
      sites: nimlet.sites,
      code: nimlet.content_script,
    }));
  }
}

interface Surroundings {
  ask(method: string, params?: object): Promise<unknown>;
  /** The id of the page as a whole. */
  frameId: string;
  onCall(scriptId: string, call: NimletCall | null): void;
}

const TELL = "norvaneNimlet";
/** How much a script may say at once. */
const LONGEST_WORD = 512 * 1024;
const MOST_CALLS_A_SECOND = 200;

/**
 * Scripts in one web page, each in a world of its own: it sees the page but not its variables, and the page doesn't see
 * it. None gets into a page of another site, also when the page changes while it comes.
 */
export function createPageScripts({ ask, frameId, onCall }: Surroundings) {
  const named = new Set<string>();
  /** The running scripts, by the world of each. */
  let running = new Map<number, PageScript>();
  let [second, calls] = [0, 0];

  return {
    /** Forgets the scripts, as another page has come. */
    clear: () => void (running = new Map()),

    async run(url: string, scripts: readonly PageScript[]) {
      const atWork = [...running.values()];
      const wanted = scripts.filter(
        ({ id, sites }) => isOnSites(url, sites) && !atWork.some((script) => script.id === id),
      );
      await Promise.all(wanted.map((script) => begin(script).catch(() => undefined)));
    },

    /** Whether a script works here that is none of these any more, or not in these words. */
    hasOthers: (scripts: readonly PageScript[]) =>
      [...running.values()].some(
        (own) => !scripts.some((each) => JSON.stringify(each) === JSON.stringify(own)),
      ),

    /** Takes a message of a page's scripts, and answers whether it was one of theirs. */
    hear({ name, payload, executionContextId }: Record<string, unknown>): boolean {
      if (name !== TELL) return false;
      const script = running.get(Number(executionContextId));
      const now = Math.floor(Date.now() / 1_000);
      if (now !== second) [second, calls] = [now, 0];
      if (!script || ++calls > MOST_CALLS_A_SECOND || String(payload).length > LONGEST_WORD) return true;
      const call = readNimletCall(readJson(String(payload)));
      if (call) onCall(script.id, call);
      return true;
    },

    async tell(scriptId: string, word: NimletWord) {
      const worlds = [...running].filter(([, { id }]) => id === scriptId);
      const expression = `norvaneHear(${JSON.stringify(word)})`;
      await Promise.all(
        worlds.map(([contextId]) =>
          ask("Runtime.evaluate", { expression, contextId }).catch(() => undefined),
        ),
      );
    },
  };

  async function begin(script: PageScript) {
    const worldName = `nimlet ${script.id}`;
    if (!named.has(worldName))
      await ask("Runtime.addBinding", { name: TELL, executionContextName: worldName });
    named.add(worldName);
    const world = (await ask("Page.createIsolatedWorld", { frameId, worldName })) as {
      executionContextId: number;
    };
    const contextId = world.executionContextId;
    const evaluate = async (expression: string) => {
      const options = { contextId, awaitPromise: true, returnByValue: true };
      return (await ask("Runtime.evaluate", { expression, ...options })) as { result?: { value?: unknown } };
    };
    // the world lives as long as its page, so that what holds now holds for the script
    const address = String((await evaluate(READY)).result?.value);
    // a page that came meanwhile has asked for it, too
    if (!isOnSites(address, script.sites) || running.has(contextId)) return;
    running.set(contextId, script);
    await evaluate(`globalThis.norvaneHear = (${NIMLET_API})((call) => ${TELL}(JSON.stringify(call))); 0`);
    onCall(script.id, null);
    // a script that calculates for ever holds up its own page alone
    await Promise.race([ask("Runtime.evaluate", { expression: script.code, contextId }), sleep(1_000)]);
  }
}

/** Scripts count on a page that has its content. */
const READY = `new Promise((resolve) => {
  const tell = () => resolve(location.href);
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", tell, { once: true });
  else tell();
})`;
