/*
 * Runs web pages in browsers on the host and lets windows watch and steer them. Opening a page
 * finds an environment of the signed-in account, then its one running browser, then creates a
 * target there, which `follow` wraps and enters in `shown`. State, frames and menu notices flow
 * out to the windows in `watching`; actions and input come back through `find`, which checks the
 * account. Two timers clean up: one ends a page without windows, the other a browser without
 * pages. Ending a page must go through `drop`, since that keeps `shown` and the browser's timer in
 * step.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { AuthChange } from "#protocol/host/auth.ts";
import type {
  BrowserEnvironmentOperations,
  BrowserViewOperations,
  WebPageNotice,
  WebPageRequest,
  WebPageSize,
  WebPageState,
} from "#protocol/host/browserView.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";
import { attempt, HostFailure } from "../core/failure.ts";
import { createQueues } from "../core/queue.ts";
import { createEnvironments } from "./environments.ts";
import { type BrowserProgram, canShowPages, type RunningBrowser, startBrowser } from "./program.ts";
import type { NimletOperations, PageScriptCall } from "#protocol/host/nimlets.ts";
import type { ScriptsFor } from "./pageScripts.ts";
import { isSameSite, type ReadPage } from "./readPage.ts";
import { createWebPage, PAGE_EVENTS, type WebPage } from "./webPage.ts";

export interface WebPagesOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  program: BrowserProgram | undefined;
  pages: ConnectedPages;
  /** The person whose windows these are; empty while nobody is signed in. */
  accountId(): Promise<string>;
  /**
   * Asked anew for each page, so a changed language reaches the pages that begin after it.
   */
  language(): string;
  /** The scripts of others for the pages of a workspace. */
  scriptsFor?: ScriptsFor;
}

/** The host's part of a namespace. */
type WithoutEvents<Operations> = {
  /**
   * Mapping a key to `never` removes it: `onFrame` matches `on${string}` and goes, while `open`
   * does not match and stays. Events are sent through `pages` instead.
   */
  [Name in keyof Operations as Name extends `on${string}` ? never : Name]: Operations[Name];
};

/** A page that nobody looks at is let go after this time, and a browser without pages ends. */
const REST_MS = { page: 10 * 60_000, browser: 5 * 60_000 };
/** A window that takes pictures no faster gets fewer. */
const MAX_UNSENT_BYTES = 512 * 1024;
/** A page may open another one when somebody has just pressed something in it, and only one. */
const PRESS_COUNTS_MS = 5_000;

type ScriptWord = Parameters<NimletOperations["tell"]>[0];

interface Environment {
  id: string;
  accountId: string;
  browser: RunningBrowser;
  /** Who hears the events of a page, by its session. */
  hearing: Map<string, (method: string, params: Record<string, unknown>) => void>;
  resting?: NodeJS.Timeout;
  /** Whether the browser is ending: what its pages do then is nothing that they want. */
  isEnding?: boolean;
}

/** A page of the browser with the windows that look at it. */
interface Shown {
  id: string;
  environment: Environment;
  page: WebPage;
  /**
   * The callbacks made in `follow` hold this same set, so it has to be changed in place; a
   * replaced set would leave them sending to the old windows.
   */
  watching: Set<Page>;
  /**
   * A copy of its own, kept at the latest size, because a page opened from this one starts with
   * these values.
   */
  request: WebPageRequest;
  /** When somebody last pressed something in the page. */
  pressedAt: number;
  resting?: NodeJS.Timeout;
}

/** The web pages of people's tabs. They belong to an account, and end with it; windows only show them. */
export function createWebPages(options: WebPagesOptions) {
  const { accounts, program, pages, accountId, language } = options;
  const { scriptsFor = async () => [] } = options;
  const environments = createEnvironments(accounts);
  // Keyed by `owner/id`. It holds promises, so a browser that is still starting is found as well
  // and not started twice.
  const running = new Map<string, Promise<Environment>>();
  const shown = new Map<string, Shown>();
  // Opens of the same view id run one after the other. The second then finds the page in `shown`
  // instead of creating another target for it.
  const inTurn = createQueues();

  return {
    isThere: canShowPages(program),
    sessionsOf: async (owner: string) =>
      (await environments.list(owner)).filter(({ isOfAgents }) => isOfAgents).map(({ name }) => name),

    /** The environments in which a browser is at work. */
    openEnvironments: (owner: string) =>
      [...running.keys()].flatMap((key) =>
        key.startsWith(`${owner}/`) ? [key.slice(owner.length + 1)] : [],
      ),

    // Each failure is swallowed on its own, so a page that is just closing does not keep the
    // others from renewing.
    async renewScripts(): Promise<void> {
      await Promise.all([...shown.values()].map(({ page }) => page.renewScripts().catch(ignore)));
    },

    /** Sends a word to a script of others, in one page or wherever it works. */
    async tellScript({ viewId, instanceId, word }: ScriptWord): Promise<void> {
      const owner = await accountId();
      // Without a `viewId` every page of this account is meant; pages of other accounts are left
      // out in both cases.
      const meant = [...shown.values()].filter(
        ({ id, environment }) => environment.accountId === owner && (!viewId || viewId === id),
      );
      await Promise.all(meant.map(({ page }) => page.tellScript(instanceId, word)));
    },

    /**
     * A page that the person has opened for their agent, whichever window it is in. Nothing where it shows another
     * site by now.
     */
    async read(owner: string, viewId: string, address: string): Promise<ReadPage | undefined> {
      const own = [...shown.values()].filter(({ environment }) => environment.accountId === owner);
      // The id wins. The address is the second choice and has to equal the page's current one
      // exactly.
      const found =
        own.find(({ id }) => id === viewId) ?? own.find(({ page }) => page.state().url === address);
      const at = found && URL.parse(found.page.state().url);
      // Compared with where the page is now, since it may have moved on after its address was
      // handed out. An address that cannot be parsed gives undefined too.
      return at && isSameSite(new URL(address), at) ? found.page.read() : undefined;
    },

    /** An agent's browser session goes with its sign-ins. False where there is none. */
    async removeSession(owner: string, name: string): Promise<boolean> {
      // The name counts for agents' environments alone, so one of the person's own with the same
      // name is not removed.
      const known = (await environments.list(owner)).find((each) => each.isOfAgents && each.name === name);
      if (known) await remove(owner, { id: known.id });
      return known !== undefined;
    },

    /** `mayGive` says whether the person has opened a file, which pages then may get. */
    operationsFor(
      window: Page,
      mayGive: (file: string) => Promise<boolean>,
    ): WithoutEvents<BrowserViewOperations> {
      // A window that goes away leaves its pages without saying so. This starts their rest timers,
      // as `leave` would for a tab that is closed properly.
      window.signal.addEventListener("abort", () => {
        for (const own of shown.values()) leave(own, window);
      });
      return {
        open: (request) =>
          attempt(() => inTurn(request.viewId, async () => ({ state: await open(window, request) }))),
        async leave(id) {
          const own = await find(id);
          if (own) leave(own, window);
        },
        act: (id, action) =>
          attempt(async () => {
            // it may be on its way
            await inTurn(id, async () => undefined);
            // Looked up after the empty turn, so an open queued earlier has entered its page by
            // now. The action itself runs outside the queue and does not hold up later opens.
            const own = await find(id);
            if (!own) throw new HostFailure("NOT_FOUND", "The page has ended.");
            if (action.kind === "navigate") requireWebAddress(action.url);
            const files = action.kind === "answer" ? (action.files ?? []) : [];
            // One refused file stops the whole answer. With no files `every` is true for the empty
            // list, so all other actions pass.
            if (!(await Promise.all(files.map(mayGive))).every(Boolean))
              throw new HostFailure("PERMISSION_DENIED", "Nobody has chosen these files.");
            if (action.kind === "resize") Object.assign(own.request, sizeOf(action));
            return own.page.act(action);
          }),
        async input(id, input) {
          const own = await find(id);
          // Moving the mouse does not count as a press, or merely hovering over a page would let
          // it open another one.
          const isPress = input.kind === "mouse" ? input.type !== "move" : input.kind === "key";
          if (own && isPress) own.pressedAt = Date.now();
          own?.page.input(input);
        },
        async close(id) {
          const own = await find(id);
          if (own) end(own);
        },
      };
    },

    environmentOperations: {
      list: async () => environments.list(await accountId()),
      bindSpace: ({ spaceId, ...wanted }) =>
        attempt(async () => {
          const owner = await accountId();
          const environment = await environments.bind(owner, spaceId, wanted);
          // Pages with a session belong to an agent's environment and do not follow the binding of
          // the space. Those already in the bound environment stay as well.
          const isElsewhere = ({ request, environment: { id, accountId: of } }: Shown) =>
            of === owner && request.spaceId === spaceId && !request.session && id !== environment.id;
          for (const own of [...shown.values()].filter(isElsewhere)) beginAnew(own);
          return { environment };
        }),
      delete: (request) => attempt(async () => remove(await accountId(), request)),
    } satisfies BrowserEnvironmentOperations,

    /** Follows the account: whoever signs out leaves no page behind. */
    followAccount(change: AuthChange) {
      const current = change.kind === "signed-out" ? "" : change.user?.id;
      // Waiting for the promise also catches a browser that is still starting while the account
      // changes. A start that failed has nothing to stop.
      for (const started of running.values())
        void started.then((each) => (each.accountId === current ? undefined : stop(each)), ignore);
    },

    async close() {
      await Promise.all([...running.values()].map((started) => started.then(stop, ignore)));
    },
  };

  // A page of another account gives the same answer as a page that does not exist, so callers need
  // one check for both.
  async function find(id: string): Promise<Shown | undefined> {
    const own = shown.get(id);
    return own?.environment.accountId === (await accountId()) ? own : undefined;
  }

  async function open(window: Page, request: WebPageRequest): Promise<WebPageState> {
    const owner = await accountId();
    if (!owner) throw new HostFailure("SIGNED_OUT", "Nobody is signed in.");
    const known = shown.get(request.viewId);
    if (known && known.environment.accountId !== owner)
      throw new HostFailure("PERMISSION_DENIED", "This page belongs to somebody else.");
    if (request.url) requireWebAddress(request.url);
    const own = known ?? (await begin(owner, request));
    // Stopped before the first wait on the page, so the timer cannot end it while it is being
    // shown again.
    clearTimeout(own.resting);
    Object.assign(own.request, sizeOf(request));
    // Added before the page is resized and shown, so that this window hears the states and frames
    // which those steps bring.
    own.watching.add(window);
    await own.page.act({ kind: "resize", ...sizeOf(request) });
    await own.page.show();
    const hasEnded = known?.page.state().error?.kind === "ended";
    // who waits for it sees it come
    if ((!known || hasEnded) && request.url)
      void own.page.act({ kind: "navigate", url: request.url }).catch(ignore);
    return own.page.state();
  }

  // Creates an empty target first; `open` navigates it after `follow` has set up the callbacks. An
  // agent's session has its own environment, otherwise the one bound to the space is used.
  async function begin(owner: string, request: WebPageRequest): Promise<Shown> {
    const id = request.session
      ? await environments.ofSession(owner, request.session)
      : await environments.ofSpace(owner, request.spaceId);
    const environment = await environmentOf(owner, id);
    // The browser may be waiting for its end without pages. The timer has to go before the target
    // is asked for, or the browser could end in between.
    clearTimeout(environment.resting);
    const { devtools } = environment.browser;
    const { targetId } = await devtools.ask("Target.createTarget", { url: "about:blank" });
    return follow(environment, String(targetId), request);
  }

  /** Takes a page of the browser under this id. */
  async function follow(environment: Environment, targetId: string, request: WebPageRequest): Promise<Shown> {
    const { viewId } = request;
    const { devtools, userAgent } = environment.browser;
    const watching = new Set<Page>();
    // Reads `watching` at the time of each event, so windows that come or go later need no new
    // callbacks.
    const tell = (channel: "browserView:onFrame" | "browserView:onState", payload: object) => {
      for (const window of watching) pages.emitTo(window, channel, { viewId, ...payload });
    };
    const page = await createWebPage({
      devtools,
      userAgent,
      language: language(),
      targetId,
      size: sizeOf(request),
      isDark: request.isDark === true,
      onState: (state) => tell("browserView:onState", { state }),
      onMenu({ link, hasText }) {
        for (const window of watching)
          pages.emitTo(window, "browserView:onNotice", {
            viewId,
            kind: "menu",
            hasText,
            ...(link && { link }),
          } satisfies WebPageNotice);
      },
      onFrame: (image, isSharp) => tell("browserView:onFrame", { image, isSharp }),
      // The slowest window sets the pace: this waits in steps of 10 ms while one of them has more
      // than 524,288 bytes unsent. A window that leaves no longer counts, and with none left it
      // returns.
      async hasRoom() {
        while ([...watching].some(({ unsentBytes }) => unsentBytes > MAX_UNSENT_BYTES)) await sleep(10);
      },
      // The listeners in `start` look up this map by session id, which is how an event of the
      // shared connection reaches the right page.
      onSession: (sessionId, hear) => environment.hearing.set(sessionId, hear),
      // agents' own pages stay without
      scripts: async () =>
        request.session ? [] : await scriptsFor(environment.accountId, request.spaceId).catch(() => null),
      onScriptCall(instanceId, call) {
        // one window answers
        const [window] = watching;
        const { spaceId } = request;
        const told: PageScriptCall = { instanceId, viewId, spaceId, call, url: page.state().url };
        // A set keeps the order of insertion, so this is the window that has been watching
        // longest. While nobody watches, the call is dropped.
        if (window) pages.emitTo(window, "nimlets:onCall", told);
      },
    });
    // `pressedAt` of 0 lies far in the past, so a page cannot open another one before somebody has
    // pressed something in it.
    const own: Shown = { id: viewId, environment, page, watching, request: { ...request }, pressedAt: 0 };
    shown.set(viewId, own);
    return own;
  }

  // There is no wait between the look into `running` and the entry, so two callers at the same
  // moment get the same promise.
  function environmentOf(owner: string, id: string): Promise<Environment> {
    const key = `${owner}/${id}`;
    const known = running.get(key);
    if (known) return known;
    const forget = () => {
      // A newer start may have taken the key by now, and a late end of the old browser must not
      // remove that one.
      if (running.get(key) === started) running.delete(key);
    };
    const started = start(owner, id, forget);
    running.set(key, started);
    // A failed start is forgotten, so the next open tries again. The callers still get the
    // failure, as they hold `started` itself.
    started.catch(forget);
    return started;
  }

  async function start(owner: string, id: string, forget: () => void): Promise<Environment> {
    if (!canShowPages(program)) throw new HostFailure("NO_BROWSER", "Web pages can't be shown here.");
    const browser = await startBrowser(program, environments.profileOf(owner, id), () => {
      // Forgotten first, so whoever reacts to the `ended` state by opening the page again gets a
      // new browser and not this one.
      forget();
      for (const own of pagesOf(environment)) {
        drop(own);
        const state: WebPageState = { ...own.page.state(), isLoading: false, error: { kind: "ended" } };
        for (const window of own.watching)
          pages.emitTo(window, "browserView:onState", { viewId: own.id, state });
      }
    });
    const environment: Environment = { id, accountId: owner, browser, hearing: new Map() };
    const { devtools } = browser;
    // One listener per event serves all pages of the browser. Events of a session that nobody has
    // registered go nowhere.
    for (const event of PAGE_EVENTS)
      devtools.on(event, (params, sessionId) => environment.hearing.get(sessionId ?? "")?.(event, params));
    // of closed pages, and of each frame that a page had for a while
    devtools.on("Target.detachedFromTarget", ({ sessionId }) =>
      environment.hearing.delete(String(sessionId)),
    );
    devtools.on("Target.targetInfoChanged", ({ targetInfo }) =>
      pageOf(environment, (targetInfo as TargetInfo).targetId)?.page.refresh(),
    );
    devtools.on(
      "Target.targetCreated",
      ({ targetInfo }) => void takeOpened(environment, targetInfo as TargetInfo),
    );
    // Reports pages that closed by themselves. Those closed through `end` have left `shown`
    // before, so they are not found here. The notice goes out through `emit`, so it does not
    // depend on a window watching.
    devtools.on("Target.targetDestroyed", ({ targetId }) => {
      const own = pageOf(environment, String(targetId));
      if (!own || environment.isEnding) return;
      drop(own);
      pages.emit("browserView:onNotice", { viewId: own.id, kind: "closed" } satisfies WebPageNotice);
    });
    devtools.on("Browser.downloadWillBegin", ({ frameId, url }) => {
      // The frame id matches a target id for a page's main frame only. For other frames the page
      // pressed last is taken: with presses at 4,000 and 9,000 it is the second.
      const latest = pagesOf(environment).toSorted((one, other) => other.pressedAt - one.pressedAt)[0];
      const own = pageOf(environment, String(frameId)) ?? latest;
      if (own) notice(own, { viewId: own.id, kind: "download", url: String(url) });
    });
    // The browser stores no file itself, but the events stay on, so that windows can be told of
    // the download.
    await devtools.ask("Browser.setDownloadBehavior", { behavior: "deny", eventsEnabled: true });
    // Comes after the listeners, because turning it on also announces the targets that are already
    // there.
    await devtools.ask("Target.setDiscoverTargets", { discover: true });
    return environment;
  }

  function stop(environment: Environment): Promise<void> {
    // Set before the browser ends, so that the targets it destroys on the way are not reported as
    // closed by themselves.
    environment.isEnding = true;
    return environment.browser.end();
  }

  // Returns a new array, so callers can drop pages while they go through it.
  function pagesOf(environment: Environment) {
    return [...shown.values()].filter((own) => own.environment === environment);
  }

  function pageOf(environment: Environment, targetId: string) {
    return pagesOf(environment).find(({ page }) => page.targetId === targetId);
  }

  function notice(own: Shown, told: WebPageNotice) {
    for (const window of own.watching) pages.emitTo(window, "browserView:onNotice", told);
  }

  /** A new window becomes a tab, when somebody has just asked for it. */
  async function takeOpened(environment: Environment, { targetId, type, openerId, url }: TargetInfo) {
    // Targets that `begin` creates have no opener and are already being followed there, so they
    // stop here, like popups of pages no longer shown.
    const opener = type === "page" && openerId ? pageOf(environment, openerId) : undefined;
    if (!opener) return;
    // With a press at 10,000, a page opened at 14,999 is wanted and one at 15,000 is not.
    const isWanted = opener.watching.size > 0 && Date.now() - opener.pressedAt < PRESS_COUNTS_MS;
    const { devtools } = environment.browser;
    if (!isWanted) return void devtools.ask("Target.closeTarget", { targetId }).catch(ignore);
    // One press is used up by one page. It has to be reset before the wait below, or a second
    // popup arriving meanwhile would pass as well.
    opener.pressedAt = 0;
    const newViewId = randomUUID();
    try {
      const own = await follow(environment, targetId, { ...opener.request, viewId: newViewId, url });
      // Nobody watches the new page yet. A window that opens `newViewId` stops this timer; if none
      // does, the page ends like any other that was left.
      rest(own);
      notice(opener, { viewId: opener.id, kind: "opened", newViewId, url });
    } catch {
      // it has closed itself already
    }
  }

  function leave(own: Shown, window: Page) {
    // `delete` gives false for a window that was not watching, so leaving twice does not restart
    // the rest time.
    if (!own.watching.delete(window) || own.watching.size > 0) return;
    own.page.hide();
    rest(own);
  }

  function rest(own: Shown) {
    clearTimeout(own.resting);
    // Runs 600,000 ms after the last window left. `unref` keeps the timer from holding the process
    // open.
    own.resting = setTimeout(() => {
      end(own);
      pages.emit("browserView:onAsleep", { viewId: own.id });
    }, REST_MS.page).unref();
  }

  function end(own: Shown) {
    // Dropped before it is closed, so the `Target.targetDestroyed` that follows no longer finds
    // the page and sends no notice.
    drop(own);
    own.page.close();
  }

  function drop(own: Shown) {
    clearTimeout(own.resting);
    // The id may already belong to a newer page, which has to stay.
    if (shown.get(own.id) === own) shown.delete(own.id);
    const { environment } = own;
    if (pagesOf(environment).length > 0) return;
    clearTimeout(environment.resting);
    // Looks again when the time is up, since a page taken over by `takeOpened` does not clear this
    // timer.
    environment.resting = setTimeout(() => {
      if (pagesOf(environment).length === 0) void stop(environment);
    }, REST_MS.browser).unref();
  }

  /** Opens a page anew with other sign-ins, at the same address. */
  function beginAnew(own: Shown) {
    // The old page leaves `shown`, so the next `open` with the same id begins a page in the
    // environment that is bound by then. `watching` survives the end and is still used to tell the
    // windows.
    end(own);
    const state: WebPageState = { ...own.page.state(), error: { kind: "moved" } };
    for (const window of own.watching) pages.emitTo(window, "browserView:onState", { viewId: own.id, state });
  }

  async function remove(owner: string, request: { id: string } | { spaceId: string }) {
    const { removed, rebound } = await environments.remove(owner, request);
    if (removed) {
      const started = await running.get(`${owner}/${removed}`)?.catch(ignore);
      // Moved before the browser stops: pages still in `shown` at its end would be told `ended`
      // instead of `moved`. The folder is removed last, as the browser works in it until then.
      for (const own of started ? pagesOf(started) : []) beginAnew(own);
      if (started) await stop(started);
      await environments.removeFolder(owner, removed);
    }
    return { rebound_bindings: rebound };
  }
}

export type WebPages = ReturnType<typeof createWebPages>;

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}

const ignore = () => undefined;
const sizeOf = ({ width, height, scale }: WebPageSize): WebPageSize => ({ width, height, scale });

function requireWebAddress(url: string) {
  if (!["http:", "https:"].includes(URL.parse(url)?.protocol ?? ""))
    throw new HostFailure("UNSUPPORTED_ADDRESS", "Only web pages open here.");
}
