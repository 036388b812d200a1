/*
 * Checks how a conversation that a person points to reaches the agent: as an excerpt in the
 * message and as an archive file that the agent can read. The scripted model opens the archive
 * whenever the latest question names one, so the requests show both forms. The conversations build
 * on each other: the first supplies the words, the second refers to it, and then to two that can't
 * be read.
 */
import { existsSync, globSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { textOf } from "../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../tests/startEngine.ts";
import { startWork } from "../../tests/startWork.ts";

let test: TestEngine;
afterEach(() => test.close());

it("an agent reads another conversation to which its person points, and nobody else's", async () => {
  // The path is sought in the person's latest message only. After a tool result the script answers
  // in words, which keeps it from reading forever.
  const work = await startWork(({ messages }) => {
    const [last, question] = [messages.at(-1)!, messages.findLast(({ role }) => role === "user")];
    const archive = /archive\/\S+\.jsonl/.exec(textOf(question?.content))?.[0];
    if (!archive || last.role === "tool") return [{ text: "Herons, as always." }];
    return [{ call: "read_file", input: { path: archive } }];
  });
  ({ test } = work);
  const { page, workingDir } = work;
  const say = async (
    sessionId: string,
    message: string,
    contextBlocks: object[] = [],
    triggeredBy?: string,
  ) => {
    await page.ask.watchSession(sessionId);
    // The page gathers the ends of all runs, so they are counted before the start and one more is
    // awaited.
    const asked = page.payloadsOf("done").length;
    const options = {
      workingDir,
      contextBlocks: contextBlocks as never,
      ...(triggeredBy && { triggeredBy }),
    };
    await page.ask.startRun({ ...test.request(message, options), sessionId });
    await expect.poll(() => page.payloadsOf("done")).toHaveLength(asked + 1);
  };
  await say(test.sessionId, "Which birds do you like?");
  // nobody's words
  await say(test.sessionId, "Please go on.", [], "continuation");

  const other = await test.newSession();
  await say(other, "Go on", [{ type: "conversation_reference", session_id: test.sessionId }]);
  // The reference leads to two requests: the last but one ends with the person's message and its
  // excerpt, the last one with the archive's content as the tool read it.
  const requests = test.models.requests.map(({ body }) => textOf(body.messages.at(-1)?.content));
  expect(requests.at(-2)).toContain("Person: Which birds do you like?\n\nAgent: Herons, as always.");
  expect(requests.at(-2)).not.toContain("Please go on.");
  expect(requests.at(-1)).toContain("Which birds do you like?");

  const { backend, organizationId, dataDir } = test;
  const stranger = await backend.signUp();
  const workspace = await backend.createWorkspace(stranger);
  const body = { organization_id: workspace.organization_id, workspace_id: workspace.id };
  const foreign = await backend.request<ChatSession>("POST", CHAT.CREATE, { token: stranger.token, body });
  const { id } = foreign.data!;
  // The first reference pairs a stranger's conversation with this person's own organization; the
  // second has an id that is shaped like a path.
  await say(other, "And this one?", [
    { type: "conversation_reference", session_id: id, organization_id: organizationId },
    { type: "conversation_reference", session_id: "../../../../elsewhere" },
  ]);
  expect(textOf(test.models.requests.at(-1)!.body.messages.at(-1)?.content)).toContain(
    `Conversation ${id} can't be read`,
  );
  // The one archive comes from the first reference, so neither of the later two has left a file.
  expect(globSync(`**/archive/*`, { cwd: dataDir })).toHaveLength(1);
  expect(existsSync(join(dataDir, "elsewhere"))).toBe(false);
});
