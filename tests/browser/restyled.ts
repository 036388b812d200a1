import type { Browser, Page } from "@playwright/test";

/** How many elements the browser gave new styles at once, at most, while this went on. */
export async function restyledAtOnce(
  browser: Browser,
  page: Page,
  act: () => Promise<void>,
): Promise<number> {
  await browser.startTracing(page, { categories: ["devtools.timeline"] });
  await act();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: { args?: { elementCount?: number } }[];
  };
  const counts = traceEvents.map(({ args }) => args?.elementCount ?? 0);
  const most = Math.max(...counts);
  if (most === 0) throw new Error("The browser tells no longer what it styles.");
  return most;
}
