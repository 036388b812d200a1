/*
 * Loads an address in a browser and gives back its title, its text as markdown and the barrier it
 * puts up, if there is one. Reads that overlap, or follow within a minute, share one browser
 * process, but each has its own browser context, proxy and DevTools session, whose events reach it
 * through the `hear` map. `judge` decides on each request that the browser pauses, while the proxy
 * has rules of its own for addresses. However a read ends, its session, context and proxy are
 * taken down.
 */
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import { HostFailure } from "../core/failure.ts";
import type { AccessBarrierKind } from "#protocol/agent/interactions.ts";
import { createProxy } from "../processes/proxy.ts";
import { addressOf } from "../processes/registries.ts";
import { barrierIn, type PageSigns, readPageSigns } from "./barrier.ts";
import { readPageText } from "./pageText.ts";
import {
  type BrowserProgram,
  canShowPages,
  identityOf,
  type RunningBrowser,
  startBrowser,
} from "./program.ts";

export interface PageWish {
  url: string;
  /** Whether the page may lead to another site, or reach one from a private network. */
  mayReach(address: string): Promise<boolean>;
  /**
   * Aborting it while the page loads makes the read fail with the signal's reason.
   */
  signal: AbortSignal;
}

export interface ReadPage {
  /** Where the address has led. */
  url: string;
  title: string;
  markdown: string;
  /** How the page keeps out whoever it doesn't know. */
  barrier?: AccessBarrierKind | undefined;
}

export type PageReader = ReturnType<typeof createPageReader>;

const PATIENCE_MS = 30_000;
/** How long a page must be quiet: many fetch their words after they have loaded. */
const QUIET_MS = 400;
const MOST_QUIET_MS = 3_000;
const REST_MS = 60_000;
/**
 * Kinds of things that are left out of a read page: nobody looks at them, and their addresses could carry something
 * out.
 */
const LEFT_OUT = ["Image", "Media", "Font", "Ping", "CSPViolationReport"];

/** Reads web pages for agents, each in a browser that knows nobody: no sign-ins, and nothing of the page before. */
export function createPageReader(program: BrowserProgram | undefined, language: () => string) {
  // Holds the promise and not the browser, so that reads which come during the start wait for the
  // same one. `forget` empties it, and the next read then starts a new browser.
  let running: Promise<{ browser: RunningBrowser; hear: Hearing }> | undefined;
  let reading = 0;
  let resting: NodeJS.Timeout | undefined;

  return {
    isThere: canShowPages(program),

    async read(wish: PageWish): Promise<ReadPage> {
      clearTimeout(resting);
      reading++;
      try {
        running ??= start();
        const { browser, hear } = await running;
        return await readIn(browser, hear, wish);
      } finally {
        reading--;
        // Counts from the end of the last read under way, and the next read clears it. Without
        // `unref`, the wait alone would keep the process alive for a minute.
        if (reading === 0) resting = setTimeout(() => void end(), REST_MS).unref();
      }
    },

    close: end,
  };

  async function start() {
    if (!canShowPages(program))
      throw new HostFailure("NO_BROWSER", "Web pages can't be read on this computer.");
    const profile = await mkdtemp(join(tmpdir(), "norvane-reading-"));
    const forget = () => {
      running = undefined;
      void rm(profile, { recursive: true, force: true, maxRetries: 5 });
    };
    // A failed start must not stay in `running`, or each later read would get the same error; its
    // profile folder goes, too.
    const browser = await startBrowser(program, profile, forget).catch((error) => {
      forget();
      throw error;
    });
    // The browser's events are listened to once and handed on by session id. Events of a session
    // that has no entry, as after its read has ended, are dropped.
    const hear: Hearing = new Map();
    for (const event of [
      "Fetch.requestPaused",
      "Network.requestWillBeSent",
      "Network.responseReceived",
      "Page.loadEventFired",
    ])
      browser.devtools.on(event, (params, sessionId) => hear.get(sessionId ?? "")?.(event, params));
    return { browser, hear };
  }

  async function end() {
    clearTimeout(resting);
    // Waits for a start that is still under way, so that its browser is ended as well; a failed
    // start leaves nothing to end.
    await (await running?.catch(() => undefined))?.browser.end();
  }

  async function readIn(
    { devtools, userAgent }: RunningBrowser,
    hear: Hearing,
    wish: PageWish,
  ): Promise<ReadPage> {
    const { url, mayReach, signal } = wish;
    const asked = new URL(url);
    const isPrivate = isPrivateHost(url);
    // Filled by the proxy while the page loads, and compared with the final address to tell the
    // proxy's own answer from a page.
    const refused: string[] = [];
    const proxy = createProxy({
      // the person has allowed this very site, wherever it lies
      registries: async () => (isPrivate ? [addressOf(asked)] : []),
      // what a private page knows could leave with it
      mayReach: (address) => (isPrivate ? mayReach(address) : Promise.resolve(true)),
      onReach: (address, isAllowed) => void (isAllowed || refused.push(address)),
    });
    proxy.listen(0, "127.0.0.1");
    await once(proxy, "listening");
    // Cookies and storage belong to the context, so even reads at the same time share none.
    // `disposeOnDetach` lets the browser drop it if the connection breaks before `finally` can.
    const { browserContextId } = await devtools.ask("Target.createBrowserContext", {
      disposeOnDetach: true,
      proxyServer: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
      // else this machine is reached directly
      proxyBypassList: "<-loopback>",
    });
    let session = "";
    try {
      // Starts blank, so that interception and the user agent are in place before the first real
      // request goes out.
      const { targetId } = await devtools.ask("Target.createTarget", {
        url: "about:blank",
        browserContextId,
      });
      session = String((await devtools.ask("Target.attachToTarget", { targetId, flatten: true })).sessionId);
      const ask = (method: string, params?: object) => devtools.ask(method, params, session);
      const loaded = Promise.withResolvers<void>();
      let lastRequest = 0;
      let elsewhere = "";
      let status = 200;

      hear.set(session, (event, params) => {
        if (event === "Page.loadEventFired") return loaded.resolve();
        if (event === "Network.requestWillBeSent") return void (lastRequest = performance.now());
        if (event === "Network.responseReceived") {
          const { type, frameId, response } = params as unknown as Answered;
          // The main frame has the target's id. Without this check, the status of an embedded
          // frame could stand in for the page's own and mislead `barrierIn`.
          if (type === "Document" && frameId === targetId) status = response.status;
          return;
        }
        void judge(params as never);
      });
      const judge = async ({ requestId, resourceType, frameId, request }: Paused) => {
        const isPage = resourceType === "Document" && frameId === targetId;
        const next = URL.parse(request.url);
        const leads = isPage && next !== null && !isSameSite(asked, next);
        const isAllowed =
          !LEFT_OUT.includes(resourceType) && (!leads || (await mayReach(next.host).catch(() => false)));
        if (leads && !isAllowed) elsewhere = request.url;
        // A paused request hangs until it is answered, so refused ones need their answer as well.
        // The session may be gone by then, hence the `catch`.
        await ask(
          isAllowed ? "Fetch.continueRequest" : "Fetch.failRequest",
          isAllowed ? { requestId } : { requestId, errorReason: "BlockedByClient" },
        ).catch(() => undefined);
      };

      await Promise.all([
        ask("Page.enable"),
        ask("Network.enable"),
        ask("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
        ask("Emulation.setUserAgentOverride", identityOf(userAgent, language())),
      ]);
      // Resolves instead of failing: after 30 seconds, whatever the page shows by then is read.
      // `stopped` does fail the read.
      const impatience = sleep(PATIENCE_MS, undefined, { ref: false });
      const stopped = new Promise<never>((_, reject) =>
        signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true }),
      );
      const work = async () => {
        const { errorText } = (await ask("Page.navigate", { url })) as { errorText?: string };
        // Comes before `errorText`, because a refused redirect fails the navigation too and would
        // be told as unreachable.
        if (elsewhere)
          throw new HostFailure("LEADS_ELSEWHERE", `The page leads to ${new URL(elsewhere).host}.`);

        if (errorText === "net::ERR_ABORTED")
          throw new HostFailure("NO_PAGE", "This is a file to download, and no page.");
        if (errorText) throw new HostFailure("UNREACHABLE", `The page can't be reached: ${errorText}`);
        await loaded.promise;
        // Quiet counts from the load or the last request, whichever is later. With a last request
        // 200 ms after the load, the wait ends at about 600 ms; a page that asks every 100 ms is
        // read after about 3,000.
        const since = performance.now();
        while (
          performance.now() - Math.max(lastRequest, since) < QUIET_MS &&
          performance.now() - since < MOST_QUIET_MS
        )
          await sleep(50);
      };
      await Promise.race([work(), impatience, stopped]);

      // Both functions are put into the expression as source text, so they run in the page and can
      // use nothing from their modules. The inner timeout stops a slow evaluation; the outer one
      // covers a browser that gives no answer, and leaves `page` undefined.
      const { result } = (await Promise.race([
        ask("Runtime.evaluate", {
          expression: `({ url: location.href, ...(${readPageText})(), ...(${readPageSigns})() })`,
          returnByValue: true,
          timeout: 5_000,
        }),
        sleep(6_000, { result: {} }, { ref: false }),
      ])) as { result: { value?: ReadPage & { type: string } & Omit<PageSigns, "status"> } };
      const page = result.value;
      // Asked again, since a script may have tried to lead away after the navigation had
      // succeeded.
      if (elsewhere)
        throw new HostFailure("LEADS_ELSEWHERE", `The page leads to ${new URL(elsewhere).host}.`);
      // Still blank means that patience ran out before any page took the place of the first one.
      if (!page || page.url === "about:blank")
        throw new HostFailure("NO_ANSWER", "The page did not answer in time.");
      // the proxy's own words, in place of the page
      if (refused.includes(new URL(page.url).host)) throw new HostFailure("UNREACHABLE", page.markdown);
      if (/pdf/.test(page.type)) throw new HostFailure("NO_PAGE", "This is a PDF, and no page.");
      const barrier = barrierIn({ ...page, status }, page.markdown);
      return { url: page.url, title: page.title, markdown: page.markdown, barrier };
    } finally {
      hear.delete(session);
      await devtools.ask("Target.disposeBrowserContext", { browserContextId }).catch(() => undefined);
      // `close` only stops new connections; those that are kept open have to be cut.
      proxy.close();
      proxy.closeAllConnections();
    }
  }
}

type Hearing = Map<string, (event: string, params: Record<string, unknown>) => void>;

interface Answered {
  type: string;
  frameId?: string;
  response: { status: number };
}

interface Paused {
  requestId: string;
  resourceType: string;
  frameId: string;
  request: { url: string };
}

/** Whether two addresses are of one site: sites lead from one of these to the other by themselves. */
export const isSameSite = (one: URL, other: URL): boolean => bare(one) === bare(other);
const bare = ({ hostname, port }: URL) => `${hostname.replace(/^www\./, "")}:${port}`;
