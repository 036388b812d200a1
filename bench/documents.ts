/*
 * Measures a document as long as a book in three ways: alone in a bench page, in two windows of a
 * running Norvane, and through requests to a backend. The three run one after another, so none
 * takes time from another, and each closes what it started even when it fails. Their figures are
 * merged into one record, where equal names would overwrite each other. Repeated timings are
 * mostly reduced to their middle, with the longest beside it where single delays matter.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Browser, Page } from "@playwright/test";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { startTestBackend } from "../backend/testing.ts";
import type { Bench } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { countFrames } from "./chat.ts";
import { writeBook } from "./pages/book.ts";
import { serveDocument } from "./pages/serve.ts";

/**
 * The bench page gets all of them, the two windows a fifth, which is 30.
 */
const LETTERS = 150;
const RUNS = 5;

export default async function measureDocuments({ browser }: Pick<Bench, "browser">) {
  return {
    ...(await measureWindow(browser)),
    ...(await measureTogether(browser)),
    ...(await measureBackend()),
  };
}

/** A document as long as a book, with 200 comments, in which somebody else types 20 letters a second. */
async function measureWindow(browser: Bench["browser"]): Promise<Record<string, string>> {
  const pages = await serveDocument();
  const page = await browser.newPage({ viewport: { width: 1100, height: 900 } });
  const open = async (query: string) => {
    await page.goto(`${pages.url}bench/pages/document.html?${query}`);
    await page.locator(".kivdoc-text").waitFor();
  };
  try {
    const figures: Record<string, string> = {};
    for (const [name, text] of [
      ["a page", "letter"],
      ["a book", "book"],
    ] as const) {
      const times = [];
      for (let run = 0; run < RUNS; run++) {
        // Loads the page anew, so that no run finds the document already open.
        await open(`text=${text}`);
        times.push(await page.evaluate(() => window.documentOpened));
      }
      figures[`documents: ${name} opens in`] = `${Math.round(middleOf(times))} ms`;
    }
    await open("text=book&threads=200&others=20");
    // The click puts the caret into the text; the letters typed later go wherever the focus is.
    await page.getByText("Day 1: Whoever").first().click();
    // Started before the typing and asked after it, so that the figure covers the time in which
    // the letters are written.
    const frames = countFrames(page);
    const keys = await typeLetters(page);
    return {
      ...figures,
      "documents: frames while two people write in the book": await frames(),
      "documents: from a key to the screen there": `${keys.middle} ms, the longest ${keys.longest} ms`,
    };
  } finally {
    await page.close();
    await pages.close();
  }
}

/** How long letters take from the key's own time, as the browser had it, until the frame with each is drawn. */
async function typeLetters(page: Page): Promise<{ middle: number; longest: number }> {
  // The list hangs on the window because a later evaluate has no other way to reach it. The
  // listener has to be there before the first key.
  await page.evaluate(() => {
    const times: number[] = ((window as unknown as { keyTimes: number[] }).keyTimes = []);
    // Listens in the capture phase, so the editor can't keep the key from it by stopping the
    // event. A frame callback still runs before the frame is painted; the timeout inside it runs
    // after that.
    document.addEventListener(
      "keydown",
      ({ timeStamp }) =>
        requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp))),
      true,
    );
  });
  for (let letter = 0; letter < LETTERS; letter++) {
    await page.keyboard.press("a");
    await page.waitForTimeout(30);
  }
  const times = await page.evaluate(() => (window as unknown as { keyTimes: number[] }).keyTimes);
  return { middle: Math.round(middleOf(times)), longest: Math.round(Math.max(...times)) };
}

/** The book in two windows of Norvane. */
async function measureTogether(browser: Browser): Promise<Record<string, string>> {
  const demo = await startDemo();
  const { backend, address } = demo.norvane;
  // Each window gets a context of its own, so that neither lies behind the other and draws less
  // often.
  const contexts = await Promise.all([browser.newContext(), browser.newContext()]);
  try {
    const { token } = demo.person;
    const { organization_id } = demo.workspace;
    const body = { organization_id, title: "Book", pm_json: normalizeForEditor(writeBook()) };
    await backend.request("POST", DOCUMENT.CREATE, { token, body });
    const [here, there] = await Promise.all(
      contexts.map(async (context) => {
        const page = await context.newPage();
        await page.goto(address());
        await page.getByRole("button", { name: "Drive", exact: true }).click();
        await page.getByRole("row").filter({ hasText: "Book" }).click();
        await page.locator(".kivdoc-text").waitFor();
        return page;
      }),
    );
    // Only this window gets the caret. The other one is never typed in, so a change of its text
    // comes from here.
    await here!.locator(".kivdoc-text").getByText("Day 1: Whoever").first().click();
    const letters: number[] = [];
    for (let letter = 0; letter < LETTERS / 5; letter++) {
      // Both pages must be listening before the key is pressed, or a quick change could pass
      // unseen. The next round starts only when the letter has arrived, so each change is matched
      // with its own key.
      const key = await awaitNext(here!, "keydown");
      const change = await awaitNext(there!, "letter");
      await here!.keyboard.press("a");
      const [sent, came] = await Promise.all([key(), change()]);
      // A key at 5,000 and a change at 5,040 on the shared clock give 40 ms.
      letters.push(came - sent);
    }
    const returns: number[] = [];
    for (let run = 0; run < RUNS; run++) returns.push(await timeReturn(here!));
    return {
      "documents: a letter is in the other window after": `${middleOf(letters)} ms, ${Math.max(...letters)} ms at most`,
      "documents: the book behind another tab comes back in": `${middleOf(returns)} ms, ${Math.max(...returns)} ms at most`,
    };
  } finally {
    await Promise.all(contexts.map((context) => context.close()));
    await demo.close();
  }
}

/** Resolves once the page listens; the answered function tells when it happened, by the clock that all windows share. */
async function awaitNext(page: Page, what: "keydown" | "letter"): Promise<() => Promise<number>> {
  // The promise is wrapped in an object, as evaluateHandle would otherwise wait for it and the
  // caller could never press the key.
  const next = await page.evaluateHandle((what) => {
    const { promise, resolve } = Promise.withResolvers<number>();
    // performance.now() alone counts from the start of each page; with timeOrigin added, times
    // from two pages can be subtracted.
    const tell = () => resolve(Math.round(performance.timeOrigin + performance.now()));
    if (what === "keydown") window.addEventListener(what, tell, { capture: true, once: true });
    else
      new MutationObserver((_, observer) => {
        // An observer has no option to fire just once, so it ends itself at the first change. It
        // watches the element found now, which is why the text has to be in the page before this
        // is called.
        observer.disconnect();
        tell();
      }).observe(document.querySelector(".kivdoc-text")!, {
        characterData: true,
        childList: true,
        subtree: true,
      });
    return { promise };
  }, what);
  // evaluate waits for the promise in the page, so a change that came before this call is still
  // told with its own time.
  return () => next.evaluate(({ promise }) => promise);
}

/** How long it takes from the press on a document's tab until it is drawn. */
const timeReturn = (page: Page) =>
  page.evaluate(async () => {
    const tabs = [...document.querySelectorAll<HTMLElement>("[role=tab]")];
    // Resolves after a frame rather than before it: the timeout set in the frame callback runs
    // once that callback is over.
    const drawn = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    tabs.find(({ title }) => title === "Drive")?.click();
    // Thirty frames, about half a second at 60 a second, let the other tab finish its own drawing
    // before the clock starts.
    for (let frame = 0; frame < 30; frame++) await drawn();
    const startedAt = performance.now();
    tabs.find(({ title }) => title === "Book")?.click();
    while (!document.querySelector("[role=tabpanel]:not([data-behind]) .kivdoc-text")?.checkVisibility())
      await drawn();
    // Visible in the document is not yet painted, so one more frame is counted.
    await drawn();
    return Math.round(performance.now() - startedAt);
  });

/**
 * Sorts a copy, so callers can still use the list as it was. Of 5 times it takes the third, of 30
 * the sixteenth, the upper of the two in the middle. The list must not be empty.
 */
export const middleOf = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!;

/** What an agent waits for that works in the book, and everybody else meanwhile. */
async function measureBackend(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const { id: organization_id, owner } = await backend.createTeam();
    const ask = async <Data>(method: string, path: string, body?: object): Promise<Data> => {
      const { success, message, data } = await backend.request<Data>(method, path, {
        token: owner.token,
        body,
      });
      // A refused edit would otherwise be timed as a quick one.
      if (!success) throw new Error(message);
      return data!;
    };
    const body = { organization_id, title: "Book", pm_json: normalizeForEditor(writeBook()) };
    const { document } = await ask<DocumentAnswer>("POST", DOCUMENT.CREATE, body);
    // Watches the event loop of this process and counts in nanoseconds.
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    const times = [];
    let opening = 0;
    for (let run = 0; run < RUNS; run++) {
      // Each run changes another day, from 2,000 to 2,004, because the text that an edit looks for
      // is gone once it has been replaced.
      const edits = [
        { old_text: `Day ${2_000 + run}: Whoever`, new_text: `Day ${2_000 + run}: Everybody who` },
      ];
      const begun = performance.now();
      await ask("POST", DOCUMENT.EDIT(document.id), { edits });
      times.push(Math.round(performance.now() - begun));
      // Only the first run gets past this line. Its longest pause is kept as that of the opening,
      // and the reset keeps it out of the figure for the four runs after it.
      if (run > 0) continue;
      opening = pauses.max;
      pauses.reset();
    }
    pauses.disable();
    const inMs = (nanoseconds: number) => Math.round(nanoseconds / 1e6);
    return {
      "documents: an agent's edit in the book": `${middleOf(times)} ms`,
      "documents: longest pause of the backend meanwhile": `${inMs(pauses.max)} ms, ${inMs(opening)} ms while it opens`,
    };
  } finally {
    await backend.close();
  }
}
