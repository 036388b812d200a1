import { type ChildProcess, spawn } from "node:child_process";
import { mkdtemp, rm, statfs } from "node:fs/promises";
import { setPriority, tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { createDevtools } from "#machine/devtools.ts";
import { BEHIND_WINDOWS } from "#machine/threads.ts";
import { UNSEEN_FEATURES } from "#machine/unseenFeatures.ts";
import { failure } from "./failure.ts";
import { MINUTE } from "./time.ts";

/** What is drawn brings everything along: by an address it could tell somebody what stands in it. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:";
const FLAGS = [
  "--headless",
  "--remote-debugging-pipe",
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-extensions",
  `--disable-features=${UNSEEN_FEATURES.join()}`,
  "--disable-background-networking",
  // leads nowhere, also for what the policy doesn't know of
  "--proxy-server=http://127.0.0.1:1",
  "--proxy-bypass-list=<-loopback>",
  // browsers refuse to run sandboxed as root, which only containers do
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
];
/** In inches; whoever wants another size says so by `@page`. */
const A4 = { paperWidth: 8.27, paperHeight: 11.69 };

const REST_AFTER = MINUTE;
/** For each step. */
const PATIENCE = 2 * MINUTE;

/** Everything is loaded and can be drawn. */
const READY = `(async () => {
  if (document.readyState !== "complete") await new Promise((resolve) => addEventListener("load", resolve));
  await document.fonts.ready;
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
})()`;

/** All of its scripts have run: a page doesn't wait for modules that wait for something themselves. */
const RUNS = `(async () => {
  if (document.readyState === "loading")
    await new Promise((resolve) => document.addEventListener("DOMContentLoaded", resolve));
  const modules = [...document.querySelectorAll("script[type=module][src]")];
  await Promise.all(modules.map(({ src }) => import(src)));
})()`;

/**
 * The installed browser draws what nobody looks at, such as files to export. It starts with the first work and ends
 * a minute after the last.
 */
export function createHiddenPages(browser: string | undefined) {
  let running: ReturnType<typeof start> | undefined;
  let works = 0;
  let rest: NodeJS.Timeout | undefined;
  let isClosed = false;

  return {
    /**
     * A page as PDF, on A4 unless it says otherwise. It loads nothing: scripts don't run, and its pictures and fonts
     * stand in it as data.
     */
    print: (html: string): Promise<Uint8Array> =>
      draw(async (ask) => {
        const { frameTree } = (await ask("Page.getFrameTree")) as { frameTree: { frame: { id: string } } };
        const whole = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}">${html}`;
        await ask("Page.setDocumentContent", { frameId: frameTree.frame.id, html: whole });
        await ask("Runtime.evaluate", { expression: READY, awaitPromise: true });
        return await printPage(ask);
      }),

    /**
     * Works with one of our own pages, which may load whatever this address's server has, and nothing else. Should the
     * browser end meanwhile, the work begins again, once. Each work gets a page that nobody has used, and as long as the
     * browser runs the next one has loaded already.
     */
    async open<Result>(own: OwnPage, work: (page: HiddenPage) => Promise<Result>): Promise<Result> {
      const attempt = () => draw((ask) => work(hiddenPage(ask)), own);
      const hasEnded = (error: unknown) => error instanceof Error && error.message.endsWith(BROWSER_ENDED);
      return attempt()
        .catch((error: unknown) => {
          if (hasEnded(error) && !isClosed) return attempt();
          throw error;
        })
        .catch((error: unknown) => {
          throw hasEnded(error) ? failure("DRAWING_UNAVAILABLE") : error;
        });
    },

    async close() {
      isClosed = true;
      clearTimeout(rest);
      await (await running?.catch(() => undefined))?.end();
    },
  };

  async function draw<Result>(work: (ask: Ask) => Promise<Result>, own?: OwnPage): Promise<Result> {
    if (!browser) throw failure("DRAWING_UNAVAILABLE");
    clearTimeout(rest);
    works++;
    running ??= start(browser, () => (running = undefined));
    try {
      const { devtools, end, ended, openPage, takeOwnPage } = await running;
      const impatience = setTimeout(end, PATIENCE);
      try {
        const { ask, close } = await (own ? takeOwnPage(own) : openPage());
        const askInTime: Ask = (method, params) => {
          impatience.refresh();
          return ask(method, params);
        };
        return await work(askInTime).finally(close);
      } catch (error) {
        // nobody begins again with a browser that is just ending
        if (devtools.hasEnded()) await ended;
        throw error;
      } finally {
        clearTimeout(impatience);
      }
    } finally {
      works--;
      if (works === 0) {
        rest = setTimeout(() => void running?.then(({ end }) => end()), REST_AFTER).unref();
        if (own) void running?.then(({ openAhead }) => openAhead(own)).catch(() => undefined);
      }
    }
  }
}

export type HiddenPages = ReturnType<typeof createHiddenPages>;

type Ask = (method: string, params?: object) => Promise<Record<string, unknown>>;

/** One of the pages that we have built ourselves. */
interface OwnPage {
  address: string;
  /** In which it speaks. */
  language: string;
}

/** Of `machine/devtools.ts`, for whatever was asked of a browser that is no more. */
const BROWSER_ENDED = "the browser has ended";

/** A place on the page, in its pixels. */
export interface PageArea {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What can be done with a page that is open. */
export interface HiddenPage {
  /** What an expression comes to, once it is there. */
  evaluate<Value>(expression: string): Promise<Value>;
  /** The bytes of the `Blob` that an expression comes to. */
  readBlob(expression: string): Promise<Uint8Array>;
  /** `scale` is how many pixels of the picture are one of the page. */
  capture(area: PageArea, format: "png" | "jpeg", scale: number): Promise<Uint8Array>;
  /** On paper as large as the page says by `@page`. Nothing shows on the page afterwards. */
  print(): Promise<Uint8Array>;
}

function hiddenPage(ask: Ask): HiddenPage {
  const evaluate = async (expression: string, returnByValue: boolean) => {
    const { result, exceptionDetails } = (await ask("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue,
    })) as {
      result: { value?: unknown; objectId?: string };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    };
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  };
  return {
    evaluate: async <Value>(expression: string) => (await evaluate(expression, true)).value as Value,
    async readBlob(expression) {
      const { objectId } = await evaluate(expression, false);
      const { uuid } = await ask("IO.resolveBlob", { objectId });
      return readAll(ask, `blob:${uuid as string}`);
    },
    async capture(area, format, scale) {
      const { data } = await ask("Page.captureScreenshot", {
        format,
        ...(format === "jpeg" && { quality: JPEG_QUALITY }),
        clip: { ...area, scale },
        captureBeyondViewport: true,
      });
      return Buffer.from(data as string, "base64");
    },
    print: () => printPage(ask),
  };
}

const JPEG_QUALITY = 92;

/** Else the browser lays everything out for its screen again once it has printed, as long as that took for the paper. */
const LEAVE_SCREEN = `document.head.append(Object.assign(document.createElement("style"), {
  textContent: "@media screen { body { content-visibility: hidden } }",
}))`;

/** The last thing done with a page: it shows nothing any more. */
async function printPage(ask: Ask): Promise<Uint8Array> {
  await ask("Runtime.evaluate", { expression: LEAVE_SCREEN });
  const { stream } = await ask("Page.printToPDF", {
    ...A4,
    preferCSSPageSize: true,
    printBackground: true,
    transferMode: "ReturnAsStream",
  });
  return await readAll(ask, stream as string);
}

async function readAll(ask: Ask, handle: string): Promise<Uint8Array> {
  const pieces = new Array<Buffer>();
  for (let isWhole = false; !isWhole;) {
    const { data, base64Encoded, eof } = await ask("IO.read", { handle, size: 1024 * 1024 }).catch(
      async (error: unknown) => {
        throw (await isDiskFull())
          ? Object.assign(new Error("The disk is full."), { code: "ENOSPC" })
          : error;
      },
    );
    pieces.push(Buffer.from(data as string, base64Encoded ? "base64" : "utf8"));
    isWhole = eof as boolean;
  }
  await ask("IO.close", { handle });
  return Buffer.concat(pieces);
}

/** The browser lays down there what it has drawn, and only says that it can't be read. */
async function isDiskFull(): Promise<boolean> {
  const { bavail, bsize } = await statfs(tmpdir());
  return bavail * bsize < 1024 * 1024;
}

/** Starts the browser with a folder of its own, which goes with it. */
async function start(browser: string, onEnd: () => void) {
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

  /** Loading its scripts takes longer than most work with a page. */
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

interface OpenPage {
  ask: Ask;
  close: () => Promise<void>;
}
