/*
 * Plays the life of an agent's notes through real runs against a scripted model: switched off,
 * switched on, one note forgotten by a tool call, then all of them forgotten by a request. The
 * model's script takes the next entry of calls, or answers with plain text when there is none.
 * Each step looks at what the last model request carried, since that is all the agent knows. The
 * steps build on one another and can't change places.
 */
import { afterEach, expect, it } from "vitest";
import { AGENT, type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { MEMORY, type MemoryRecord } from "#protocol/api/memory.ts";
import { type ModelRequest, textOf } from "../../../tests/models/scriptedServer.ts";
import { createLog } from "../../core/log.ts";
import { createLink } from "../../link/link.ts";
import { answerRefreshes } from "../refreshSessions.ts";
import type { TestEngine } from "../../../tests/startEngine.ts";
import { startWork } from "../../../tests/startWork.ts";

let test: TestEngine;
afterEach(() => test.close());

it("an agent knows its notes, forgets what the person lets go, and hears nothing of it again", async () => {
  const requests = new Array<ModelRequest>();
  const calls: [string, Record<string, unknown>][] = [];
  const work = await startWork((request) => {
    // A copy keeps the request as it was sent, whatever happens to the messages later.
    requests.push(structuredClone(request));
    const next = calls.shift();
    return next ? [{ call: next[0], input: next[1] }] : [{ text: "All right." }];
  });
  test = work.test;
  const { page, approve } = work;
  const { person, organizationId, backend } = test;
  const ask = async <Data>(method: string, path: string, body?: object) =>
    (await backend.request<Data>(method, path, { token: person.token, body })).data!;
  const { agents } = await ask<{ agents: AgentRecord[] }>("GET", ORGANIZATION_AGENT.LIST(organizationId));
  const agentId = agents[0]!.id;
  // Counts the runs of the page, so that say waits for the end of its own run and not of an
  // earlier one.
  let runs = 0;
  const say = async (words: string) => {
    await page.ask.startRun(test.request(words, { agentId }));
    await page.ended(++runs);
    // A run with tool calls sends several requests; the last one holds the whole conversation,
    // with the results of the calls.
    const { messages, tools } = requests.at(-1)!;
    return {
      system: textOf(messages[0]!.content),
      last: textOf(messages.findLast(({ role }) => role === "user")!.content),
      all: JSON.stringify(messages),
      tools: tools!.map((tool) => tool.function.name).filter((name) => name.startsWith("memory_")),
    };
  };

  // As long as memory is off, the agent gets no memory tools, but its instructions tell where the
  // person finds the switch.
  const off = await say("Remember that I run a boat yard");
  expect(off.system).toContain(`the switch: [Memory](norvane://resource/agent/${agentId})`);
  expect(off.tools).toEqual([]);

  await ask("PATCH", MEMORY.UPDATE_PREFERENCES, { organization_id: organizationId, is_enabled: true });
  // Writing has a switch on the agent besides the person's general one. With both on, all three
  // tools are offered below.
  await ask("PUT", AGENT.UPDATE(agentId), { agent_config: { memory: { tools: { write_enabled: true } } } });
  const note = (content: string) =>
    ask<MemoryRecord>("POST", MEMORY.WRITE(agentId), { title: "", content, session_id: test.sessionId });
  const yard = await note("The boat yard closes in winter.");
  await note("Boats are sold with tax.");

  const on = await say("When can I bring the boats?");
  expect(on.system).toContain("say that you will");
  expect(on.last).toMatch(
    /<context type="memory">\nNotes from earlier work.*\n.*boat yard closes in winter/s,
  );
  expect(on.tools).toEqual(["memory_search", "memory_delete", "memory_write"]);

  const forget = (content: string) =>
    ["memory_delete", { memory_id: yard.id, content }] as [string, object] as never;
  // Both calls name the same note. The first has the wrong words and is refused, the second has
  // the right ones and reaches the question to the person. The third request finds calls empty and
  // gets "All right."
  calls.push(forget("Something harmless"), forget(yard.content));
  // Not awaited yet, because the run stands still until the approval below.
  const forgetting = say("Forget when it closes");
  // not about the first ones, which aren't the words of the note
  await approve(1);
  expect((await forgetting).all).toContain("No note with this number says that");
  // Looks for the number in brackets, as the note stands in the context: the bare id also occurs
  // in the call that deleted it. The stored copy may change a little after the run has ended, so
  // it is polled.
  await expect.poll(async () => JSON.stringify(await test.storedMessages())).not.toContain(`[${yard.id}] 20`);
  const after = await say("And now?");
  expect(after.all).not.toContain(`[${yard.id}] 20`);
  expect(after.all).toContain("sold with tax");

  // nobody goes on with the conversation, and its copy on this computer forgets as well
  const log = createLog(test.dataDir);
  const identity = async () => ({ fingerprint: `device of ${person.id}` }) as never;
  const link = createLink({ requests: test.requests, accountId: async () => person.id, identity, log });
  // The answering is set up before the link opens, and the link opens before the notes are
  // deleted, so nothing that is announced meets a link without a listener.
  answerRefreshes({ link, transcripts: test.engine.transcripts, log });
  await link.open();
  await ask("DELETE", MEMORY.FORGET_ALL(agentId));
  const { sessionId } = test;
  // Reads the copy on this computer, unlike storedMessages above.
  const here = () => test.engine.transcripts.readLocal({ userId: person.id, organizationId, sessionId });
  await expect.poll(async () => JSON.stringify(await here())).not.toContain("sold with tax");
  link.close();
});
