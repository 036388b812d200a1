/*
 * Times a window full of old work: how fast it opens, switches conversations, searches and
 * scrolls. The backend is filled in two steps, with 200 conversations for the openings and 5,000
 * for search and scrolling. `leaveTabs` prepares one browser state that the later contexts of that
 * demo start from, so the openings compare alike. Switching has a demo of its own, because it
 * needs conversations with answers in them.
 */
import type { Browser, BrowserContext, Page, Request } from "@playwright/test";
import { CHAT } from "#protocol/api/chat.ts";
import type { Measure } from "../scripts/bench.ts";
import { type Demo, startDemo } from "../tests/startDemo.ts";
import { countFrames } from "./chat.ts";

/**
 * Odd, so that `RUNS >> 1` is the true middle: index 2 of 5.
 */
const RUNS = 5;
const FILES = ["package.json", "price.js", "price.test.js", "README.md"];
const TABS = 10;
/** How many sessions each workspace has: as many as the sidebar shows of one at once. */
const SESSIONS_EACH = 50;

/** The window of somebody who has worked here for long. */
const measureWorkbench: Measure = async ({ browser }) => {
  const demo = await startDemo();
  try {
    await fill(demo, demo.workspace.id);
    // With the first workspace these make 4 of 50 conversations each, the 200 that the result's
    // label names.
    for (let count = 0; count < 3; count++) await fill(demo);
    const storageState = await leaveTabs(browser, demo);
    const runs = [];
    for (let run = 0; run < RUNS; run++) {
      // A new context has the kept storage but an empty cache, so each run loads the scripts anew.
      const context = await browser.newContext({ storageState });
      runs.push(await openWindow(context, demo));
      await context.close();
    }
    const times = runs.map(({ time }) => time).toSorted((a, b) => a - b);

    // 96 more workspaces beside the 4 make 100, and 100 * 50 are the 5,000 conversations.
    for (let count = 0; count < 96; count++) await fill(demo);
    const context = await browser.newContext({ storageState });
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await pane(page).waitFor();
    // the lists come behind the first drawing
    await page.waitForTimeout(3_000);
    // The entries are awaited in the order they stand in, so search and scrolling never run on
    // this page at the same time.
    const figures = {
      [`workbench: opens with ${TABS} tabs and 200 conversations in`]: `${Math.round(times[RUNS >> 1]!)} ms`,
      "workbench: scripts until then, compressed": `${Math.round(runs[0]!.weight / 1_000)} kB`,
      "workbench: another conversation shows after": `${await measureSwitching(browser)} ms`,
      "workbench: from the search's key to its first entries": `${await measureSearchKey(page)} ms`,
      "workbench: frames while 5,000 conversations scroll": await measureScrolling(page),
    };
    await context.close();
    return figures;
  } finally {
    await demo.close();
  }
};
export default measureWorkbench;

/** Measures a key in the search with 5,000 conversations to choose from. */
async function measureSearchKey(page: Page): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    times.push(
      await page.evaluate(async () => {
        const start = performance.now();
        window.dispatchEvent(new KeyboardEvent("keydown", { key: "k", ctrlKey: true }));
        // Looks once a frame, so the time ends with the first frame that finds an entry.
        while (!document.querySelector("[role=option]"))
          await new Promise((drawn) => requestAnimationFrame(drawn));
        return performance.now() - start;
      }),
    );
    await page.keyboard.press("Escape");
    // Entries left over from this run would end the next one at once.
    await page.locator("[role=option]").first().waitFor({ state: "detached" });
  }
  return Math.round(times.toSorted((one, other) => one - other)[RUNS >> 1]!);
}

/**
 * The word is looked for in the panel in front, which is `price.js` with the tabs that `leaveTabs`
 * writes.
 */
const pane = (page: Page) => page.locator("[role=tabpanel]:not([data-behind])").getByText("discount");

/** As many conversations as fit, in this workspace or a new one. */
async function fill({ norvane: { backend }, person, workspace }: Demo, spaceId?: string): Promise<void> {
  const organization_id = workspace.organization_id;
  // Without a given workspace each call creates one, so calling it again never adds to an earlier
  // one.
  const workspace_id = spaceId ?? (await backend.createWorkspace(person, organization_id)).id;
  const body = { organization_id, workspace_id };
  for (let count = 0; count < SESSIONS_EACH; count++)
    await backend.request("POST", String(CHAT.CREATE), { token: person.token, body });
}

/** What the window keeps on this computer, with the tabs of a long day. */
async function leaveTabs(browser: Browser, { norvane, person, folder }: Demo) {
  const context = await browser.newContext();
  const page = await context.newPage();
  await page.goto(norvane.address());
  await page.locator("[data-list-row]:not([aria-expanded])").first().click();
  // The empty id is left out, so reading the attribute waits until the click has really opened a
  // conversation.
  const composer = page.locator("[data-chat-input-textarea]:not([data-session-id=''])");
  const id = await composer.getAttribute("data-session-id");
  const keys = Array.from(
    { length: TABS },
    (_, at) => `file:${folder}/${at < FILES.length ? FILES[at] : `old-${at}.md`}`,
  );
  const items = Object.fromEntries(
    keys.map((tabKey) => {
      // The path serves as the file's id and its last part as the title: `file:/work/price.js`
      // gives `/work/price.js` and `price.js`.
      const path = tabKey.slice("file:".length);
      const meta = { artifact_kind: "local_file", path, working_dir: folder };
      return [tabKey, { tabKey, type: "file", id: path, title: path.split("/").at(-1), meta }];
    }),
  );
  // The keys in `order`, `items` and `activeKey` have to be the same strings. The second one,
  // `price.js`, is in front.
  const tabs = { activeKey: keys[1], order: keys, items, closedKeys: [], splits: [] };
  await page.evaluate(([key, value]) => localStorage.setItem(key, value), [
    `norvane:tabs:${person.id}:conversation:${id}`,
    JSON.stringify(tabs),
  ] as const);
  // the window writes down which conversation is open
  await page.waitForFunction((open) => localStorage["norvane-chat-places"]?.includes(open), id);
  // Takes cookies and local storage along, so it has to come after both the tabs and the open
  // conversation are written.
  const kept = await context.storageState();
  await context.close();
  return kept;
}

/** Opens a window with an empty cache, and waits until the file, the conversation and the list are there. */
async function openWindow(context: BrowserContext, { norvane }: Demo) {
  const scripts = new Array<Request>();
  const startedAt = performance.now();
  const page = await context.newPage();
  // Listens before the page is asked for, or the first scripts would be missing from the weight.
  page.on("request", (request) => request.resourceType() === "script" && scripts.push(request));
  // Returns as soon as the answer begins; the waits below decide when the window counts as open.
  await page.goto(norvane.address(), { waitUntil: "commit" });
  await Promise.all([
    page.locator("[data-list-row]").nth(20).waitFor(),
    page.locator("[data-chat-input-textarea]").waitFor(),
    page
      .getByRole("tab")
      .nth(TABS - 1)
      .waitFor({ state: "attached" }),
    pane(page).first().waitFor(),
  ]);
  // Read before the sizes, as those wait for responses to end and would lengthen the time.
  const time = performance.now() - startedAt;
  const sizes = await Promise.all(scripts.map((request) => request.sizes()));
  return { time, weight: sizes.reduce((sum, { responseBodySize }) => sum + responseBodySize, 0) };
}

const ENDINGS = ["So much about the shade.", "So much about the sun."];

/** Two conversations with something to read in them. */
async function haveAnswered(page: Page, { models }: Demo): Promise<void> {
  const part =
    "## A part\n\nSome **words** about it, and `code`:\n\n- one thing\n- another\n\n```ts\nconst a = 1;\n```\n\n";
  for (const ending of ENDINGS) {
    // The ending stands behind 30 parts, so once it shows, the whole answer is there. It also
    // tells the two conversations apart.
    models.play(() => [{ text: part.repeat(30) + ending }]);
    await page.keyboard.press("Control+N");
    await page.locator("[data-chat-input-textarea]").fill("What grows there?");
    await page.keyboard.press("Enter");
    await page.getByText(ending).waitFor();
  }
}

/** How long it takes from the press on a conversation to the frame that shows its words. */
async function measureSwitching(browser: Browser): Promise<number> {
  const demo = await startDemo();
  const page = await browser.newPage({ locale: "en-US" });
  await page.goto(demo.norvane.address());
  await haveAnswered(page, demo);
  const times = await page.evaluate(async (endings) => {
    // A frame's callback runs before the frame is painted; the timer inside it lets the promise
    // resolve afterwards.
    const frame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    // Tells which conversation is visible by its ending, or undefined while neither is. Messages
    // that are in the document but hidden don't count.
    const shown = () =>
      endings.find((ending) =>
        Array.from(document.querySelectorAll("[data-message-id]")).some(
          (message) => message.checkVisibility() && message.textContent.includes(ending),
        ),
      );
    const taken: number[] = [];
    for (let round = 0; round < 10; round++) {
      const before = shown();
      const startedAt = performance.now();
      // Picks a row that is neither a group nor the current conversation, so the rounds go back
      // and forth between the two.
      document.querySelector<HTMLElement>("[data-list-row]:not([aria-expanded], [aria-current])")!.click();
      // Goes on while nothing is shown as well as while the old words still are: an empty moment
      // in between isn't the end.
      while (!shown() || shown() === before) await frame();
      await frame();
      taken.push(performance.now() - startedAt);
      // Lets the window settle outside the measured time, so one switch doesn't slow the next.
      await new Promise((rested) => setTimeout(rested, 200));
    }
    return taken.toSorted((a, b) => a - b);
  }, ENDINGS);
  await page.close();
  await demo.close();
  // Of 10 times this is index 5, the upper of the two middle ones.
  return Math.round(times[times.length >> 1]!);
}

async function measureScrolling(page: Page): Promise<string> {
  const frames = countFrames(page);
  // Wheel events go to what lies under the pointer, so it has to be over the list first.
  await page.mouse.move(200, 400);
  for (let step = 0; step < 300; step++) {
    // 200 steps down ask for 80,000 pixels and 100 steps up for 40,000, so it also passes rows
    // that it has just left.
    await page.mouse.wheel(0, step < 200 ? 400 : -400);
    await page.waitForTimeout(16);
  }
  return frames();
}
