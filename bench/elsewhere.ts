/*
 * Times how long a word of a scripted answer takes to appear in a second browser context, which
 * looks at the same task through another address. The first context asks the question; from then
 * on the script stops before each sign until its gate is opened here. Opening the gate and seeing
 * the sign are both timed by the clock of this process, so one clock is enough for two devices.
 */
import type { Bench } from "../scripts/bench.ts";
import { startElsewhere } from "../tests/browser/demo.ts";
import { startDemo } from "../tests/startDemo.ts";

const SIGNS = 12;

/** Measures the way from the model's word on one device to the screen of another. */
export default async function measureElsewhere({ browser }: Bench) {
  const demo = await startDemo();
  const elsewhere = await startElsewhere(demo);
  try {
    // The brackets around a sign keep 1 from being found in 10 or 11.
    const gates = Array.from({ length: SIGNS }, () => Promise.withResolvers<void>());
    demo.models.play([
      [
        { text: "Ready. " },
        ...gates.flatMap(({ promise }, sign) => [{ until: promise }, { text: `<${sign}> ` }]),
      ],
    ]);
    // each in a browser of its own kind of window: one behind another would draw once a second
    const [here, there] = [await browser.newContext(), await browser.newContext()];
    const near = await here.newPage();
    await near.goto(demo.norvane.address());
    await near.locator('[data-chat-input-textarea="true"]').fill("Count");
    await near.keyboard.press("Enter");
    await near.getByText("Ready.").waitFor();
    const far = await there.newPage();
    await far.goto(elsewhere.address());
    await far.getByText("A scripted task").first().click();
    await far.getByText("Ready.").waitFor();

    const took = new Array<number>();
    for (const [sign, gate] of gates.entries()) {
      // The wait begins before the gate opens and looks once a frame, so its own start is hardly
      // part of the time.
      const shown = far.waitForFunction((text) => document.body.innerText.includes(text), `<${sign}>`, {
        polling: "raf",
      });
      const begunAt = performance.now();
      gate.resolve();
      await shown;
      took.push(performance.now() - begunAt);
    }
    await here.close();
    await there.close();
    // With 12 times this is the seventh, the upper of the two in the middle.
    const middle = took.toSorted((a, b) => a - b)[SIGNS / 2]!;
    return { "agents: a word on the screen of another device": `${Math.round(middle)} ms` };
  } finally {
    await elsewhere.close();
    await demo.close();
  }
}
