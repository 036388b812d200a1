import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { expect, screenSays, test } from "./norvane.ts";

interface Bridge {
  showSaveDialog(request: { defaultPath: string; filters: object[] }): Promise<string | null>;
  fileSystem: { writeBinaryFile(path: string, content: Uint8Array): Promise<{ success: boolean }> };
}

test.use({ locale: "zh-CN" });

test("a file is saved where the user says, and replaces another only when they say so", async ({
  norvane,
  page,
}) => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-save-"));
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  writeFileSync(join(folder, "report.txt"), "old");
  await page.goto(norvane.address());

  const declined = save(page, join(folder, "report.txt"));
  await screenSays(page, "文件名");
  await page.keyboard.press("Enter");
  await screenSays(page, "「report.txt」已存在");
  await page.keyboard.press("Enter");
  await screenSays(page, "文件名");
  await page.keyboard.press("Escape");
  expect(await declined).toBeNull();
  expect(read("report.txt")).toBe("old");

  const renamed = save(page, join(folder, "report.txt"));
  await screenSays(page, "文件名");
  await page.keyboard.type("other");
  await page.keyboard.press("Enter");
  expect(await renamed).toBe(true);
  expect(read("other.txt")).toBe("new");

  const replaced = save(page, join(folder, "report.txt"));
  await screenSays(page, "文件名");
  await page.keyboard.press("Enter");
  await screenSays(page, "「report.txt」已存在");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect(await replaced).toBe(true);
  expect(read("report.txt")).toBe("new");
  rmSync(folder, { recursive: true });
});

function save(page: Page, defaultPath: string) {
  return page.evaluate(async (suggested) => {
    const { Norvane } = window as unknown as { Norvane: Bridge };
    const filters = [{ name: "Text", extensions: ["txt"] }];
    const path = await Norvane.showSaveDialog({ defaultPath: suggested, filters });
    return path && (await Norvane.fileSystem.writeBinaryFile(path, new TextEncoder().encode("new"))).success;
  }, defaultPath);
}
