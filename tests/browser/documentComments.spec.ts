import type { Browser, Page } from "@playwright/test";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { RESOURCE_SHARING, type SharedRole } from "#protocol/api/resource.ts";
import { type Norvane, startNorvane } from "../startNorvane.ts";
import { expect, inFront, openAs, openDrive, openTeamDrive, press, rename, test } from "./norvane.ts";

const TEXT = `The new form asks a single question at a time and shows the price from the first step on.

Three days a week are free.`;

const textOf = (page: Page) => page.locator(".kivdoc-text");
const comments = (page: Page) => page.getByRole("complementary", { name: "评论" });
const cards = (page: Page) => comments(page).locator("[data-thread-id]");
const marks = (page: Page) => textOf(page).locator("span[data-comment-thread-id]");

/** Selects words by the keyboard's own way, from the beginning of a paragraph. */
async function selectWords(page: Page, paragraph: string, from: number, length: number) {
  await inFront(page);
  await textOf(page)
    .getByText(paragraph)
    .click({ position: { x: 2, y: 10 } });
  await page.keyboard.press("Home");
  for (let step = 0; step < from; step++) await page.keyboard.press("ArrowRight");
  for (let step = 0; step < length; step++) await page.keyboard.press("Shift+ArrowRight");
}

/** Ada's document, which Ben has from her, each in a window of their own. */
async function openTogether(norvane: Norvane, page: Page, browser: Browser, permission: SharedRole) {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const ben = await team.add("editor");
  const { token } = team.owner;
  await rename(backend, { Ada: team.owner, Ben: ben });
  const body = { organization_id: team.id, title: "Booking", markdown: TEXT, space_id: null };
  const { data } = await backend.request<DocumentAnswer>("POST", DOCUMENT.CREATE, { token, body });
  await backend.request("POST", RESOURCE_SHARING.INVITE("kivdoc", data!.document.id), {
    token,
    body: { user_ids: [ben.id], permission },
  });
  const other = await startNorvane(backend);
  const theirs = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  for (const [person, house, window] of [
    [ben, other, theirs],
    [team.owner, norvane, page],
  ] as const) {
    await window.setViewportSize({ width: 1440, height: 900 });
    await openAs(person, house, window);
    await openTeamDrive(window);
  }
  await page.getByRole("row").filter({ hasText: "Booking" }).click();
  await expect(textOf(page)).toContainText("Three days");
  return { theirs, close: other.close };
}

test("a comment stays at its words while the other writes around them, and both talk about it", async ({
  page,
  browser,
  norvane,
}) => {
  const { theirs, close } = await openTogether(norvane, page, browser, "editor");
  await selectWords(page, "The new form", 18, "a single question".length);
  await page.keyboard.press("ControlOrMeta+Alt+m");
  await expect(comments(page).getByRole("textbox")).toBeFocused();
  await page.keyboard.type("For regulars, too? @Be");
  await page.getByRole("option", { name: "Ben" }).click();
  await page.keyboard.press("Enter");
  await expect(cards(page)).toContainText("For regulars, too? @Ben");
  await expect(marks(page)).toHaveText("a single question");
  await expect(textOf(page)).toBeFocused();

  await press(theirs, "通知");
  await theirs.getByRole("button", { name: /Ada 在「Booking」的评论中提到了你/ }).click();
  await expect(cards(theirs)).toContainText("For regulars, too?");
  await expect(marks(theirs)).toHaveText("a single question");
  const answer = cards(theirs).getByRole("textbox", { name: "回复" });
  await answer.fill("They know what they want.");
  await theirs.keyboard.press("Enter");
  // while the answer is on its way
  await theirs.keyboard.type("Mostly");
  await expect(cards(page)).toContainText("They know what they want.");
  await expect(answer).toHaveText("Mostly");

  // in front of the words, and then a new paragraph with them
  await selectWords(theirs, "The new form", 13, 0);
  await theirs.keyboard.type("now ");
  await theirs.keyboard.press("Enter");
  // Ben's name stands at his caret for a while
  await expect(textOf(page).locator("p").nth(1)).toHaveText(/^(Ben)?asks a single question/);
  await expect(marks(page)).toHaveText("a single question");
  await textOf(theirs).getByText("asks a single").click({ clickCount: 3 });
  await theirs.keyboard.press("Delete");
  await expect(cards(page)).toContainText("原文已删除");
  await theirs.keyboard.press("ControlOrMeta+z");
  await expect(marks(page)).toHaveText("a single question");
  await expect(cards(page)).not.toContainText("原文已删除");

  await inFront(page);
  await marks(page).click();
  await press(page, "标记已解决");
  await expect(cards(page)).toHaveCount(0);
  await expect(marks(theirs)).toHaveCount(0);
  await close();
});

test("whoever may only read comments all the same, also without a connection for a while", async ({
  page,
  browser,
  norvane,
}) => {
  const { theirs, close } = await openTogether(norvane, page, browser, "viewer");
  await press(theirs, "通知");
  await theirs.getByRole("button", { name: /Ada 与你分享了「Booking」/ }).click();
  await textOf(theirs).getByText("Three days").click({ clickCount: 3 });
  await press(theirs, "添加评论");
  await theirs.keyboard.type("Which ones?");
  await theirs.reload();
  await openDrive(theirs);
  await press(theirs, "评论");
  await expect(comments(theirs).getByText("Three days a week are free.")).toBeVisible();
  await comments(theirs).getByRole("textbox").press("Enter");
  await expect(marks(page)).toHaveText("Three days a week are free.");

  await press(page, "评论");
  norvane.link.takeDown();
  await comments(page).getByRole("textbox", { name: "添加评论…" }).fill("All in all fine");
  await page.keyboard.press("Enter");
  await expect(comments(page).getByRole("alert")).toBeVisible();
  norvane.link.restore();
  await comments(page).getByRole("textbox", { name: "添加评论…" }).press("Enter");
  await expect(cards(page)).toHaveCount(2);
  await press(theirs, "关闭评论");
  await expect(theirs.getByRole("region", { name: "全文评论" })).toContainText("All in all fine");
  await close();
});
