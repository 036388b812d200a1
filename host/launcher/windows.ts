import { type ChildProcess, spawn } from "node:child_process";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { messageOf } from "../core/failure.ts";
import { isFolder, readJson, writePrivately } from "../core/files.ts";
import { cookieName, type Doorway, keyInAddress } from "../server/guard.ts";
import { createDevtools, type Devtools } from "#machine/devtools.ts";

export interface WindowsOptions {
  browser: string;
  /** Where the pages are served; the browser starts meanwhile. */
  doorway: Doorway | Promise<Doorway>;
  /** Folder of the browser's own data, apart from the user's everyday browsing. */
  profile: string;
  /** The user closed the last window, or the browser ended. */
  onAllClosed: () => void;
}

/** A browser that says nothing for so long is none that we can drive. */
const START_PATIENCE_MS = 20_000;
const CLOSE_PATIENCE_MS = 3_000;
/** How long what a page said as it closed takes to leave the browser. */
const LAST_WORDS_MS = 300;
const FIRST_SIZE = "--window-size=1360,880";
/** Where each window begins. It has no history and no toolbar, and is as dark as the system. */
const EMPTY_PAGE = 'data:text/html,<meta name="color-scheme" content="light dark"><title>Norvane</title>';

/**
 * Opens the pages in windows of their own. The browser gets cookie and address over a pipe: its command line
 * stands in the list of processes, for every user of the machine to read.
 */
export async function openWindows({ browser, doorway: coming, profile, onAllClosed }: WindowsOptions) {
  const flags = browserFlags(profile);
  // from then on the browser itself knows how large the person likes the window
  const isFirst = (await readJson(preferencesOf(profile))) === null;
  await forgetWhatIsTyped(profile);
  await keepCookiesInMemory(profile);
  const main = spawn(
    browser,
    [...flags, ...(isFirst ? [FIRST_SIZE] : []), "--remote-debugging-pipe", `--app=${EMPTY_PAGE}`],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      detached: process.platform !== "win32",
    },
  );
  /** Windows that have their page; several may open at once. */
  const filled = new Set<string>();
  const ended = new Promise<void>((resolve) => main.once("exit", () => resolve()));
  const devtools = createDevtools(main.stdio[3] as Writable, main.stdio[4] as Readable);

  await beginWith(browser, main, () =>
    endWithLastPage(devtools, () => void setTimeout(() => main.kill(), LAST_WORDS_MS)),
  );
  void ended.then(onAllClosed);

  const doorway = await coming;
  const origin = `http://${doorway.pagesHost}:${doorway.port}`;
  const addressOf = (path: string) => origin + path + keyInAddress(doorway.secret);
  await handOverCookie(devtools, origin, doorway);
  // the person started this program: the browser needn't ask whether it may tell them something
  await devtools
    .ask("Browser.setPermission", { permission: { name: "notifications" }, setting: "granted", origin })
    .catch((error) => console.error("[windows]", messageOf(error)));
  await fillEmptyPage(devtools, addressOf("/"), filled);

  async function open(path: string) {
    // hands the request to the browser that runs already, and ends
    const messenger = spawn(browser, [...flags, `--app=${EMPTY_PAGE}`], { stdio: "ignore" });
    messenger.once("error", (error) => console.error("[windows]", error.message));
    await fillEmptyPage(devtools, addressOf(path), filled);
  }

  return {
    open,
    /** Brings the window that was used last to the front, also from the task bar; not one of conversations alone. */
    async show() {
      const page = (await openPages(devtools)).find(
        ({ url }) => url.startsWith(origin) && !url.includes("mode=im-detached"),
      );
      if (!page) return open("/");
      const { windowId, bounds } = await devtools.ask("Browser.getWindowForTarget", {
        targetId: page.targetId,
      });
      if ((bounds as { windowState?: string }).windowState === "minimized") {
        await devtools.ask("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
      }
      await devtools.ask("Target.activateTarget", { targetId: page.targetId });
    },
    async close() {
      // one by one, as the user closes them: a browser that ends takes along what its pages were just saying
      openPages(devtools)
        .then((pages) =>
          Promise.all(pages.map(({ targetId }) => devtools.ask("Target.closeTarget", { targetId }))),
        )
        .catch(() => main.kill());
      const impatience = setTimeout(() => main.kill("SIGKILL"), CLOSE_PATIENCE_MS);
      await ended;
      clearTimeout(impatience);
    },
  };
}

export type Windows = Awaited<ReturnType<typeof openWindows>>;

function browserFlags(profile: string): string[] {
  return [
    `--user-data-dir=${profile}`,
    "--no-first-run",
    "--no-default-browser-check",
    // by this name docks and task bars on Linux tell it from the browser's own windows
    ...(process.platform === "linux" ? ["--class=Norvane"] : []),
    // timers and frames drive streams and heartbeats, also while another window lies on top
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    // scripts that it fetches in the background it compiles anew at each start, though it has kept them compiled
    "--disable-features=BackgroundResourceFetch",
    // browsers refuse to run sandboxed as root, which only containers do
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
}

const preferencesOf = (profile: string) => join(profile, "Default", "Preferences");

/**
 * Forgets what was typed into the window's pages: whoever signs in next isn't offered the last one's address or
 * password.
 */
async function forgetWhatIsTyped(profile: string) {
  const file = preferencesOf(profile);
  const preferences = await readJson<{ autofill?: object }>(file);
  await writePrivately(file, {
    ...preferences,
    autofill: { ...preferences?.autofill, profile_enabled: false },
    credentials_enable_service: false,
  });
}

/**
 * Browsers write down the cookies of a session, too, and many systems have no key of their own to hide them with:
 * every program of this user could read there what opens the pages. Where a folder has the file's name, it isn't made.
 */
async function keepCookiesInMemory(profile: string) {
  for (const file of [join("Default", "Cookies"), join("Default", "Network", "Cookies")]) {
    const place = join(profile, file);
    if (await isFolder(place)) continue;
    await rm(place, { force: true });
    await mkdir(place, { recursive: true });
  }
}

/** Takes the first step with a new browser, and says in words why it opens no window. */
async function beginWith(browser: string, main: ChildProcess, step: () => Promise<void>) {
  main.once("error", () => undefined);
  if (main.pid === undefined) throw new Error(`${browser} is no program that can be started.`);
  const impatience = setTimeout(() => main.kill("SIGKILL"), START_PATIENCE_MS);
  try {
    await step();
  } catch (error) {
    main.kill();
    const screen = process.env.WAYLAND_DISPLAY || process.env.DISPLAY;
    const hint = screen ? ` Perhaps it can't use the screen "${screen}".` : "";
    throw new Error(`${browser} ended before it opened a window.${hint}`, { cause: error });
  } finally {
    clearTimeout(impatience);
  }
}

async function handOverCookie(devtools: Devtools, origin: string, { port, secret }: Doorway) {
  const name = cookieName(port);
  const cookie = { name, value: secret, url: origin, path: "/", httpOnly: true, sameSite: "Strict" };
  await devtools.ask("Storage.setCookies", { cookies: [cookie] });
}

interface PageTarget {
  targetId: string;
  url: string;
  type: string;
}

async function openPages(devtools: Devtools): Promise<PageTarget[]> {
  const { targetInfos } = await devtools.ask("Target.getTargets");
  return (targetInfos as PageTarget[]).filter(({ type }) => type === "page");
}

/** Leads the window that has just opened to its page. */
async function fillEmptyPage(devtools: Devtools, url: string, filled: Set<string>) {
  const { targetId } = await findEmptyPage(devtools, filled);
  filled.add(targetId);
  const { sessionId } = await devtools.ask("Target.attachToTarget", { targetId, flatten: true });
  await devtools.ask("Page.navigate", { url }, sessionId as string);
  await forgetEmptyPage(devtools, sessionId as string);
  await devtools.ask("Target.detachFromTarget", { sessionId });
}

/** Or "back" would lead there. While the browser changes from one page to the other, it refuses. */
async function forgetEmptyPage(devtools: Devtools, session: string) {
  for (let tries = 0; tries < 50; tries++) {
    const isDone = await devtools.ask("Page.resetNavigationHistory", {}, session).then(
      () => true,
      () => false,
    );
    if (isDone) return;
    await sleep(20);
  }
}

async function findEmptyPage(devtools: Devtools, filled: Set<string>): Promise<PageTarget> {
  for (const deadline = Date.now() + START_PATIENCE_MS; Date.now() < deadline; await sleep(20)) {
    const pages = await openPages(devtools);
    const page = pages.find(({ targetId, url }) => url === EMPTY_PAGE && !filled.has(targetId));
    if (page) return page;
  }
  throw new Error("The browser opened no window.");
}

/** Ends the browser with its last window, which not every browser does by itself. */
async function endWithLastPage(devtools: Devtools, end: () => void) {
  devtools.on("Target.targetDestroyed", () => {
    openPages(devtools).then(
      (pages) => pages.length === 0 && end(),
      () => undefined,
    );
  });
  await devtools.ask("Target.setDiscoverTargets", { discover: true });
}
