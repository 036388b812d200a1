import { copyFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { strToU8, zipSync } from "fflate";
import type { Demo } from "../startDemo.ts";
import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

const FILES = join(import.meta.dirname, "../files");

/** Has an agent's answer link to these files. */
async function linkTo(page: Page, demo: Demo, names: readonly string[]) {
  demo.models.play(() => [{ text: names.map((name) => `[${name}](${name})`).join(" and ") }]);
  await open(page, demo);
  await composer(page).fill("Where?");
  await composer(page).press("Enter");
}

test("files that other programs wrote show as they look there", async ({ demo, page }) => {
  const names = ["agreement.docx", "water.pptx", "broken-list.pdf"];
  for (const name of names) copyFileSync(join(FILES, name), join(demo.folder, name));
  await linkTo(page, demo, names);

  await page.getByRole("link", { name: "agreement.docx" }).click();
  const document = page.frameLocator("iframe[title='agreement.docx']");
  await expect(document.getByText("Market stall agreement", { exact: true })).toBeVisible();
  await expect(document.getByText("Page 2 of 2")).toBeAttached();

  await page.getByRole("link", { name: "water.pptx" }).click();
  const slides = page.getByRole("region", { name: "water.pptx" });
  await expect(slides.getByText("水从哪里来")).toBeVisible();
  await page.getByLabel("Page number").fill("2");
  await page.getByLabel("Page number").press("Enter");
  await expect(slides.getByText("热空气上升")).toBeInViewport();

  // its list of contents is damaged, and readers put up with that
  await page.getByRole("link", { name: "broken-list.pdf" }).click();
  const pages = page.getByRole("region", { name: "broken-list.pdf" });
  await expect(pages.locator("canvas").first()).toBeVisible();
  const words = (await pages.locator(".textLayer span").first().textContent())!.slice(0, 6);
  await pages.focus();
  await page.keyboard.press("Control+F");
  await page.keyboard.type(words);
  await expect(page.getByRole("status").filter({ hasText: /^1\/[1-9]/ })).toBeVisible();

  // back from another tab, where its reader has ended
  for (const name of ["water.pptx", "broken-list.pdf"])
    await page.getByRole("tab", { name, exact: true }).click();
  await expect(pages.locator("canvas").first()).toBeVisible();
  await pages.press("End");
  await expect(pages.locator("[data-page-number]").last().locator("canvas")).toBeVisible();
});

test("a long number in a table of texts stands on one line", async ({ demo, page }) => {
  writeFileSync(join(demo.folder, "numbers.csv"), "Account,Sum\n60433920492860,6.28549E+11 €\n");
  await linkTo(page, demo, ["numbers.csv"]);
  await page.getByRole("link", { name: "numbers.csv" }).click();
  const number = page.getByRole("cell", { name: "60433920492860" });
  await expect(number).toBeVisible();
  expect((await number.boundingBox())!.height).toBeLessThan(40);
});

test("the middle button closes a tab, and puts no selected words into the message", async ({
  demo,
  page,
}) => {
  writeFileSync(join(demo.folder, "plan.csv"), "Day,Place\nMonday,Harbour\n");
  await linkTo(page, demo, ["plan.csv"]);
  await page.getByRole("link", { name: "plan.csv" }).click();
  await expect(page.getByRole("cell", { name: "Harbour" })).toBeVisible();
  await page.getByText("Where?").last().click({ clickCount: 3 });
  await composer(page).click();
  await composer(page).pressSequentially("Thanks");
  const tab = page.getByRole("tab", { name: "plan.csv" });
  await tab.click({ button: "middle" });
  await expect(tab).toHaveCount(0);
  await composer(page).press("End");
  await composer(page).pressSequentially("!");
  expect(
    await composer(page).evaluate((element) => (element as HTMLTextAreaElement).value ?? element.textContent),
  ).toBe("Thanks!");
});

test("a document's own scripts never run, and words that few programs know aren't lost", async ({
  demo,
  page,
}) => {
  const text = (words: string) => `<w:r><w:t>${words}</w:t></w:r>`;
  const link = `<w:hyperlink r:id="x">${text("press")}</w:hyperlink>`;
  const ruby = `<w:r><w:ruby><w:rt>${text("ān quán")}</w:rt><w:rubyBase>${text("安全")}</w:rubyBase></w:ruby></w:r>`;
  const math = (name: string, letter: string) => `<m:${name}><m:r><m:t>${letter}</m:t></m:r></m:${name}>`;
  const formula = `<m:oMath><m:sSubSup>${math("e", "x")}${math("sub", "1")}${math("sup", "2")}</m:sSubSup></m:oMath>`;
  const moved = `<w:moveFrom>${text("It moves.")}</w:moveFrom><w:moveTo>${text("It moves.")}</w:moveTo>`;
  const box = `<w:r><w:pict xmlns:v="urn:schemas-microsoft-com:vml"><v:shape style="position:absolute;margin-left:300pt;width:90pt;height:30pt"><v:textbox><w:txbxContent><w:p>${text("A box")}</w:p></w:txbxContent></v:textbox><w10:wrap xmlns:w10="urn:schemas-microsoft-com:office:word" type="square"/></v:shape></w:pict></w:r>`;
  const types = "http://schemas.openxmlformats.org";
  const relation = (id: string, type: string, target: string, mode = "") =>
    `<Relationships xmlns="${types}/package/2006/relationships"><Relationship Id="${id}" Type="${types}/officeDocument/2006/relationships/${type}" Target="${target}" ${mode}/></Relationships>`;
  const parts = {
    "[Content_Types].xml": `<Types xmlns="${types}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/></Types>`,
    "_rels/.rels": relation("d", "officeDocument", "word/document.xml"),
    "word/_rels/document.xml.rels": relation(
      "x",
      "hyperlink",
      "javascript:document.body.append('It ran')",
      'TargetMode="External"',
    ),
    "word/document.xml": `<w:document xmlns:w="${types}/wordprocessingml/2006/main" xmlns:r="${types}/officeDocument/2006/relationships" xmlns:m="${types}/officeDocument/2006/math"><w:body><w:p>${box}${link}${ruby}${formula}${moved}</w:p><w:sectPr/></w:body></w:document>`,
  };
  const bytes = zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
  writeFileSync(join(demo.folder, "odd.docx"), bytes);
  writeFileSync(join(demo.folder, "half.docx"), bytes.slice(0, 300));
  // a sign in it turns the rest around
  const disguised = "in\u202Efdp.html";
  writeFileSync(join(demo.folder, disguised), "A page");
  await linkTo(page, demo, ["odd.docx", "half.docx", disguised]);

  await page.getByRole("link", { name: "odd.docx" }).click();
  const document = page.frameLocator("iframe[title='odd.docx']");
  await expect(document.getByText("安全")).toBeVisible();
  await expect(document.getByText("ān quán")).toBeVisible();
  await expect(document.locator("msubsup")).toHaveText("x12");
  await expect(document.locator("del, ins")).toHaveText(["It moves.", "It moves."]);
  await expect(document.locator("svg").filter({ hasText: "A box" })).toHaveCSS("float", "right");
  await document.getByText("press").click();
  await expect(document.getByText("It ran")).toHaveCount(0);
  await page.getByRole("link", { name: "half.docx" }).click();
  await expect(page.getByText("This file is damaged")).toBeVisible();
  await page.getByRole("link", { name: disguised }).click();
  await expect(page.getByRole("tab", { name: "infdp.html", exact: true })).toBeVisible();
});
