import type { Page } from "@playwright/test";
import type { NorvaneBridge } from "#protocol/host/bridge.ts";
import { AUTH } from "#protocol/api/auth.ts";
import { expect, hasStarted, saveSession, test } from "./norvane.ts";

type Window = { Norvane: NorvaneBridge };

/** The organisations that the window keeps for the next start. */
const keptOrganizations = (page: Page) =>
  page.evaluate(() => {
    const record = JSON.parse(localStorage.getItem("norvane-organization") ?? "null");
    return record?.state.organizations.length ?? 0;
  });
const isSignedIn = (page: Page) =>
  page.evaluate(async () => (await (window as unknown as Window).Norvane.auth.load()) !== null);

test("a session reaches every window, outlives a restart and ends everywhere", async ({
  norvane,
  page,
  context,
}) => {
  await page.goto(norvane.address());
  await hasStarted(page);
  const other = await context.newPage();
  await other.goto(new URL("/", page.url()).href);

  const ada = await norvane.backend.signUp();
  await saveSession(other, ada);
  await expect.poll(() => keptOrganizations(page)).toBe(1);
  await page.reload();
  await hasStarted(page);
  await other.reload();
  expect(await isSignedIn(page)).toBe(true);

  // as from another device
  await norvane.backend.request("POST", AUTH.LOGOUT, { token: ada.token });
  await expect.poll(() => isSignedIn(other)).toBe(false);
  await expect.poll(() => keptOrganizations(page)).toBe(0);
  await page.reload();
  await hasStarted(page);
  expect(await keptOrganizations(page)).toBe(0);
});
