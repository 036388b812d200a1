import { expect, type Locator, type Page, test as base } from "@playwright/test";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import type { NorvaneBridge } from "#protocol/host/bridge.ts";
import type { TestBackend, TestPerson } from "../../backend/testing.ts";
import { type Norvane, startNorvane } from "../startNorvane.ts";

export { expect };

/** Tests with a host and a backend of their own, as real as in daily use. */
export const test = base.extend<{ norvane: Norvane }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from it that no other fixture is needed
  norvane: async ({}, provide) => {
    const norvane = await startNorvane();
    await provide(norvane);
    await norvane.close();
  },

  /** A browser asks whoever loads a window anew while agents work in it. They go on. */
  page: async ({ page }, provide) => {
    page.on("dialog", (dialog) => void dialog.accept());
    await provide(page);
  },
});

/**
 * Whoever works in one of several windows has it in front. One behind another draws once a second, and each press
 * waits until it has drawn twice.
 */
export async function inFront(window: Page): Promise<Page> {
  await window.bringToFront();
  return window;
}

/** A window that ends in the same millisecond as its last letter takes it along; nobody closes one so fast. */
export const copiesWritten = (page: Page) =>
  page.evaluate(async () => {
    const answerTo = <Value>(request: IDBRequest<Value>) =>
      new Promise<Value>((resolve) => {
        request.onsuccess = () => resolve(request.result);
      });
    for (const { name } of await indexedDB.databases()) {
      if (!name?.startsWith("collab:")) continue;
      const copy = await answerTo(indexedDB.open(name));
      // its turn comes after all that is being written
      await answerTo(copy.transaction("updates", "readwrite").objectStore("updates").count());
      copy.close();
    }
  });

export async function press(page: Page, name: string): Promise<void> {
  await inFront(page);
  await page.getByRole("button", { name, exact: true }).click();
}

/** Opens the Drive by the rail; tabs that are listed beside it may bear the same name. */
export async function openDrive(page: Page): Promise<void> {
  await inFront(page);
  await page.getByRole("navigation", { name: "主导航" }).getByRole("button", { name: "云文档" }).click();
}

export async function openTeamDrive(page: Page): Promise<void> {
  await enterTeam(page);
  await openDrive(page);
}

/** What an agent asks takes no answer before it can have been read, and a busy window is late to take it away. */
export async function answer(button: Locator): Promise<void> {
  await button.waitFor();
  await expect(async () => {
    if (await button.isVisible()) await button.click({ timeout: 5_000 });
    await expect(button).toBeHidden({ timeout: 500 });
  }).toPass();
}

/** The part of the window that the tour for newcomers points at under this name. */
export const tourTarget = (page: Page, name: string) =>
  page.locator(`[data-onboarding-target=new-user-organization-${name}]`);

export const organizationMenu = (page: Page) => tourTarget(page, "team-switcher");

/** Goes from a person's own organisation to that of `createTeam()`. */
export async function enterTeam(page: Page): Promise<void> {
  await organizationMenu(page).click();
  await page.getByRole("menuitemradio", { name: /Team/ }).click();
  await expect(organizationMenu(page)).toHaveText(/Team/);
}

/** Gives people the names by which others see them. */
export async function rename(backend: TestBackend, people: Record<string, TestPerson>): Promise<void> {
  for (const [nickname, { token }] of Object.entries(people))
    await backend.request("PATCH", AUTH.UPDATE_PROFILE, { token, body: { nickname } });
}

/** Where a new table's cells of this column begin, in its grid: behind the numbers, and the wide titles. */
export const columnStart = (column: number) => 64 + (column === 0 ? 0 : 208 + (column - 1) * 150);

/** Finds a cell as a screen reader does: within the canvas stand those in sight, which the page itself doesn't draw. */
export const cell = (page: Page, text: string, role: "gridcell" | "columnheader" = "gridcell") =>
  page.locator(`canvas [role=${role}]`, { hasText: new RegExp(`^${text}$`) });

export const hasStarted = (page: Page) => page.waitForFunction(() => !document.querySelector(".boot-screen"));

/** Gives the host the session of somebody who has signed in elsewhere. It tells its other windows. */
export const saveSession = (page: Page, { access_token, refresh_token, user }: LoginResult) =>
  page.evaluate(
    ([access, refresh, user]) =>
      (window as unknown as { Norvane: NorvaneBridge }).Norvane.auth.save(access, refresh, { ...user }),
    [access_token, refresh_token, user] as const,
  );

/** The person's window, without the way through the sign-in. */
export async function openAs(person: TestPerson, norvane: Norvane, page: Page): Promise<void> {
  await page.goto(norvane.address(), { waitUntil: "commit" });
  // before the sign-in has loaded, which nobody sees here
  await page.waitForFunction(() => "Norvane" in window);
  await saveSession(page, person);
  await page.reload();
}

/** What a screen reader finds: the dialogs of the bridge are closed to the page's own scripts, and to the usual locators. */
export async function screenSays(page: Page, text: string) {
  const devtools = await page.context().newCDPSession(page);
  const names = async () => {
    const { nodes } = await devtools.send("Accessibility.getFullAXTree");
    return nodes.map(({ name }) => String(name?.value)).join("\n");
  };
  await expect.poll(names).toContain(text);
  await devtools.detach();
}

/** Presses a button in a dialog of the bridge, which is closed to the usual locators. */
export async function pressInDialog(page: Page, label: string): Promise<void> {
  await screenSays(page, label);
  const devtools = await page.context().newCDPSession(page);
  const { nodes } = await devtools.send("Accessibility.getFullAXTree");
  const button = nodes.find(({ role, name }) => role?.value === "button" && name?.value === label);
  const { model } = await devtools.send("DOM.getBoxModel", { backendNodeId: button!.backendDOMNodeId! });
  await devtools.detach();
  const [left, top, , , right, bottom] = model.border as [number, number, number, number, number, number];
  await page.mouse.click((left + right) / 2, (top + bottom) / 2);
}
