/*
 * Counts how many access token calls a page completes in two seconds, first one at a time and then
 * with fifty loops side by side.
 */
import type { Measure } from "../scripts/bench.ts";

const DURATION_MS = 2_000;

/** How many operations of the host a page can call. */
const measureBridge: Measure = async ({ norvane, browser }) => {
  const page = await browser.newPage();
  await page.goto(norvane.address());
  const countCalls = (atOnce: number) =>
    page.evaluate(
      async ({ atOnce, duration }) => {
        // The loops run inside the page, so the test driver's own round trips aren't counted.
        const { Norvane } = window as unknown as {
          Norvane: { auth: { getAccessToken(): Promise<unknown> } };
        };
        const end = performance.now() + duration;
        let calls = 0;
        const callOn = async () => {
          // All loops share `calls` and the deadline. A call begun before the end still counts
          // when it returns later.
          for (; performance.now() < end; calls++) await Norvane.auth.getAccessToken();
        };
        await Promise.all(Array.from({ length: atOnce }, callOn));
        // 3,000 calls in 2,000 ms make 1,500 a second.
        return Math.round((calls * 1000) / duration);
      },
      { atOnce, duration: DURATION_MS },
    );
  const [single, many] = [await countCalls(1), await countCalls(50)];
  await page.close();
  return {
    "bridge: calls one after the other": `${single.toLocaleString("en")} a second`,
    "bridge: calls fifty at a time": `${many.toLocaleString("en")} a second`,
  };
};
export default measureBridge;
