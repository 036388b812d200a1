import type { Page } from "@playwright/test";
import { DOCUMENT, type DocumentDetail } from "#protocol/api/document.ts";
import type { Demo } from "../startDemo.ts";
import { composer, expect, open, test } from "./demo.ts";
import { copiesWritten, inFront } from "./norvane.ts";

const textOf = (page: Page) => page.locator(".kivdoc-text");

interface EditorElement {
  editor: {
    getText(): string;
    commands: { insertContentAt(at: number, text: string): void; focus(at: number): void };
  };
}
/** The words of the text, without the names that stand at others' carets. */
const wordsOf = (page: Page) =>
  textOf(page).evaluate((element) => (element as unknown as EditorElement).editor.getText());

/** A new document with these words in two windows. */
async function openTwice(page: Page, demo: Demo, words: string): Promise<Page> {
  await open(page, demo);
  await page.getByRole("radio").nth(1).click();
  await page.getByRole("button", { name: /^文档/ }).first().click();
  await textOf(page).click();
  await page.keyboard.type(words);
  const other = await page.context().newPage();
  await other.goto(page.url());
  await expect.poll(() => wordsOf(other)).toBe(words);
  return other;
}

test("a Chinese word that is being put together stays whole while another window writes in the same line", async ({
  page,
  context,
  demo,
}) => {
  const other = await openTwice(page, demo, "ab");

  await inFront(page);
  const keyboard = await context.newCDPSession(page);
  const compose = (text: string) =>
    keyboard.send("Input.imeSetComposition", {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  await compose("n");
  await compose("ni h");
  // both the letter and the caret come into the word
  await textOf(other).evaluate((element) => {
    const { editor } = element as unknown as EditorElement;
    editor.commands.insertContentAt(1, "x");
    editor.commands.focus(5);
  });
  await expect.poll(() => wordsOf(other)).toBe("xabni h");
  await compose("ni hao");
  await keyboard.send("Input.insertText", { text: "你好" });
  await expect.poll(() => wordsOf(page)).toBe("xab你好");
  await expect.poll(() => wordsOf(other)).toBe("xab你好");
  await expect(page.locator(".kivdoc-collaboration-cursor__label")).toHaveText("Ada");
});

test("words written without a connection, in a window that was closed, are there for everybody later", async ({
  page,
  context,
  demo,
}) => {
  await open(page, demo);
  await page.getByRole("radio").nth(1).click();
  await page.getByRole("button", { name: /^文档/ }).first().click();
  await textOf(page).click();
  await page.keyboard.type("On the train");
  await expect(page.getByText("已保存", { exact: true })).toBeVisible();
  const title = page.getByRole("textbox", { name: "标题" });
  await title.fill("Diary");
  await expect(page.getByRole("tab", { name: "Diary" })).toBeVisible();
  demo.norvane.link.takeDown();
  await page.reload();
  await expect(title).toHaveValue("Diary");
  await textOf(page).click();
  await page.keyboard.press("End");
  await page.keyboard.type(" home");
  await expect(page.getByText("已保存在此电脑，联网后自动同步")).toBeVisible();
  const address = page.url();
  await copiesWritten(page);
  await page.close();
  demo.norvane.link.restore();

  const later = await context.newPage();
  await later.goto(address);
  await expect(textOf(later)).toHaveText("On the train home");
  await expect(later.getByText("已保存在此电脑")).toHaveCount(0);
});

test("what a closed window wrote without a connection comes by another one that shows the same document", async ({
  page,
  demo,
}) => {
  const other = await openTwice(page, demo, "On the train");
  demo.norvane.link.takeDown();
  await inFront(page);
  await page.keyboard.type(" home");
  await copiesWritten(page);
  await page.close();
  demo.norvane.link.restore();
  await inFront(other);
  await expect.poll(() => wordsOf(other)).toBe("On the train home");
  const key = await other.locator("[data-tab-key^=kivdoc]").getAttribute("data-tab-key");
  const { token } = demo.person;
  const onServer = async () => {
    const path = DOCUMENT.DETAIL(key!.replace("kivdoc:", ""));
    const { data } = await demo.norvane.backend.request<DocumentDetail>("GET", path, { token });
    return data?.content?.description_plaintext;
  };
  await expect.poll(onServer).toBe("On the train home");
});

test("a title and words written without a connection reach the server, though nobody opens their document again", async ({
  page,
  demo,
}) => {
  const { backend, link } = demo.norvane;
  await open(page, demo);
  await page.getByRole("radio").nth(1).click();
  await page.getByRole("button", { name: /^文档/ }).first().click();
  await textOf(page).click();
  await page.keyboard.type("On the train");
  await expect(page.getByText("已保存", { exact: true })).toBeVisible();
  const tab = page.locator("[data-tab-key^=kivdoc]");
  const documentId = (await tab.getAttribute("data-tab-key"))!.replace("kivdoc:", "");
  link.takeDown();
  await page.keyboard.type(" home");
  await page.getByRole("textbox", { name: "标题" }).fill("Diary");
  await expect(page.getByText("已保存在此电脑，联网后自动同步")).toBeVisible();
  await copiesWritten(page);
  await tab.getByTitle("关闭标签").click();
  await page.reload();
  link.restore();

  const read = async () => {
    const { token } = demo.person;
    const { data } = await backend.request<DocumentDetail>("GET", DOCUMENT.DETAIL(documentId), { token });
    return [data?.document.title, data?.content?.description_plaintext];
  };
  await expect.poll(read).toEqual(["Diary", "On the train home"]);
});

test("whoever opens a document that is in the trash can bring it back and write on", async ({
  page,
  demo,
}) => {
  const input = { title: "Harbour", markdown: "Two boats." };
  demo.models.play([[{ call: "create_document", input }], [{ text: "Done." }]]);
  await open(page, demo);
  await page.getByRole("combobox", { name: "权限" }).first().click();
  await page.getByRole("option", { name: "自动通过" }).click();
  await composer(page).fill("Write a report");
  await composer(page).press("Enter");
  await expect(textOf(page)).toHaveText("Two boats.");
  await page.getByRole("button", { name: "更多" }).last().click();
  await page.getByRole("menuitem", { name: "移到回收站" }).click();
  await expect(textOf(page)).toHaveCount(0);

  await page.getByRole("group", { name: "产物" }).getByRole("button", { name: "Harbour" }).click();
  await expect(page.getByText("文档已在回收站中")).toBeVisible();
  await page.getByRole("button", { name: "恢复", exact: true }).click();
  await expect(textOf(page)).toHaveAttribute("contenteditable", "true");
  await textOf(page).click();
  await page.keyboard.type("Or three? ");
  await expect(page.getByText("已保存", { exact: true })).toBeVisible();
});
