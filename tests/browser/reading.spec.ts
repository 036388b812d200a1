import { expect, type Page, test } from "@playwright/test";
import { serveConversation } from "../../bench/pages/serve.ts";

let pages: Awaited<ReturnType<typeof serveConversation>>;

test.describe.configure({ mode: "default" });
test.use({ locale: "en-US", viewport: { width: 900, height: 900 } });

test.beforeAll(async () => {
  pages = await serveConversation();
});

test.afterAll(() => pages?.close());

/** Shows a conversation of which the newest 50 messages are loaded. */
async function open(page: Page, id: string, messageCount: number) {
  await page.evaluate(([name, count]) => window.conversation.open(name, count, 50), [
    id,
    messageCount,
  ] as const);
}

async function start(page: Page, query = "scene=none") {
  await page.goto(`${pages.url}bench/pages/conversation.html?${query}`);
  await page.waitForFunction(() => "conversation" in window);
}

/** What the window's hidden status says. */
async function told(page: Page): Promise<string> {
  const devtools = await page.context().newCDPSession(page);
  const { nodes } = await devtools.send("Accessibility.getFullAXTree");
  const statuses = nodes.filter(({ role }) => role?.value === "status").flatMap(({ childIds }) => childIds);
  return nodes
    .filter(({ nodeId }) => statuses.includes(nodeId))
    .map(({ name }) => String(name?.value))
    .join("\n");
}

const loadedCount = (page: Page, id: string) =>
  page.evaluate((name) => window.conversation.chat.getState().messagesBySessionId[name]!.length, id);

const list = (page: Page) => page.getByRole("log", { name: "Conversation" });

/** Counts the pictures in which the conversation was blank. */
async function watchForBlanks(page: Page) {
  await page.evaluate(() => {
    const scope = window as unknown as { blanks: number };
    scope.blanks = 0;
    const look = () => {
      const { top, bottom } = document.querySelector("[role=log]")!.getBoundingClientRect();
      const isInSight = (row: Element) => {
        const box = row.getBoundingClientRect();
        return box.bottom > top && box.top < bottom;
      };
      if (![...document.querySelectorAll("[data-message-enter-key]")].some(isInSight)) scope.blanks++;
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  return () => page.evaluate(() => (window as unknown as { blanks: number }).blanks);
}

for (const messageCount of [60, 300, 1_000])
  test(`the beginning of ${messageCount} messages is one jump away, and nothing is ever blank`, async ({
    page,
  }) => {
    await start(page);
    const first = page.getByText("Question 0:");
    await open(page, "by-wheel", messageCount);
    const blanks = await watchForBlanks(page);
    await list(page).hover();
    await expect(async () => {
      await page.mouse.wheel(0, -1_500);
      await expect(first).toBeInViewport({ timeout: 20 });
    }).toPass({ intervals: [1] });

    await open(page, "at-once", messageCount);
    await list(page).evaluate((scroller) => scroller.scrollTo(0, 0));
    await expect.poll(() => loadedCount(page, "at-once")).toBeGreaterThan(50);

    await open(page, "by-key", messageCount);
    await list(page).focus();
    await page.keyboard.press("Home");
    await expect(first).toBeInViewport();
    await page.keyboard.press("End");
    await expect(page.getByText(`Answer ${messageCount - 1}.`)).toBeInViewport();
    expect(await blanks()).toBe(0);
  });

test("the scrollbar leads to the very beginning", async ({ page }) => {
  await start(page);
  await open(page, "s", 300);
  // before that the bar isn't where it is taken hold of
  await expect(page.getByText("Answer 299.")).toBeInViewport();
  await page.mouse.move(895, 880);
  await page.mouse.down();
  await page.mouse.move(895, -40, { steps: 30 });
  await page.mouse.up();
  await expect(page.getByText("Question 0:")).toBeInViewport();
});

test("whoever comes back to a conversation reads on where they were", async ({ page }) => {
  await start(page);
  await open(page, "one", 300);
  await list(page).hover();
  const read = page.getByText("Question 280:");
  await expect(async () => {
    await page.mouse.wheel(0, -300);
    await expect(read).toBeInViewport({ timeout: 100 });
  }).toPass();
  const place = async () => (await read.boundingBox())!.y;
  let before = 0;
  // the wheel's movement has an end
  await expect.poll(async () => before === (before = await place())).toBe(true);
  await open(page, "two", 20);
  await expect(read).toBeHidden();
  await page.evaluate(() => window.conversation.open("one"));
  await expect.poll(async () => Math.round((await place()) - before)).toBe(0);
});

test("what comes while a question above the composer closes is followed", async ({ page }) => {
  await start(page);
  await open(page, "one", 40);
  const give = (height: string) =>
    page.evaluate((height) => {
      document.querySelector<HTMLElement>("[role=log]")!.style.maxHeight = height;
    }, height);
  const isAtEnd = () => list(page).evaluate((box) => box.scrollHeight - box.clientHeight - box.scrollTop < 2);
  await give("300px");
  await expect.poll(isAtEnd).toBe(true);
  await page.evaluate(() => {
    const box = document.querySelector<HTMLElement>("[role=log]")!;
    box.style.maxHeight = "";
    // the browser moves the end up before the next words are there
    const top = box.scrollTop;
    const { chat, longConversation } = window.conversation;
    const answer = { ...longConversation(42).at(-1)!, id: `after-${top}` };
    chat.getState().ensureAssistantMessage("one", answer);
  });
  await expect.poll(isAtEnd).toBe(true);
});

test("notes lead to their words and back, and their coming moves nothing", async ({ page }) => {
  await start(page);
  // until its parser has loaded, Markdown is plain for a moment
  await open(page, "before", 8);
  await expect(page.locator("strong").first()).toBeVisible();
  await page.evaluate(() => window.conversation.open("notes"));
  const paragraphs = Array.from({ length: 40 }, (_, place) => `Paragraph ${place} goes on for a while.`);
  paragraphs[20] += "[^1]";
  const streaming = page.evaluate(
    (text) => window.conversation.stream("notes", text, 400),
    `${paragraphs.join("\n\n")}\n\n[^1]: Said by *somebody*.\n\n${"Some more words. ".repeat(40)}`,
  );
  const read = page.getByText("Paragraph 5 ");
  await expect(page.getByText("Paragraph 35 ")).toBeVisible();
  await list(page).evaluate((scroller) => scroller.scrollTo(0, 100));
  const { y } = (await read.boundingBox())!;
  const drawn = await read.elementHandle();
  await streaming;
  // whoever hears the window is told the answer once it is there
  await expect.poll(() => told(page)).toContain("Paragraph 39 goes on for a while.");
  await expect(page.getByRole("article", { name: "Pellor" })).toBeVisible();
  expect(await drawn!.evaluate((element) => element.isConnected)).toBe(true);
  expect((await read.boundingBox())!.y).toBe(y);

  await page.getByRole("link", { name: "1", exact: true }).click();
  const note = page.getByText("Said by somebody.");
  await expect(note).toBeInViewport();
  await page.getByRole("button", { name: "1: Back to the text" }).click();
  await expect(page.getByText("Paragraph 20 ")).toBeInViewport();
});

test("exponents are smaller than their base, and formulas as large as the text", async ({ page }) => {
  await start(page, "scene=markdown");
  const sizes = await page.locator(".katex-html", { hasText: "πr" }).evaluate((formula) => {
    const sizeOf = (element: Element) => Number.parseFloat(getComputedStyle(element).fontSize);
    const letters = [...formula.querySelectorAll(".mord")].filter(({ children }) => children.length === 0);
    return [sizeOf(formula.closest("p")!), ...letters.map(sizeOf)];
  });
  const [text, pi, , exponent] = sizes;
  expect(pi! / text!).toBeCloseTo(1.05);
  expect(exponent! / pi!).toBeCloseTo(0.7);
});

test("Ctrl+F finds what was said anywhere in a conversation", async ({ page }) => {
  await start(page);
  await open(page, "long", 300);
  await page.keyboard.press("Control+f");
  const field = page.getByRole("searchbox", { name: "Find in the conversation" });
  // partly set as code, and more often than there are answers in sight
  await field.fill("by roundToCents. the TOTALS");
  await expect(page.getByRole("search")).toContainText(/^\d{3}\/\d{3}$/);
  await field.fill("question 8:");
  await expect(page.getByRole("search")).toContainText("1/1");
  await expect(page.getByText("Question 8:")).toBeInViewport();
  await field.fill("question 1");
  await expect(page.getByText("Question 196:")).toBeInViewport();
  await field.press("Enter");
  await expect(page.getByText("Question 192:")).toBeInViewport();
  await field.press("Escape");
  await expect(field).toBeHidden();
  await expect(list(page)).toBeFocused();
});

test("an answer that is copied keeps its look elsewhere, and stays Markdown where that is wanted", async ({
  page,
  context,
}) => {
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  await start(page);
  await page.evaluate(async () => {
    await window.conversation.open("letter");
    await window.conversation.stream(
      "letter",
      "**Dear parents,**\n\n| Name | Mark |\n|---|---|\n| Ada | 1 |",
      500,
    );
  });
  await page.getByRole("article", { name: "Pellor" }).getByRole("button", { name: "Copy" }).click();
  const copied = () =>
    page.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return Promise.all(["text/html", "text/plain"].map(async (type) => (await item!.getType(type)).text()));
    });
  await expect(page.getByRole("button", { name: "Copied" })).toBeVisible();
  const [html, markdown] = await copied();
  expect(html).toContain("<strong>Dear parents,</strong>");
  expect(html).toMatch(/<td[^>]*>Ada<\/td>/);
  expect(markdown).toContain("**Dear parents,**");
});

test("a conversation is printed whole, without what stands around it", async ({ page }) => {
  await start(page);
  await page.evaluate(() => window.conversation.open("paper", 60));
  await expect(page.getByText("Question 0:")).toBeHidden();
  await page.emulateMedia({ media: "print" });
  await page.evaluate(() => window.dispatchEvent(new Event("beforeprint")));
  await expect(page.getByText("Question 0:")).toBeVisible();
  // nothing scrolls: the page is as long as the conversation
  const lengths = await page.evaluate(() => [
    document.documentElement.scrollHeight,
    document.querySelector("[role=log]")!.scrollHeight,
  ]);
  expect(lengths[0]).toBeGreaterThan(3_000);
  expect(lengths[0]).toBe(lengths[1]);
  await page.evaluate(() => window.dispatchEvent(new Event("afterprint")));
  await page.emulateMedia({ media: "screen" });
  await expect(page.getByText("Answer 59.")).toBeInViewport();
});
