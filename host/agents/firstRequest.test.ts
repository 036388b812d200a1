import { afterEach, expect, it } from "vitest";
import { ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { FRAME_TOKENS, tokensIn } from "#protocol/agent/size.ts";
import type { TestEngine } from "../../tests/startEngine.ts";
import { startWork } from "../../tests/startWork.ts";

let test: TestEngine;
afterEach(() => test.close());

const never = () => Promise.reject(new Error("Nothing is called here."));
/** Everything that an agent has in daily use. */
const IN_DAILY_USE = {
  confirmAutomation: never,
  workbench: never,
  sessions: { sessionsOf: async () => [], removeSession: async () => true },
  readPage: never,
};

/** What stands in front of the person's words: each request carries it, and somebody pays for it. */
async function frameOf(contextWindow: number) {
  const work = await startWork([[{ text: "Hello" }]], {}, () => IN_DAILY_USE);
  test = work.test;
  await test.setModel({ context_window_tokens: contextWindow });
  const { data } = await test.backend.request<{ agents: { id: string }[] }>(
    "GET",
    ORGANIZATION_AGENT.LIST(test.organizationId),
    { token: test.person.token },
  );
  const { page } = work;
  await page.ask.startRun(test.request("Hi", { agentId: data!.agents[0]!.id }));
  await page.ended();
  const { messages, tools: offered = [] } = test.models.requests[0]!.body;
  const words = String(messages[0]!.content);
  return { words, offered, tokens: tokensIn(words) + tokensIn(JSON.stringify(offered)) };
}

it("an agent reads no more before the person's first word than it is counted for", async () => {
  const { words, offered, tokens } = await frameOf(200_000);
  expect(offered.length).toBeLessThanOrEqual(45);
  expect(tokens).toBeLessThanOrEqual(FRAME_TOKENS);
  // whoever makes it shorter lowers the figure
  expect(tokens).toBeGreaterThan(FRAME_TOKENS * 0.95);

  // some services refuse a property of no kind, and some servers limits of length and number
  const told = JSON.stringify(offered);
  expect(told).not.toMatch(/"(min|max)(Length|Items|imum)":|"exclusive/);
  expect(told).not.toMatch(/"properties":\{(?:"\w+":\{\}|[^}]*"\w+":\{"description":"[^"]*"\})/);
  expect(words).toContain("skills_read");
});

it.each([8_192, 16_384, 32_768])(
  "with %i tokens it has room to work, and what it needs most",
  async (contextWindow) => {
    const { offered, tokens } = await frameOf(contextWindow);
    expect(tokens).toBeLessThan(contextWindow * 0.4);
    const names = offered.map(({ function: { name } }) => name);
    expect(names).toEqual(
      expect.arrayContaining(["read_file", "edit_file", "run_terminal_command", "skills_read"]),
    );
  },
);
