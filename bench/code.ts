/*
 * Fills a demo's folder with 100,000 empty files and a large text file, commits them, and then
 * times a browser page in which they are searched and opened. The steps share one page and build
 * on each other: the tree opens first, then the search, then the large file, and changes on the
 * disk come last. What a key leads to is timed by the page's own clock, so the way between this
 * process and the browser does not count. A change on the disk is timed by the clock of this
 * process, which does the writing.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Page } from "@playwright/test";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";

const FOLDERS = 1_000;
const FILES_IN_EACH = 100;

/** Measures code in a repository of 100,000 files. */
const measureCode: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const context = await browser.newContext({ locale: "zh-CN" });
  try {
    // Module 0, 40, 80 and so on share part0, so each of the 40 parts holds 25 modules with 100
    // files each.
    for (let folder = 0; folder < FOLDERS; folder++) {
      const path = join(demo.folder, "src", `part${folder % 40}`, `module${folder}`);
      mkdirSync(path, { recursive: true });
      for (let file = 0; file < FILES_IN_EACH; file++)
        writeFileSync(join(path, `invoiceTotals${folder}x${file}.ts`), "");
    }
    // 46 bytes a line, 220,000 times, make 10.12 MB.
    writeFileSync(
      join(demo.folder, "large.txt"),
      "A line of a large file, as a program logs it.\n".repeat(220_000),
    );
    // The name and the address are given with the command, so the commit works on a machine where
    // git knows no user. Without the commit, the many files would themselves count as changes.
    const git = ["-C", demo.folder, "-c", "user.name=Shop", "-c", "user.email=shop@example.com"];
    execFileSync("git", [...git, "add", "."]);
    execFileSync("git", [...git, "commit", "--quiet", "--message", "Much"]);
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await page.locator("[data-chat-input-textarea]").waitFor();
    await page.getByRole("radio").last().click();
    const open = page.getByRole("button", { name: "Shop的目录" });
    // Enter presses whatever has the focus, so the button must have it before the clock starts.
    await open.focus();
    const pressed = Date.now();
    const tree = await timeUntil(page, "[role=treeitem][title=src]", () => page.keyboard.press("Enter"));
    const key = (name: string) => () => page.keyboard.press(name);
    await timeUntil(page, "[cmdk-input]", key("Control+p"));
    const first = await timeUntil(page, "[cmdk-item][title*=invoice]", key("i"));
    const ready = Date.now() - pressed;
    const letters = [];
    // Together with the "i" before, these letters pick i, n, v, T, t and 77x9 out of
    // invoiceTotals77x9. Each is also passed as the mark to wait for, since the hits of the letter
    // before still match the selector.
    for (const letter of "nvtt77x9")
      letters.push(await timeUntil(page, "[cmdk-item][title*=invoice]", key(letter), letter));
    // Selects what was typed, so that the next name replaces it.
    await page.keyboard.press("Control+a");
    await page.keyboard.type("large.txt");
    await page.locator("[cmdk-item][title*='large.txt']").waitFor();
    const large = await timeUntil(page, ".cm-line", key("Enter"));
    const marks = [];
    for (const [name, letter] of [
      ["README.md", "M"],
      ["price.js", "M"],
      ["new.txt", "A"],
    ] as const)
      marks.push(await timeUntilMarked(page, join(demo.folder, name), letter));
    return {
      "code: a file of 10 MB opens in": `${large} ms`,
      "code: a file changed on the disk is marked after": `${marks.join(", ")} ms`,
      "code: the files of a repository with 100,000 show in": `${tree} ms`,
      "code: a file is found by the first letter in": `${first} ms, by the next ones in ${Math.max(...letters)} ms at most`,
      "code: from the folder's tab to the first file found": `${ready} ms`,
    };
  } finally {
    await context.close();
    await demo.close();
  }
};
export default measureCode;

/** How long it takes from a program's writing to a file until the tree says so. */
async function timeUntilMarked(page: Page, path: string, letter: string): Promise<number> {
  const written = Date.now();
  writeFileSync(path, "Changed\n");
  // The comparison is exact: README.md counts as marked once its row reads "README.mdM".
  await page.waitForFunction(
    ([name, letter]) =>
      document.querySelector(`[role=treeitem][title="${name}"]`)?.textContent === name + letter,
    [basename(path), letter] as const,
  );
  return Date.now() - written;
}

/** How long it takes from a key until what it leads to is drawn; `typed` is marked in it. */
async function timeUntil(
  page: Page,
  selector: string,
  press: () => Promise<void>,
  typed = "",
): Promise<number> {
  // The promise travels inside an object because evaluateHandle would wait for a bare one, and the
  // key that resolves it is pressed only afterwards.
  const pressed = await page.evaluateHandle(() => ({
    at: new Promise<number>((resolve) =>
      window.addEventListener("keydown", () => resolve(performance.now()), { capture: true, once: true }),
    ),
  }));
  await press();
  return pressed.evaluate(
    async ({ at }, [selector, typed]) => {
      // Without marks the joined text is empty, which is enough when `typed` is empty too. Lower
      // case lets a typed "t" match the marked "T" of Totals.
      const isDrawn = () => {
        const found = document.querySelector(selector);
        const marks = [...(found?.querySelectorAll("mark") ?? [])].map(({ textContent }) => textContent);
        return found && marks.join("").toLowerCase().endsWith(typed);
      };
      while (!isDrawn()) await new Promise(requestAnimationFrame);
      return Math.round(performance.now() - (await at));
    },
    [selector, typed] as const,
  );
}
