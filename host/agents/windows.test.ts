import { afterEach, describe, expect, it } from "vitest";
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import type { Script } from "../../tests/models/scriptedServer.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";

let test: TestEngine;
afterEach(() => test.close());

async function open(script?: Script) {
  test = await startTestEngine(script);
  return test.openConversation();
}

describe("windows", () => {
  it("that come late hear what is open, and from then on the same as the others", async () => {
    const page = await open([[{ text: "Hello " }, { wait: 300 }, { text: "world" }]]);
    await page.ask.startRun(test.request("Hi"));
    await expect.poll(() => page.text()).toBe("Hello ");
    const late = test.openPage();
    await late.ask.watchSession(test.sessionId);
    await late.ask.watchSession(test.sessionId);
    await Promise.all([page.ended(), late.ended()]);
    expect(late.typesOf().slice(0, 3)).toEqual(["run_sync", "message_start", "content_block_start"]);
    expect(late.payloadsOf("content_block_start")).toMatchObject([{ block: { text: "Hello " } }]);
    expect(late.text()).toBe("world");
    const tail = ({ heard }: typeof page) => heard.slice(-5);
    expect(tail(late)).toEqual(tail(page));
  });

  it("may close: the agent goes on", async () => {
    const page = await open([[{ text: "Hello " }, { wait: 100 }, { text: "world" }]]);
    await page.ask.startRun(test.request("Hi"));
    page.close();
    await expect.poll(test.storedSession).toMatchObject({ run_state: { status: "completed" } });
    expect((await test.storedMessages()).at(-1)).toMatchObject({ content: "Hello world" });
  });

  it("that don't read in time are told to load anew once they do", async () => {
    const page = await open([[{ text: "Hello " }, { wait: 400 }, { text: "world" }, { wait: 600 }]]);
    await page.ask.startRun(test.request("Hi"));
    await expect.poll(() => page.text()).toBe("Hello ");
    page.page.unsentBytes = 9 * 1024 * 1024;
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(page.text()).toBe("Hello ");
    page.page.unsentBytes = 0;
    await page.ended();
    const gap = page.heard.findIndex((one: EngineStreamMessage) => "control" in one);
    expect(page.heard.slice(gap + 1)).toEqual(
      expect.arrayContaining([
        expect.objectContaining({
          event: expect.objectContaining({
            payload: expect.objectContaining({ block: { type: "text", text: "Hello world" } }),
          }),
        }),
      ]),
    );
  });
});
