import { type ChildProcess, spawn } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { setPriority, tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { createDevtools } from "#machine/devtools.ts";
import { BEHIND_WINDOWS } from "#machine/threads.ts";
import { UNSEEN_FLAGS } from "#machine/unseenBrowser.ts";
import { failure } from "./failure.ts";

const FLAGS = [
  ...UNSEEN_FLAGS,
  "--disable-background-networking",
  // leads nowhere, whatever a page asks for
  "--proxy-server=http://127.0.0.1:1",
  "--proxy-bypass-list=<-loopback>",
  // browsers refuse to run sandboxed as root, which only containers do
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
];

/** All scripts of a page have run: it counts as loaded while modules still wait for something themselves. */
const RUNS = `(async () => {
  if (document.readyState === "loading")
    await new Promise((resolve) => document.addEventListener("DOMContentLoaded", resolve));
  const modules = [...document.querySelectorAll("script[type=module][src]")];
  await Promise.all(modules.map(({ src }) => import(src)));
})()`;

/** Asks one page, by the names of the browser's own protocol. */
export type Ask = (method: string, params?: object) => Promise<Record<string, unknown>>;

/** One of the pages that we have built ourselves. */
export interface OwnPage {
  address: string;
  /** The language in which the page speaks. */
  language: string;
}

interface OpenPage {
  ask: Ask;
  close: () => Promise<void>;
}

/** Starts the browser with a folder of its own, which goes with it. */
export async function startHiddenBrowser(browser: string, onEnd: () => void) {
  const profile = await mkdtemp(join(tmpdir(), "norvane-pages-"));
  const program: ChildProcess = spawn(browser, [...FLAGS, `--user-data-dir=${profile}`, "about:blank"], {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const ended = new Promise<void>((resolve) => {
    program.once("error", () => resolve());
    program.once("exit", () => resolve());
  }).then(() => {
    onEnd();
    return rm(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  const devtools = createDevtools(program.stdio[3] as Writable, program.stdio[4] as Readable);
  let userAgent: string;
  try {
    // what people look at comes first
    if (program.pid !== undefined) setPriority(program.pid, BEHIND_WINDOWS);
    ({ userAgent } = (await devtools.ask("Browser.getVersion")) as { userAgent: string });
  } catch (error) {
    console.error("[backend] the browser for hidden pages doesn't start:", error);
    program.kill("SIGKILL");
    throw failure("DRAWING_UNAVAILABLE");
  }
  const end = () => {
    program.kill();
    return ended;
  };

  const openPage = async (browserContextId?: string): Promise<OpenPage> => {
    const { targetId } = await devtools.ask("Target.createTarget", { url: "about:blank", browserContextId });
    const { sessionId } = await devtools.ask("Target.attachToTarget", { targetId, flatten: true });
    return {
      ask: (method, params) => devtools.ask(method, params, sessionId as string),
      close: () =>
        devtools.ask("Target.closeTarget", { targetId }).then(
          () => undefined,
          () => undefined,
        ),
    };
  };

  /** Our own pages share what they have loaded; its only way out leads to this host. */
  const contexts = new Map<string, Promise<string>>();
  const contextFor = (host: string): Promise<string> => {
    const context =
      contexts.get(host) ??
      devtools
        .ask("Target.createBrowserContext", {
          proxyServer: "http://127.0.0.1:1",
          proxyBypassList: `<-loopback>;${host}`,
        })
        .then(({ browserContextId }) => browserContextId as string);
    contexts.set(host, context);
    return context;
  };

  const openOwnPage = async ({ address, language }: OwnPage): Promise<OpenPage> => {
    const page = await openPage(await contextFor(new URL(address).host));
    try {
      await page.ask("Emulation.setUserAgentOverride", { userAgent, acceptLanguage: language });
      const { errorText } = await page.ask("Page.navigate", { url: address });
      if (errorText) throw new Error(`The hidden page doesn't open: ${errorText as string}`);
      await page.ask("Runtime.evaluate", { expression: RUNS, awaitPromise: true });
      return page;
    } catch (error) {
      await page.close();
      throw error;
    }
  };

  /** The page that is loaded ahead: loading its scripts takes longer than most work with it. */
  let ahead: { own: OwnPage; page: Promise<OpenPage> } | undefined;
  const isAhead = ({ address, language }: OwnPage) =>
    ahead?.own.address === address && ahead.own.language === language;
  const takeOwnPage = (own: OwnPage): Promise<OpenPage> => {
    if (!isAhead(own)) return openOwnPage(own);
    const { page } = ahead!;
    ahead = undefined;
    return page;
  };
  const openAhead = async (own: OwnPage): Promise<void> => {
    if (isAhead(own)) return;
    const before = ahead;
    const page = openOwnPage(own);
    ahead = { own, page };
    page.catch(() => {
      if (ahead?.page === page) ahead = undefined;
    });
    await (await before?.page)?.close();
  };
  return { devtools, end, ended, openPage, takeOwnPage, openAhead };
}
