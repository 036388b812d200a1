/*
 * Times the opening of a small and a large file and the typing in the large one, beside a new
 * task. The tabs are not opened by hand: they are written into the page's storage, and a reload
 * brings them up. The clocks for opening and typing run inside the page, so the way between this
 * process and the browser is not part of the figures. Typing comes last because it needs the large
 * file in front.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import type { Measure } from "../scripts/bench.ts";
import { type Demo, startDemo } from "../tests/startDemo.ts";

const LETTERS = 40;
const LINE = "const value = compute(1234567890, 'some words'); // what this line is for\n";
/**
 * The first one stands in front after the reload, so the two that are measured still lie behind it
 * when their tabs are pressed.
 */
const FILES = ["README.md", "price.js", "large.js"];

/** Measures files beside a new task, one of them with 10 MB. */
const measureFiles: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const context = await browser.newContext();
  try {
    // A line has 74 characters and repeat drops the fraction, so 135,135 lines make 9,999,990
    // bytes.
    writeFileSync(join(demo.folder, "large.js"), LINE.repeat(10_000_000 / LINE.length));
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await page.locator("[data-chat-input-textarea]").waitFor();
    // The page must already be at Norvane's address, since local storage belongs to the address
    // that is open.
    await leaveTabs(page, demo, FILES);
    await page.reload();
    await page.getByText("Prices of a small shop").waitFor();
    const small = await measureOpening(page, "price.js");
    const large = await measureOpening(page, "large.js");
    const letters = await measureLetters(page);
    return {
      "files: one opens in": `${small} ms, one of 10 MB in ${large} ms`,
      "files: a letter in 10 MB takes": `${letters[LETTERS >> 1]} ms, ${letters.at(-1)} ms at most`,
    };
  } finally {
    await context.close();
    await demo.close();
  }
};
export default measureFiles;

/** Files stand open beside a new task once the page loads again, the first of them in front. */
export async function leaveTabs(
  page: Page,
  { folder, person, workspace }: Demo,
  files: readonly string[],
): Promise<void> {
  // In a folder /shop, price.js gets the id /shop/price.js and the key file:/shop/price.js. The
  // same key is used in the order, in the items and for the active tab, and has to agree in all
  // three.
  const items = files.map((name) => {
    const id = `${folder}/${name}`;
    const meta = { artifact_kind: "local_file", path: id, working_dir: folder };
    return { tabKey: `file:${id}`, type: "file", id, title: name, meta };
  });
  const order = items.map(({ tabKey }) => tabKey);
  const tabs = {
    activeKey: order[0],
    order,
    items: Object.fromEntries(items.map((item) => [item.tabKey, item])),
    closedKeys: [],
    splits: [],
  };
  await page.evaluate(([key, value]) => localStorage.setItem(key, value), [
    `norvane:tabs:${person.id}:conversation:draft:${workspace.id}`,
    JSON.stringify(tabs),
  ] as const);
}

/** How long it takes from the press on a file's tab until its lines are drawn. */
const measureOpening = (page: Page, name: string) =>
  page.evaluate(async (name) => {
    const tab = [...document.querySelectorAll<HTMLElement>("[role=tab]")].find(({ title }) => title === name);
    const startedAt = performance.now();
    tab?.click();
    const isDrawn = () =>
      document.querySelector(`[role=tabpanel]:not([data-behind]) [aria-label="${name}"] .cm-line`);
    // Looks once a frame until the panel in front holds a line of this very file; the lines of the
    // file shown before don't count.
    while (!isDrawn()) await new Promise(requestAnimationFrame);
    return Math.round(performance.now() - startedAt);
  }, name);

/** How long the window does nothing else for each. */
const measureLetters = (page: Page) =>
  page.evaluate(async (letters) => {
    // insertText goes to whatever has the focus, so the editor in front gets it first.
    document.querySelector<HTMLElement>("[role=tabpanel]:not([data-behind]) .cm-content")?.focus();
    const times: number[] = [];
    for (let letter = 0; letter < letters; letter++) {
      // Each letter starts from a frame, so that all of them have the same time until the next
      // one.
      await new Promise(requestAnimationFrame);
      const startedAt = performance.now();
      document.execCommand("insertText", false, "x");
      // behind the frame that draws it
      await new Promise((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.addEventListener("message", resolve);
        // A port that is listened to with addEventListener delivers nothing until it is started.
        port1.start();
        port2.postMessage(null);
      });
      times.push(Math.round(performance.now() - startedAt));
    }
    // Sorted from short to long: the caller reads the middle at place 20 and the longest at the
    // end.
    return times.toSorted((one, other) => one - other);
  }, LETTERS);
