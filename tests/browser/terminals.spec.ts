import type { Page } from "@playwright/test";
import type { NorvaneBridge } from "#protocol/host/bridge.ts";
import { composer, expect, open, test } from "./demo.ts";
import { press } from "./norvane.ts";

test.use({ locale: "en-US" });

const screen = (page: Page, at = 0) => page.locator(".xterm-rows").nth(at);
const slots = (page: Page) => page.locator("[data-terminal-pane-slot]");

async function openTerminal(page: Page) {
  await page.getByRole("radio", { name: "Chat and files" }).click();
  await press(page, "Terminal");
  await expect(screen(page)).toContainText(/[$#%]/);
}

/** The shells that the host runs. */
const shells = (page: Page) =>
  page.evaluate(async () => {
    const { pty } = (window as unknown as { Norvane: NorvaneBridge }).Norvane;
    return (await pty.list()).sessions;
  });

const type = async (page: Page, line: string) => {
  await page.keyboard.type(line);
  await page.keyboard.press("Enter");
};

test("a terminal begins in the workspace's folder, splits, and survives a reload with what runs in it", async ({
  demo,
  page,
}) => {
  await open(page, demo);
  await openTerminal(page);
  await type(page, "PS1='$ '; cat README.md; echo one-$((1+1))");
  await expect(screen(page)).toContainText("Prices of a small shop");
  // the next one begins where this one is now
  await type(page, "mkdir deep; cd deep");
  await expect(page.getByTitle(`${demo.folder}/deep`)).toBeVisible({ timeout: 5_000 });
  await page.keyboard.press("Control+Shift+D");
  await expect(slots(page)).toHaveCount(2);
  // with its first line it has the keyboard
  await expect(screen(page, 1)).toContainText(/deep.*[$#%]/);
  await type(page, "echo second; (sleep 3; echo late-$((4+4))) & sleep 100");
  await expect(page.getByRole("img", { name: "Running" })).toBeVisible();

  await page.reload();
  await expect(slots(page)).toHaveCount(2);
  await expect(page.locator(".xterm-rows", { hasText: "one-2" })).toBeVisible();
  await expect(page.locator(".xterm-rows", { hasText: "late-8" })).toBeVisible();

  // what runs is asked about before it ends
  const questions = page.frameLocator('iframe[src="/overlay.html"]');
  await page.locator(".xterm", { hasText: "late-8" }).click();
  await page.keyboard.press("Control+Shift+W");
  await questions.getByRole("button", { name: "Cancel" }).click();
  await expect(slots(page)).toHaveCount(2);
  await page.getByRole("tab", { name: "Terminal" }).press("Delete");
  await questions.getByRole("button", { name: "End and close" }).click();
  await expect(slots(page)).toHaveCount(0);
  await expect.poll(() => shells(page)).toEqual([]);

  // opened again, it begins where it was
  await page.keyboard.press("Control+Shift+T");
  await expect(page.getByTitle(`${demo.folder}/deep`)).toBeVisible();
});

test("a terminal says why it can't be split again, and why nothing was pasted", async ({ demo, page }) => {
  await open(page, demo);
  await openTerminal(page);
  for (let count = 2; count <= 6; count++) {
    await page.keyboard.press("Control+Shift+D");
    await expect(slots(page)).toHaveCount(count);
    await expect(page.locator(".xterm.focus")).toHaveCount(1);
  }
  await page.keyboard.press("Control+Shift+D");
  await expect(page.getByText("Maximum panes reached (6)")).toBeVisible();
  await expect(slots(page)).toHaveCount(6);

  await page.evaluate(() => {
    navigator.clipboard.read = () => Promise.reject(new DOMException("refused", "NotAllowedError"));
  });
  // however narrow they are, none lies over another
  await slots(page).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Paste" }).click();
  await expect(page.getByText("Text can still be pasted with Ctrl Shift V")).toBeVisible();
});

test("a new shell begins below what was there before an editor that was ended", async ({ demo, page }) => {
  await open(page, demo);
  await openTerminal(page);
  const lines = page.locator(".xterm-rows > div");
  await type(page, "PS1='$ '; clear; echo one; echo two");
  // a letter that comes before the prompt would stand among the lines
  await expect(lines.nth(2)).toHaveText("$");
  await type(page, "printf '\\e[?1049h\\e[Heditor'; sleep 100");
  await expect(screen(page)).toContainText("editor");
  await demo.norvane.restartHost();
  await expect(lines.nth(4)).toContainText(/[$#]/);
  await expect(lines.nth(0)).toHaveText("one");
  await expect(lines.nth(2)).toContainText("printf");
});

test("an editor has its own colours after a reload, and the shell below it has none of them", async ({
  demo,
  page,
}) => {
  await open(page, demo);
  await openTerminal(page);
  // the last colour is that in which it goes on
  await type(page, "printf '\\e[?1049h\\e[Hplain \\e[34mblue'; read _; printf '\\e[?1049l'; echo b''elow");
  await expect(screen(page)).toContainText("plain blue");
  await page.reload();
  await expect(screen(page).getByText("blue", { exact: true })).toHaveClass(/xterm-fg-4/);
  await expect(screen(page).getByText(/^plain/)).not.toHaveClass(/xterm-fg/);
  await page.locator(".xterm").click();
  await page.keyboard.press("Enter");
  await expect(screen(page).getByText(/^below/)).not.toHaveClass(/xterm-fg/);
});

test("Ctrl+C ends a flood, and another window types on where this one stood", async ({
  context,
  demo,
  page,
}) => {
  // a new task shows in its own window alone
  demo.models.play([[{ text: "Ready." }]]);
  await open(page, demo);
  await composer(page).fill("Begin");
  await composer(page).press("Enter");
  await expect(page.getByText("Ready.")).toBeVisible();
  await openTerminal(page);
  await type(page, "yes flood");
  await expect(screen(page)).toContainText("flood");
  await page.keyboard.press("Control+C");
  await type(page, "clear; echo done-$((3+3)); printf '🚀🚀z\\rXX\\n'");
  await expect(screen(page)).toContainText("done-6");
  // a picture sign takes two columns, as programs expect it
  await expect(screen(page)).toContainText("XX🚀z");

  // whoever comes back by its tab types on
  await press(page, "New tab");
  await page.getByRole("tab", { name: "Terminal" }).click();
  await type(page, "echo back-$((1+1))");
  await expect(screen(page)).toContainText("back-2");
  // and from here into a conversation
  await press(page, "Recent conversations");
  await page.getByRole("menuitem").first().click();
  await expect(composer(page)).toBeFocused();
  await page.getByRole("tab", { name: "Terminal" }).click();

  const other = await context.newPage();
  await open(other, demo);
  await expect(screen(other)).toContainText("done-6");
  await other.locator(".xterm").click();
  await type(other, "echo there-$((4+4))");
  await expect(screen(page)).toContainText("there-8");

  // the shell has the size of the window in which somebody types
  await other.setViewportSize({ width: 1_100, height: 700 });
  const sizes: string[] = [];
  for (const [at, window] of [other, page, other, page].entries()) {
    await type(window, `clear; echo size${at}: $(stty size) end`);
    const size = new RegExp(`size${at}: (\\d+ \\d+) end`);
    await expect(screen(window)).toContainText(size);
    sizes.push(size.exec(await screen(window).innerText())![1]!);
  }
  expect(sizes[0]).not.toBe(sizes[1]);
  expect(sizes.slice(2)).toEqual(sizes.slice(0, 2));

  await other.getByRole("tab", { name: "Terminal" }).press("Delete");
  await expect(slots(page)).toHaveCount(0);
  await expect.poll(() => shells(page)).toEqual([]);
});

test("what an agent runs in the background shows in a tab, where nobody types", async ({ demo, page }) => {
  const server = "for i in 1 2 3; do echo tick $i; done; sleep 60";
  demo.models.play([
    [{ call: "run_terminal_command", input: { command: server, run_in_background: true } }],
    [{ text: "The server runs." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Start the server.");
  await page.keyboard.press("Enter");
  await expect(page.getByText("The server runs.")).toBeVisible();
  await page.getByTestId("block-tool_use").getByText("for i in 1 2 3").click();
  await page.getByRole("button", { name: "Open in a tab" }).click();
  await expect(screen(page)).toContainText("tick 3");

  // the tab only shows it
  await page.getByRole("tab", { name: "for i in" }).press("Delete");
  await expect(slots(page)).toHaveCount(0);
  expect(await shells(page)).toEqual([expect.stringMatching(/^agent-/)]);

  // it goes on, and whoever comes back finds it above the composer
  await page.reload();
  const running = page.getByRole("list", { name: "Background command" });
  await expect(running).toContainText("for i in 1 2 3");
  await running.getByRole("button", { name: "Stop background task" }).click();
  await expect(running).toHaveCount(0);
});

test("a terminal that an agent opens, also by a link, begins when its person wants it", async ({
  demo,
  page,
}) => {
  const link = `norvane://resource/terminal/mine?cwd=${encodeURIComponent(demo.folder)}`;
  demo.models.play([
    [{ call: "open_in_workbench", input: { terminal: {} } }],
    [{ call: "open_in_workbench", input: { link } }],
    [{ text: "There they are." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Open two terminals.");
  await page.keyboard.press("Enter");
  await expect(page.getByText("There they are.")).toBeVisible();
  for (const at of [0, 1]) {
    await page.getByRole("tab", { name: "Terminal" }).nth(at).click();
    await expect(page.getByRole("tabpanel").getByText(demo.folder)).toBeVisible();
  }
  expect(await shells(page)).toEqual([]);
  await press(page, "Open terminal");
  await expect(screen(page)).toContainText(/[$#%]/);
  expect(await shells(page)).toHaveLength(1);
});
