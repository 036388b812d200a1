/*
 * Measures a library of documents in three parts, one after the other: requests to a bare backend,
 * a browser window over 50,000 documents, and 2,000 files coming in while a model's answer is
 * being written. Each part starts its own backend or demo and closes it at the end, so none sees
 * another's data. Backend times are numbers in milliseconds until the last step turns them into
 * text. The window's times are taken inside the page, so the way between this program and the
 * browser isn't counted.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Browser, Page } from "@playwright/test";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { type Query, withQuery } from "#protocol/api/path.ts";
import {
  type BatchAnswer,
  COLLECTION,
  type ResourceCollection,
  CONTEXT_ITEM,
  type ItemPage,
} from "#protocol/api/resource.ts";
import { createPages } from "../backend/resources/testing.ts";
import { startTestBackend } from "../backend/testing.ts";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { countFrames } from "./chat.ts";

/**
 * Has to stay a multiple of 100, because the number of the last page is derived from it. Several
 * labels spell the number out.
 */
const RESOURCES = 50_000;
const AT_ONCE = 500;
/**
 * Odd, so that there is one run exactly in the middle.
 */
const RUNS = 15;
const IMPORTED = 2_000;

const measureLibrary: Measure = async ({ browser }) => ({
  ...(await measureBackend()),
  ...(await measureWindow(browser)),
  ...(await measureImport(browser)),
});
export default measureLibrary;

/** The window of somebody whose Drive has many documents at its top, and a folder with a hundred. */
async function measureWindow(browser: Browser): Promise<Record<string, string>> {
  const demo = await startDemo();
  const context = await browser.newContext({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    const { backend } = demo.norvane;
    // The documents belong to the person who is signed in to the window, so they show up in that
    // person's Drive.
    const place = { organization_id: demo.workspace.organization_id, owner_id: demo.person.id };
    const pages = createPages(backend.resources, "kivdoc");
    const folder = await backend.request<ResourceCollection>("POST", COLLECTION.CREATE, {
      token: demo.person.token,
      body: { organization_id: place.organization_id, name: "Offers" },
    });
    for (let number = 0; number < RESOURCES; number++) {
      // Numbers 0 to 99 go into the folder. For the rest this is `false`, which spreads to
      // nothing, and they stay at the top.
      const inFolder = number < 100 && { collection_id: folder.data!.id };
      pages.add({ ...place, title: `Report ${number}`, preview: "What was sold", ...inFolder });
      // Nothing else in this loop waits, so without this the program's timers and connections
      // would stand still until all the documents are added.
      if (number % 100 === 0) await nextTurn();
    }
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await page.locator("[data-chat-input-textarea]").waitFor();
    // what a window loads ahead comes behind its first drawing
    await page.waitForTimeout(3_000);
    // The text matches in part, so "Report 49" also finds "Report 490". That is why only the first
    // hit is taken.
    const row = (name: string) => page.locator("[role=row]").filter({ hasText: name }).first();
    // from the press itself: whoever drives the browser waits for still frames before that
    const opened = await page.evaluate(async () => {
      const drive = [...document.querySelectorAll("button")].find(
        ({ textContent }) => textContent === "Drive",
      );
      const start = performance.now();
      drive!.click();
      // Looks once a frame, so the time is exact to about one frame.
      while (!document.querySelector("[role=grid]")?.textContent?.includes("Report"))
        await new Promise((drawn) => requestAnimationFrame(drawn));
      return performance.now() - start;
    });
    // Not awaited yet: the listener has to be in the page before the click below. An event's
    // `timeStamp` runs on the same clock as `performance.now()`, so the two can be subtracted.
    const opening = page.evaluate(async () => {
      const pressed = await new Promise<number>((resolve) =>
        addEventListener("mousedown", ({ timeStamp }) => resolve(timeStamp), { once: true, capture: true }),
      );
      // Report 99 has the highest number of the hundred in the folder.
      while (!document.querySelector("[role=grid]")?.textContent?.includes("Report 99"))
        await new Promise((drawn) => requestAnimationFrame(drawn));
      return performance.now() - pressed;
    });
    // beside the name, where one press is enough
    await row("Offers").click({ position: { x: 500, y: 18 } });
    const folderOpened = await opening;
    await page.keyboard.press("Backspace");
    await row("Report 49").waitFor();
    // The object is filled from top to bottom, so the three scrolls follow each other on the same
    // list. The first ends at 179 × 100 = 17,900 pixels, the second at 161,100. The third jumps
    // every 15 frames: step 15 gives 118,785 % 17,000 = 16,785, so 1,678,500 pixels.
    return {
      "library: Drive opens": `${opened.toFixed(0)} ms`,
      "library: a folder opens": `${folderOpened.toFixed(0)} ms`,
      "library: frames while 50,000 rows scroll": await framesWhile(page, (step) => step * 100),
      "library: frames while they fly by": await framesWhile(page, (step) => step * 900),
      "library: frames while somebody jumps about": await framesWhile(page, (step) =>
        step % 15 === 0 ? ((step * 7_919) % 17_000) * 100 : undefined,
      ),
    };
  } finally {
    await context.close();
    await demo.close();
  }
}

/** Small files come in while an agent writes. Host and backend are one program here: both pause together. */
async function measureImport(browser: Browser): Promise<Record<string, string>> {
  const demo = await startDemo();
  const context = await browser.newContext({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    const isOver = Promise.withResolvers<void>();
    // Each word is followed by a wait, and `flat` makes one sequence of the pairs. The last entry
    // holds the answer open until `isOver` resolves, so it can't end before the import has been
    // measured.
    const words = Array.from({ length: 20_000 }, () => [{ text: "word " }, { wait: 5 }]).flat();
    demo.models.play([[...words, { until: isOver.promise }]]);
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await page.locator("[data-chat-input-textarea]").fill("Write a book");
    await page.keyboard.press("Enter");
    // The import may begin only when the answer is visibly being written.
    await page.getByText("word word").waitFor();
    await page.getByRole("button", { name: "Drive" }).click();
    await page.getByRole("button", { name: "New", exact: true }).last().click();
    // Waiting starts before the click, or the event could be over before anybody listens.
    const choosing = page.waitForEvent("filechooser");
    await page.getByRole("menuitem", { name: "Upload files…" }).click();
    // Each file has content of its own, 500 short lines: "Offer 7" with its line break makes 8 ×
    // 500 = 4,000 bytes.
    const files = Array.from({ length: IMPORTED }, (_, number) => ({
      name: `Offer ${number}.txt`,
      mimeType: "text/plain",
      buffer: Buffer.from(`Offer ${number}\n`.repeat(500)),
    }));
    await (await choosing).setFiles(files);
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    // The clock starts once the browser has been given the files. The end is a list of exactly
    // 2,000 rows, which presumes that nothing else is in this Drive.
    const took = await timeOf(() =>
      page.locator(`[role=grid][aria-rowcount="${IMPORTED}"]`).waitFor({ timeout: 300_000 }),
    );
    pauses.disable();
    isOver.resolve();
    // The monitor counts in nanoseconds, so dividing by a million gives milliseconds.
    const [longest, most] = [pauses.max, pauses.percentile(99.9)].map((time) => Math.round(time / 1e6));
    return {
      "library: 2,000 files come in while an agent writes": `${(took / 1_000).toFixed(1)} s`,
      "library: longest pause of the backend meanwhile": `${longest} ms, 999 of 1,000 below ${most} ms`,
    };
  } finally {
    await context.close();
    await demo.close();
  }
}

/** `topAt` says where the list stands in each frame, or with nothing that it stays. */
async function framesWhile(page: Page, topAt: (step: number) => number | undefined): Promise<string> {
  // Worked out here because a function can't be handed to the page, while a list of numbers can.
  // The 180 entries stand for as many frames, about three seconds at 60 a second.
  const tops = Array.from({ length: 180 }, (_, step) => topAt(step));
  const frames = countFrames(page);
  await page.evaluate(async (places) => {
    // The grid itself doesn't scroll, the element around it does.
    const list = document.querySelector("[role=grid]")!.parentElement!;
    for (const top of places) {
      if (typeof top === "number") list.scrollTop = top;
      await new Promise((drawn) => requestAnimationFrame(drawn));
    }
  }, tops);
  return frames();
}

/** One person's Drive with many documents in one folder. */
async function measureBackend(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const { id: userId, token } = await backend.signUp();
    const { id: organizationId } = await backend.createTeam({ id: userId, token } as never);
    const ask = async <Data>(method: string, path: string, body?: unknown) =>
      (await backend.request<Data>(method, path, { token, body })).data!;
    const pages = createPages(backend.resources, "kivdoc");
    const addedIn = await timeOf(async () => {
      for (let number = 0; number < RESOURCES; number++) {
        // 7,919 and 50,000 share no factor, so each title occurs once, but not in the order of
        // adding: document 1 gets 7919, document 7 gets 55,433 − 50,000 = 5433. Sorting by title
        // therefore has real work to do.
        const title = `季度报告 ${(number * 7919) % RESOURCES}`;
        pages.add({ organization_id: organizationId, owner_id: userId, title });
        if (number % 100 === 0) await nextTurn();
      }
    });
    // Returns a function rather than a promise, so that `medianOf` can ask anew in each run. What
    // `query` names replaces the defaults, even with `undefined`, which is how the list of
    // everything drops view and folder.
    const list = (query: Query) => () =>
      ask<ItemPage>(
        "GET",
        withQuery(ORGANIZATION.CONTEXT_ITEMS(organizationId), {
          view: "own",
          collection_id: "root",
          ...query,
        }),
      );
    const last = RESOURCES / 100;

    // The first figure is an average over all additions, including the turns given away between
    // them. The others are medians.
    const figures = {
      "library: one more document in the lists": addedIn / RESOURCES,
      "library: first page of 50,000": await medianOf(list({})),
      "library: last page": await medianOf(list({ page: last })),
      "library: last page by title": await medianOf(list({ page: last, sort: "title" })),
      "library: first page, oldest first": await medianOf(list({ direction: "asc" })),
      "library: first page of everything": await medianOf(
        list({ collection_id: undefined, view: undefined }),
      ),
      "library: folders": await medianOf(() =>
        ask("GET", withQuery(COLLECTION.LIST, { organization_id: organizationId })),
      ),
    };
    // Made after the lists have been measured, so it isn't part of those figures.
    const { id: folder } = await ask<ResourceCollection>("POST", COLLECTION.CREATE, {
      organization_id: organizationId,
      name: "Old",
    });
    const item_ids: string[] = [];
    // All ids are gathered before the first move, since moving documents out in between would
    // shift the later pages.
    for (let page = 1; item_ids.length < AT_ONCE; page++)
      item_ids.push(...(await list({ page })()).items.map(({ id }) => id));
    // Measured once: a second run would find the documents already moved. The same ones are then
    // trashed from inside the folder.
    const moved = await timeOf(() =>
      ask<BatchAnswer>("POST", CONTEXT_ITEM.MOVE, { item_ids, collection_id: folder }),
    );
    const trashed = await timeOf(() => ask<BatchAnswer>("POST", CONTEXT_ITEM.TRASH, { item_ids }));
    // Below 10 ms one decimal is kept: 0.42 becomes "0.4 ms", 12.6 becomes "13 ms".
    return Object.fromEntries(
      Object.entries({ ...figures, "library: 500 moved": moved, "library: 500 trashed": trashed }).map(
        ([name, time]) => [name, `${time.toFixed(time < 10 ? 1 : 0)} ms`],
      ),
    );
  } finally {
    await backend.close();
  }
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Runs follow each other and never overlap. The comparison is needed because `sort` would
 * otherwise order numbers as text; index 7 is the eighth of 15.
 */
async function medianOf(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) times.push(await timeOf(work));
  return times.sort((a, b) => a - b)[RUNS >> 1]!;
}
