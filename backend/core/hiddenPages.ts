import { statfs } from "node:fs/promises";
import { tmpdir } from "node:os";
import { failure } from "./failure.ts";
import { type Ask, type OwnPage, startHiddenBrowser } from "./hiddenBrowser.ts";
import { MINUTE } from "./time.ts";

/** What is drawn brings everything along: by an address it could tell somebody what stands in it. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:";
/** The size of the paper in inches; whoever wants another one says so by `@page`. */
const A4 = { paperWidth: 8.27, paperHeight: 11.69 };

const REST_AFTER = MINUTE;
/** How long each step may take. */
const PATIENCE = 2 * MINUTE;

/** Waits until everything is loaded and can be drawn. */
const READY = `(async () => {
  if (document.readyState !== "complete") await new Promise((resolve) => addEventListener("load", resolve));
  await document.fonts.ready;
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
})()`;

/**
 * The installed browser draws what nobody looks at, such as files to export. It starts with the first work and ends
 * a minute after the last.
 */
export function createHiddenPages(browser: string | undefined) {
  let running: ReturnType<typeof startHiddenBrowser> | undefined;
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
    running ??= startHiddenBrowser(browser, () => (running = undefined));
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

/** How `machine/devtools.ts` fails for whatever was asked of a browser that is no more. */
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
  /** What an expression comes to in the page, once that is there. */
  evaluate<Value>(expression: string): Promise<Value>;
  /** The bytes of the `Blob` that an expression comes to. */
  readBlob(expression: string): Promise<Uint8Array>;
  /** `scale` is how many pixels of the picture are one of the page. */
  capture(area: PageArea, format: "png" | "jpeg", scale: number): Promise<Uint8Array>;
  /** Prints the page on paper as large as it says by `@page`. Nothing shows on it afterwards. */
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

/**
 * Leaves the screen's layout out. Else the browser lays everything out for it again once it has printed, as long as
 * that took for the paper.
 */
const LEAVE_SCREEN = `document.head.append(Object.assign(document.createElement("style"), {
  textContent: "@media screen { body { content-visibility: hidden } }",
}))`;

/** Prints a page, which is the last thing done with it: it shows nothing any more. */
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
