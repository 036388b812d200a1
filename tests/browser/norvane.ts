import { test as base } from "@playwright/test";
import { type Norvane, startNorvane } from "../startNorvane.ts";

export { expect } from "@playwright/test";

/** Tests with a host and a backend of their own, as real as in daily use. */
export const test = base.extend<{ norvane: Norvane }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from it that no other fixture is needed
  norvane: async ({}, provide) => {
    const norvane = await startNorvane();
    await provide(norvane);
    await norvane.close();
  },
});
