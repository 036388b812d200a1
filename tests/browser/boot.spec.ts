import { readFile, rm } from "node:fs/promises";
import type { Page } from "@playwright/test";
import { expect, test } from "./norvane.ts";

const application = (page: Page) => page.getByRole("heading", { name: "Norvane", exact: true });
const lightnessOf = (page: Page) =>
  page.evaluate(() => {
    const [red = 0, green = 0, blue = 0] = getComputedStyle(document.body).backgroundColor.match(/\d+/g)!;
    return (Number(red) + Number(green) + Number(blue)) / 3 / 255;
  });

for (const colorScheme of ["light", "dark"] as const) {
  test(`shows a ${colorScheme} boot screen before any module has come`, async ({ norvane, page }) => {
    await page.emulateMedia({ colorScheme });
    await page.route("**/assets/*.js", () => undefined);
    await page.goto(norvane.address(), { waitUntil: "commit" });

    await expect(page.getByRole("heading")).toHaveText("正在启动Norvane...");
    const lightness = await lightnessOf(page);
    expect(colorScheme === "dark" ? 1 - lightness : lightness).toBeGreaterThan(0.85);
  });
}

test("a module of the first screen that does not load leaves a log, and a way to start again", async ({
  norvane,
  page,
}) => {
  await page.route("**/assets/application-*.js", (route) => route.abort());
  await page.goto(norvane.address());
  await expect(page.getByRole("alert")).toContainText("Norvane启动失败，请重新加载。");
  await expect(page.getByRole("heading")).toHaveCount(1);
  await page.getByRole("button", { name: "导出诊断日志" }).click();
  const file = (await page.getByText(/norvane-diagnostics-.+\.txt$/).textContent())!;
  expect(await readFile(file, "utf8")).toContain("[Bootstrap] application failed");
  // it may lie among somebody's own downloads
  await rm(file);

  await page.unroute("**/assets/application-*.js");
  await page.getByRole("button", { name: "重新加载" }).click();
  await expect(application(page)).toBeVisible();
});

test.describe("for a French user", () => {
  test.use({ locale: "fr-FR" });

  test("a start that fails says so in French", async ({ norvane, page }) => {
    await page.route("**/assets/application-*.js", (route) => route.abort());
    await page.goto(norvane.address());
    await expect(page.getByRole("alert")).toContainText("Norvane n’a pas pu démarrer.");
    await expect(page.getByRole("button")).toHaveText(["Recharger", "Exporter les journaux"]);
    await expect(page).toHaveTitle("Norvane - Atelier IA");
  });
});

test("opens without a backend", async ({ norvane, page }) => {
  await norvane.stopBackend();
  await page.goto(norvane.address());
  await expect(application(page)).toBeVisible();
});

test("keeps to the page's policy and raises no error on the way", async ({ norvane, page }) => {
  const problems = new Array<string>();
  page.on("pageerror", (error) => problems.push(error.message));
  page.on("console", (line) => line.type() === "error" && problems.push(line.text()));
  await page.goto(norvane.address());
  await expect(application(page)).toBeVisible();
  expect(problems).toEqual([]);
});

test("a wiped local storage costs nothing but the look", async ({ norvane, page }) => {
  await page.goto(norvane.address());
  await expect(application(page)).toBeVisible();
  await page.evaluate(() => window.localStorage.setItem("norvane-prefs-ui", '{"state":{"theme":"dark"}}'));
  await page.reload();
  await expect(application(page)).toBeVisible();
  expect(await lightnessOf(page)).toBeLessThan(0.15);

  await page.evaluate(() => window.localStorage.clear());
  await page.reload();
  await expect(application(page)).toBeVisible();
  expect(await lightnessOf(page)).toBeGreaterThan(0.85);
});

test("a look chosen in one window shows in the others", async ({ norvane, page, context }) => {
  await page.goto(norvane.address());
  await expect(application(page)).toBeVisible();
  const other = await context.newPage();
  await other.goto(norvane.address());
  await expect(application(other)).toBeVisible();

  await other.evaluate(() => {
    const { __useUIStore } = window as unknown as {
      __useUIStore: { getState(): { setTheme(theme: string): void; setColorScheme(id: string): void } };
    };
    __useUIStore.getState().setColorScheme("teal");
    __useUIStore.getState().setTheme("dark");
  });
  await expect(page.locator("html")).toHaveClass("dark");
  await expect(page.locator("html")).toHaveAttribute("data-color-scheme", "teal");
});
