import { expect, hasStarted, organizationMenu, saveSession, test } from "./norvane.ts";

test("with a full storage people sign in and work on, and are told", async ({ norvane, page }) => {
  const ada = await norvane.backend.signUp();
  await page.goto(norvane.address());
  await hasStarted(page);
  await page.evaluate(() => {
    for (let size = 4_000_000, part = 0; size > 0; part++) {
      try {
        localStorage.setItem(`filler-${part}`, "x".repeat(size));
      } catch {
        size = Math.floor(size / 2);
      }
    }
  });

  await saveSession(page, ada);
  await page.reload();
  await expect(organizationMenu(page)).toContainText(/\S/);
  await expect(page.getByText("本机存储空间已满")).toBeVisible();
});
