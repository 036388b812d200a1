/*
 * Times agents in two settings, one after the other so that neither slows the other. The first
 * drives a real window on a demo and takes the time from the Enter key until the scripted model
 * gets a request. The second drives the engine without a browser and times stops and the steps of
 * a long run. Both learn that a request has arrived by watching `models.requests` grow.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Browser } from "@playwright/test";
import type { Bench } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { startTestEngine } from "../tests/startEngine.ts";
import type { ToolRunner } from "../host/agents/contracts.ts";
import { noTools } from "../tests/models/noTools.ts";

const STEPS = 50;
const CALLS_A_STEP = 4;
const SENDS = 10;

/** Measures agents from a person's message to the model, through a whole run of tools, and to a stop. */
export default async function measureAgents({ browser }: Pick<Bench, "browser">) {
  return { ...(await measureSending(browser)), ...(await measureRuns()) };
}

/** Measures sending in the window, with all that an agent is given there: its tools, rules, skills and files. */
async function measureSending(browser: Browser) {
  const demo = await startDemo();
  const page = await browser.newPage({ locale: "en-US" });
  try {
    // The scripted answer reads `run` at each request, so every answer has its own number and the
    // wait below can't be met by an earlier one.
    let run = 1;
    demo.models.play(() => [{ text: `Story ${run}.` }]);
    await page.goto(demo.norvane.address());
    const field = page.locator("[data-chat-input-textarea]");
    const sends = new Array<number>();
    for (; run <= SENDS; run++) {
      await field.fill("Tell me a story");
      // Counted before the key is pressed, so that even a request that arrives at once is seen as
      // new.
      const asked = demo.models.requests.length;
      const sentAt = performance.now();
      await field.press("Enter");
      while (demo.models.requests.length === asked) await pause(1);
      sends.push(performance.now() - sentAt);
      await page.getByText(`Story ${run}.`).first().waitFor();
      // what follows an answer, such as the conversation's name
      await pause(1_000);
    }
    return {
      "agents: from Enter to the model's service": `${middle(sends)} ms, the first time ${ms(sends[0]!)} ms`,
    };
  } finally {
    await page.close();
    await demo.close();
  }
}

async function measureRuns() {
  const test = await startTestEngine(undefined, () => quickTools);
  try {
    const page = test.openPage();
    await page.ask.watchSession(test.sessionId);

    const stops = new Array<number>();
    // The answer begins and then hangs, so the run is surely still going when it is aborted.
    test.models.play(() => [{ text: "Once upon a time" }, "hang"]);
    for (let run = 1; run <= SENDS; run++) {
      const asked = test.models.requests.length;
      await page.ask.startRun(test.request("Tell me a story"));
      // Gives the event loop a turn between looks; a plain loop would block it and the request
      // would never arrive.
      while (test.models.requests.length === asked) await new Promise(setImmediate);
      const stoppedAt = performance.now();
      await page.ask.abortRun(test.sessionId);
      stops.push(performance.now() - stoppedAt);
    }

    const steps = new Array<number>();
    test.models.play(() => {
      // Each request to the model marks the start of a step. The first 50 ask for four calls each,
      // 200 in all, and the 51st ends the run, which leaves the marks 0 to 50.
      steps.push(performance.now());
      if (steps.length > STEPS) return [{ text: "Done." }];
      return Array.from({ length: CALLS_A_STEP }, (_, place) => ({ call: "read", input: { place } }));
    });
    await page.ask.startRun(test.request("Read everything"));
    // The ten runs stopped above have ended too, so this one is the eleventh.
    await page.ended(SENDS + 1);
    // The mean length of a step between two marks: `took(0, 15)` is the time from mark 0 to mark
    // 15, divided by 15.
    const took = (from: number, to: number) => (steps[to]! - steps[from]!) / (to - from);
    return {
      "agents: until a run has stopped": `${middle(stops)} ms`,
      "agents: a step in a run of 200 calls": `${ms(took(0, 15))} ms at first, ${ms(took(STEPS - 15, STEPS))} ms at the end`,
    };
  } finally {
    await test.close();
  }
}

/**
 * Tools that answer at once, so that the steps show the engine's own time. Each result holds 2,000
 * characters, so by the end the run has gathered 400,000 of them.
 */
const quickTools: ToolRunner = {
  ...noTools,
  describe: async () => [{ name: "read", description: "Reads", parameters: { type: "object" } }],
  async *runAll(calls) {
    for (const call of calls) {
      const result = { success: true as const, data: { content: "x".repeat(2_000) } };
      const content = JSON.stringify(result);
      yield {
        call,
        result,
        block: { type: "tool_result", tool_use_id: call.id, content, is_error: false },
      };
    }
  },
};

const ms = (value: number) => Math.round(value);
/**
 * Sorts a copy, so `sends[0]` is still the first send afterwards. Of ten values it takes the sixth
 * smallest.
 */
const middle = (values: number[]) => ms(values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!);
