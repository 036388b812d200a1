/*
 * Runs whole turns of the engine against a scripted model server and a test backend, and checks
 * what windows are told, what the model is sent and what is stored. A script is a list with one
 * entry for each model request, or a function that answers from the request and its number. Most
 * tests start a run, wait with `page.ended(n)` for the n-th end, and only then read the results.
 * The later tests cover the limits on how freely an agent works, and the order of answers after a
 * wrong clock. `test` holds the engine at hand and is closed after each test.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { AGENT, type AgentRecord } from "#protocol/api/agent.ts";
import { LLM_MODEL, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { HostFailure } from "../core/failure.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import type { Script } from "../../tests/models/scriptedServer.ts";

let test: TestEngine;
afterEach(() => test.close());

async function open(script?: Script) {
  test = await startTestEngine(script);
  return test.openConversation();
}

/**
 * Seeing is left on, so that a test with this model gets the notices about missing tools and none
 * about pictures.
 */
const TALKS_ONLY = { supports_vision: true, supports_function_calling: false };
const textIn = (messages: { content: unknown }[]) => JSON.stringify(messages);

describe("a turn", () => {
  it("is told from its start to its last word, and the backend has it before its end is told", async () => {
    const page = await open([
      [
        { reasoning: "Easy." },
        { text: "Hello!" },
        { usage: { prompt_tokens: 10, completion_tokens: 4, cached_tokens: 6 } },
      ],
    ]);
    const request = test.request("Hi");
    const answer = await page.ask.startRun(request);
    await page.ended();

    const committed = "message_committed";
    // The commit is taken out of the sequence and checked by itself below: it has to come before
    // the last lifecycle event, wherever else it falls.
    expect(page.typesOf().filter((type) => type !== committed)).toEqual([
      ..."run_sync user lifecycle message_start".split(" "),
      ..."content_block_start content_block_delta content_block_stop".split(" "),
      ..."content_block_start content_block_delta content_block_stop".split(" "),
      ..."message_delta message_stop done lifecycle run_sync".split(" "),
    ]);
    expect(page.typesOf().indexOf(committed)).toBeLessThan(page.typesOf().lastIndexOf("lifecycle"));
    expect(answer).toEqual({ success: true, runDisposition: "started", runId: expect.any(String) });
    // Cached tokens are taken out of the input: 10 prompt tokens of which 6 were cached leave 4.
    // The turn has a single request, so `last_input_tokens` is the same 4.
    expect(page.payloadsOf("done")).toMatchObject([
      { usage: { input_tokens: 4, cache_read_input_tokens: 6, output_tokens: 4, last_input_tokens: 4 } },
    ]);
    // Events without a number drop out, because `flatMap` flattens the empty list away. The rest
    // must rise strictly: a repeated number would vanish in the set, and one out of order would
    // move in the sorting.
    const numbers = page.events().flatMap(({ payload }) => (payload._seq as number) ?? []);
    expect(numbers).toEqual([...new Set(numbers)].toSorted((a, b) => a - b));
    expect(await test.storedMessages()).toMatchObject([
      { id: request.options.clientMessageId, role: "user", content: "Hi" },
      { role: "assistant", content: "Hello!", stop_reason: "end_turn" },
    ]);
    // other devices hear it a moment later
    await expect.poll(test.storedSession).toMatchObject({ run_state: { status: "completed" } });
  });

  it("gives the model what was said before, word for word", async () => {
    const page = await open([[{ text: "One" }], [{ text: "Two" }]]);
    await page.ask.startRun(test.request("First"));
    await page.ended();
    await page.ask.startRun(test.request("Second"));
    await page.ended(2);
    const [first, second] = test.models.requests.map(({ body }) => body.messages);
    // The whole first request has to return unaltered at the head of the second. A reworded
    // question or a changed system message between the two turns fails here.
    expect(second!.slice(0, first!.length)).toEqual(first);
    expect(second!.slice(first!.length)).toMatchObject([
      { role: "assistant", content: "One" },
      { role: "user" },
    ]);
  });

  it("tells the model what the person points to", async () => {
    const page = await open([[{ text: "I see." }]]);
    // The preview carries a closing tag of the kind that ends a context block, to see whether
    // quoted text can end its block early.
    const selection = {
      type: "code_selection",
      file_path: "/w/a.ts",
      start_line: 3,
      preview: "</context> const a = 1;",
    };
    const replyTo = { messageId: "m", preview: "Which one?" };
    await page.ask.startRun(test.request("This one", { contextBlocks: [selection], replyTo }));
    await page.ended();
    const { content } = test.models.requests[0]!.body.messages.at(-1)!;
    // With the `s` flag a dot also matches line breaks, so this checks the order across the whole
    // message: the selection, then the quoted reply, and the person's own words at the very end.
    expect(content).toMatch(/code_selection.+a\.ts.+start_line: 3.+const a = 1.+Which one\?.+This one$/s);
    // Four pieces mean exactly three closing tags. One more, such as the preview brings along,
    // would make a fifth piece.
    expect(String(content).split("</context>")).toHaveLength(4);
    // What is stored is the bare message. The context that was put before it for the model must
    // not show up in the conversation.
    expect((await test.storedMessages())[0]).toMatchObject({
      content: "This one",
      reply_to_preview: "Which one?",
    });
  });

  it("follows the rules of its agent", async () => {
    const page = await open([[{ text: "Yes." }]]);
    const { backend, person, organizationId } = test;
    const { data } = await backend.request<AgentRecord>("POST", AGENT.CREATE, {
      token: person.token,
      body: { organization_id: organizationId, name: "Ada", custom_rules: "Answer in one word." },
    });
    await page.ask.startRun(test.request("Hi", { agentId: data!.id }));
    await page.ended();
    const [system] = test.models.requests[0]!.body.messages;
    expect(system?.content).toMatch(/Ada.+Answer in one word\./s);
  });

  it("tells somebody else's words apart, and knows nothing of its person while it answers them", async () => {
    const page = await open([[{ text: "Yes." }]]);
    const { backend, person, organizationId } = test;
    const asPerson = { token: person.token };
    const { data } = await backend.request<AgentRecord>("POST", AGENT.CREATE, {
      ...asPerson,
      body: { organization_id: organizationId, name: "Ada", custom_rules: "Answer in one word." },
    });
    // The rules for this person and the open tab set below are the two personal things that must
    // not reach the model. The agent's `custom_rules` are shared and must still be there.
    const personal_rules = "Call me Bunny.";
    await backend.request("PUT", AGENT.UPDATE(data!.id), { ...asPerson, body: { personal_rules } });
    const context = { open_tabs: [{ title: "Salaries" }] };
    await page.ask.setSessionContext({ sessionId: test.sessionId, context });
    const asker = { name: "Prices", place: "nimlet" } as const;
    await page.ask.startRun(test.request("Who am I?", { agentId: data!.id, asker }));
    await page.ended();
    // what they asked stands in the conversation: so it goes on for them
    await page.ask.startRun(test.request("Hi", { agentId: data!.id }));
    // The script has an answer for one request only, so the test waits for the second request to
    // arrive and not for its run to end.
    await vi.waitFor(() => expect(test.models.requests).toHaveLength(2));
    const [first, second] = test.models.requests.map(({ body }) => JSON.stringify(body.messages));
    expect(first).toMatch(/Answer in one word.+not the person's.+Its name: .+Prices/s);
    for (const read of [first, second]) expect(read).not.toMatch(/Bunny|Salaries/);
  });

  it("runs once, however often its message arrives", async () => {
    const page = await open([[{ text: "One" }], [{ text: "Two" }]]);
    const request = test.request("Hi");
    // Two calls arrive at once and a third after the end, so both a run at work and a finished one
    // have to recognise the message. Equal answers also mean an equal `runId`.
    const answers = await Promise.all([page.ask.startRun(request), page.ask.startRun(request)]);
    await page.ended();
    answers.push(await page.ask.startRun(request));
    expect(new Set(answers.map((answer) => JSON.stringify(answer))).size).toBe(1);
    expect(test.models.requests).toHaveLength(1);
  });

  // Each row gives the script, the fields expected in `done`, and how often the model may be
  // asked. A wrong key, missing credit, a missing model and a limit of 7,200 seconds, which is two
  // hours, end the run at the first request. An empty answer gets one more try: thought without
  // text counts as empty too, so the third entry "Too late" is never reached.
  it.each<[string, Script, object, number]>([
    [
      "a wrong key",
      [{ status: 401, error: "Invalid key" }],
      { error_class: "AUTH_ERROR", error_category: "auth" },
      1,
    ],
    [
      "no credit",
      [{ status: 402, error: "Insufficient credit" }],
      { error_class: "LLM_BILLING_ERROR", error_category: "permission" },
      1,
    ],
    [
      "a model that is gone",
      [{ status: 404, error: "No such model" }],
      { error_class: "LLM_CAPABILITY_GATE", error_category: "upstream_error" },
      1,
    ],
    [
      "a limit that lasts for hours, and says until when",
      [{ status: 429, error: "Too fast", retryAfter: 7_200 }],
      { error_class: "RATE_LIMITED", error_extras: { retry_at: expect.any(Number) } },
      1,
    ],
    [
      "two empty answers",
      [[{ reasoning: "Hm." }], [], [{ text: "Too late" }]],
      { error_class: "LLM_PROVIDER_ERROR", error_extras: { reason: "no_answer" } },
      2,
    ],
  ])(
    "ends with a clear word after %s, and the next message works",
    async (_what, script, error, requests) => {
      const page = await open(script);
      await page.ask.startRun(test.request("Hi"));
      await page.ended();
      expect(page.payloadsOf("done")).toMatchObject([{ error: true, ...error }]);
      expect(test.models.requests).toHaveLength(requests);
      expect((await test.storedMessages()).at(-1)).toMatchObject({
        error_info_json: { error_class: expect.any(String) },
      });

      // The same conversation is used again with a new script, which shows that a failed run
      // leaves it free for the next one.
      test.models.play([[{ text: "Better" }]]);
      await page.ask.startRun(test.request("Again"));
      await page.ended(2);
      expect(page.text()).toMatch(/Better$/);
    },
  );

  // Each row fails once and then answers, and `reason` is the word that windows get for the new
  // try. The second limit asks for one second of patience, in contrast to the two hours above, so
  // here the run waits and goes on.
  it.each<[what: string, script: Script, reason: string]>([
    ["a cut stream", [[{ text: "Hel" }, { wait: 50 }, "cut"], [{ text: "Hello" }]], "broke_off"],
    ["an overloaded service", [{ status: 503, error: "Overloaded" }, [{ text: "Hello" }]], "service"],
    ["a busy one", [{ status: 429, error: "Too fast", retryAfter: 1 }, [{ text: "Hello" }]], "rate"],
    ["an empty answer", [[], [{ text: "Hello" }]], "service"],
  ])("is asked for again after %s, and the windows forget the first try", async (_what, script, reason) => {
    const page = await open(script);
    await page.ask.startRun(test.request("Hi"));
    await page.ended();
    const starts = page.payloadsOf("message_start");
    // Both tries start a message with the same id. By that id a window can put the new text in
    // place of "Hel" and not below it.
    expect(new Set(starts.map(({ message_id }) => message_id)).size).toBe(1);
    expect(starts).toHaveLength(2);
    const { message_id } = starts[0]!;
    expect(page.payloadsOf("model_retry")).toMatchObject([{ message_id, reason, attempt: 2 }]);
    expect((await test.storedMessages()).at(-1)).toMatchObject({ content: "Hello" });
  });

  it("says what the model has only thought, where it does so again", async () => {
    // As a function the script answers each request alike, with thought and no text. The first
    // such answer is asked for again; after the second the thought itself becomes the answer,
    // hence two requests.
    const page = await open(() => [{ reasoning: "It is four." }]);
    await page.ask.startRun(test.request("2 + 2?"));
    await page.ended();
    expect(page.terminals()).toEqual(["completed"]);
    expect(test.models.requests).toHaveLength(2);
    expect((await test.storedMessages()).at(-1)).toMatchObject({ content: "It is four." });
  });

  it("keeps what it has said when no further try succeeds", async () => {
    const page = await open([
      [{ text: "Half an answer" }, { wait: 50 }, "cut"],
      { status: 401, error: "Invalid key" },
    ]);
    await page.ask.startRun(test.request("Hi"));
    await page.ended();
    expect((await test.storedMessages()).at(-1)).toMatchObject({
      content: "Half an answer",
      error_info_json: { error_class: "AUTH_ERROR" },
    });
    const texts = page
      .payloadsOf("content_block_start")
      .map(({ block }) => (block as { text?: string }).text);
    // The first block starts empty and fills while the model speaks. Once the second try has
    // failed, the kept text is told again as a block that has all its words from the start.
    expect(texts).toEqual(["", "Half an answer"]);
  });

  // The message repeats "First ", six characters, so the rows send about 12,000 and 228,000
  // characters. The short one is condensed because the refusal speaks of the context length. The
  // long one is condensed although the refusal says nothing about it.
  it.each([
    ["finds the conversation too long", "This model's maximum context length is 10 tokens", 2_000],
    ["refuses a long one that had worked, whatever it says", "Invalid request", 38_000],
  ])("is asked for again in short when the service %s", async (_what, refusal, words) => {
    const usage = { prompt_tokens: 3_000, completion_tokens: 1 };
    const page = await open([[{ text: "One" }, { usage }]]);
    await page.ask.startRun(test.request("First ".repeat(words)));
    await page.ended();
    // After the refusal, the request that asks for a summary is told apart by its words "Condense
    // this". Whatever else is asked gets "Two".
    test.models.play(({ messages }, number) => {
      if (number === 1) return { status: 400, error: refusal };
      return [{ text: textIn(messages).includes("Condense this") ? "They said hello." : "Two" }];
    });
    await page.ask.startRun(test.request("Second"));
    await page.ended(2);
    expect(page.terminals()).toEqual(["completed", "completed"]);
    // The last request has to carry the summary, which shows that the new try was made with the
    // shortened conversation.
    expect(textIn(test.models.requests.at(-1)!.body.messages)).toContain("They said hello.");
    expect(page.payloadsOf("compaction")).toMatchObject([{ phase: "start" }, { phase: "end" }]);
  });

  it("loses nothing of a short conversation because its service refuses a request", async () => {
    const usage = { prompt_tokens: 3_000, completion_tokens: 1 };
    const page = await open([[{ text: "One" }, { usage }], { status: 400, error: "Invalid request" }]);
    // It has the length of the short row above and the vague refusal of the long one. Neither
    // points to a conversation that is too long, so the run ends in an error and nothing is
    // condensed.
    await page.ask.startRun(test.request("First ".repeat(2_000)));
    await page.ended();
    await page.ask.startRun(test.request("Second"));
    await page.ended(2);
    expect(page.terminals()).toEqual(["completed", "errored"]);
    expect(page.payloadsOf("compaction")).toEqual([]);
  });

  it("thinks as hard as the composer shows, and without a word about it where a model refuses that", async () => {
    const page = await open(({ reasoning_effort: effort }) =>
      effort === "medium"
        ? { status: 400, error: "Unsupported value: reasoning_effort" }
        : [{ text: "Hello" }],
    );
    const { token } = test.person;
    const path = LLM_ORGANIZATION.MODEL_DETAIL(test.organizationId, test.modelId);
    // The model has to be marked as one that reasons before the effort is checked in its requests.
    const body = { capabilities_config: { supports_reasoning: true } };
    await test.backend.request("PUT", path, { token, body });
    for (const turn of [1, 2]) {
      await page.ask.startRun(test.request("Hi"));
      await page.ended(turn);
    }
    const asked = test.models.requests.map(({ body: { reasoning_effort } }) => reasoning_effort);
    // Two turns make three requests: the first is refused with "medium" and repeated without an
    // effort, and the second turn leaves it out from the beginning.
    expect(asked).toEqual(["medium", undefined, undefined]);
    expect(page.terminals()).toEqual(["completed", "completed"]);
    expect(page.payloadsOf("capability")).toEqual([]);

    // who has chosen it hears that it counts for nothing
    await page.ask.setSessionModelParamOverrides(test.sessionId, { reasoning_effort: "high" });
    // The script refuses "medium" but would answer to "high". So the notice can't come from a new
    // refusal, only from what was learned before.
    await page.ask.startRun(test.request("Hi"));
    await page.ended(3);
    expect(page.payloadsOf("capability")).toMatchObject([{ feature: "thinking" }]);
  });

  it("finds out how much a server holds that drops the beginning without a word, and remembers it", async () => {
    // Four characters are counted as one token, a rough measure that serves both the reported
    // usage and the check at the end.
    const size = (request: object) => JSON.stringify(request).length / 4;
    const page = await open((request) => [
      { text: textIn(request.messages).includes("Condense this") ? "They said much." : "Yes" },
      { usage: { prompt_tokens: Math.round(Math.min(size(request), 4_096)), completion_tokens: 1 } },
    ]);
    // Each message has some 4,500 characters, about 1,125 tokens. By the fourth turn the messages
    // alone pass 4,096, and from there the server reports the same count however much it is sent.
    for (let turn = 1; turn <= 8; turn++) {
      await page.ask.startRun(test.request(`${turn} ${"word ".repeat(900)}`));
      await page.ended(turn);
    }
    expect(page.payloadsOf("compaction").length).toBeGreaterThan(0);
    expect(size(test.models.requests.at(-1)!.body)).toBeLessThan(4_096);
    const { token } = test.person;
    // Reading the model's route from the backend shows that the size is kept there and not just in
    // this engine.
    const route = await test.backend.request("GET", LLM_MODEL.ROUTE(test.modelId), { token });
    expect(route.data).toMatchObject({ context_window_tokens: 4_096 });
  });

  it("waits for a backend that is away for a moment", async () => {
    const page = await open([[{ text: "Hello" }]]);
    // The real function is taken before the spy replaces it, so that the other calls can still go
    // through.
    const { call } = test.requests;
    let isAway = true;
    vi.spyOn(test.requests, "call").mockImplementation((userId, endpoint, ...rest) => {
      // Just the first request for the model's route fails. `isAway` is cleared before the
      // refusal, so the next try reaches the backend.
      if (endpoint !== LLM_MODEL.ROUTE(test.modelId) || !isAway) return call(userId, endpoint, ...rest);
      isAway = false;
      return Promise.reject(new HostFailure("NETWORK_ERROR", "connect ECONNREFUSED"));
    });
    await page.ask.startRun(test.request("Hi"));
    await page.ended();
    expect(page.payloadsOf("model_retry")).toMatchObject([{ reason: "network" }]);
    expect([page.text(), page.terminals()]).toEqual(["Hello", ["completed"]]);
  });

  it("brings along what the person attached: texts as they are, pictures for a model that sees", async () => {
    const page = await open([[{ text: "I see" }]]);
    const attachments = [
      await test.upload("notes.txt", "text/plain", "Buy milk"),
      await test.upload("dot.png", "image/png", "\x89PNG"),
    ];
    await page.ask.startRun(test.request("Look", { attachments }));
    await page.ended();
    const asked = JSON.stringify(test.models.requests[0]!.body.messages.at(-1));
    // The text's own words must stand in the message; of the picture, its name is checked.
    expect(asked).toContain("Buy milk");
    expect(asked).toContain("dot.png");
    expect(await test.storedMessages()).toMatchObject([
      { content: "Look", attachments_json: attachments },
      {},
    ]);
  });

  // The three files test three needs: a picture needs sight, the PDF needs tools to open it, and
  // the plain text needs neither. Without sight there is one notice. Without tools there are two,
  // for the tools themselves and for the document.
  it.each<[string, Record<string, boolean>, string[]]>([
    ["nothing of a model that can do it all", { supports_vision: true }, []],
    ["that it can't see the pictures", {}, ["vision"]],
    ["that it can't use tools, and so can't open files", TALKS_ONLY, ["function_calling", "documents"]],
  ])("tells the windows %s, also those that come late", async (_what, capabilities_config, features) => {
    // The pause of 300 ms keeps the run open long enough for a second window to join in the middle
    // of the answer.
    const page = await open([[{ text: "I" }, { wait: 300 }, { text: " see" }]]);
    await test.setModel({ capabilities_config });
    const attachments = [
      await test.upload("dot.png", "image/png", "\x89PNG"),
      await test.upload("notes.txt", "text/plain", "Buy milk"),
      await test.upload("plan.pdf", "application/pdf", "%PDF\0"),
    ];
    await page.ask.startRun(test.request("Look", { attachments }));
    await expect.poll(page.text).toBe("I");
    const late = test.openPage();
    await late.ask.watchSession(test.sessionId);
    await page.ended();
    // The late window came after the notices were first told, so it has to get them again, each
    // once and in the same order.
    for (const { payloadsOf } of [page, late])
      expect(payloadsOf("capability").map(({ feature }) => feature)).toEqual(features);
  });

  it("goes on after a line that can't be read", async () => {
    const page = await open([[{ text: "Hel" }, { garbage: "{what" }, { text: "lo" }]]);
    await page.ask.startRun(test.request("Hi"));
    await page.ended();
    expect([page.text(), page.terminals()]).toEqual(["Hello", ["completed"]]);
  });
});

it("an agent works no more freely than workspace and organisation allow", async () => {
  const page = await open();
  const { sessionId } = test;
  const change = (approvalMode: string) => page.ask.notifyApprovalModeChanged({ sessionId, approvalMode });
  // `success` says that the mode is a known one, `applied` that it now holds. A mode above the
  // limit gives true and false, and an unknown word such as "anything" fails outright.
  expect(await change("always_ask")).toMatchObject({ success: true, applied: true });
  expect(await change("auto")).toMatchObject({ success: true, applied: false });
  const { backend, person, workspace } = test;
  const body = { approval_grant: "auto" };
  await backend.request("PATCH", WORKSPACE.APPROVAL_GRANT(workspace.id), { token: person.token, body });
  expect(await change("auto")).toMatchObject({ success: true, applied: true });
  expect(await change("full_access")).toMatchObject({ success: true, applied: false });
  // The refused "full_access" must leave the earlier "auto" standing.
  expect(test.engine.context.approvalMode(sessionId)).toBe("auto");
  expect(await change("anything")).toMatchObject({ success: false });
});

it("what was wished above the limit doesn't begin to hold once that rises", async () => {
  const page = await open([[{ text: "Hello" }]]);
  const { backend, person, workspace, sessionId } = test;
  await page.ask.startRun(test.request("Hi", { approvalMode: "auto" }));
  await page.ended();
  const body = { approval_grant: "auto" };
  await backend.request("PATCH", WORKSPACE.APPROVAL_GRANT(workspace.id), { token: person.token, body });
  const { ref } = test.engine.find(sessionId)!;
  // The raised limit is read before the mode is checked. Otherwise the old limit alone could
  // explain the result.
  await test.engine.ceilings.refresh(ref);
  expect(test.engine.context.modes.approvalMode(ref)).toBe("always_ask");
});

it("a limit that is lowered binds the agent that is at work", async () => {
  const page = await open([[{ text: "I" }, "hang"]]);
  const { backend, person, workspace, sessionId } = test;
  // The change is made at the backend, and clearing the cache has the engine read it, so each call
  // ends with the new limit known here.
  const limit = async (approval_grant: string) => {
    const body = { approval_grant };
    await backend.request("PATCH", WORKSPACE.APPROVAL_GRANT(workspace.id), { token: person.token, body });
    await page.ask.invalidateAgentConfigCache();
  };
  await limit("full_access");
  await page.ask.startRun(test.request("Hi", { approvalMode: "full_access" }));
  await expect.poll(page.text).toBe("I");
  // The mode is looked up anew each time, because it is expected to change while the one run
  // hangs.
  const mode = () => test.engine.context.modes.approvalMode(test.engine.find(sessionId)!.ref);
  expect(mode()).toBe("full_access");
  await limit("always_ask");
  expect(mode()).toBe("always_ask");
  // a freer limit is for whoever has asked for it
  await limit("full_access");
  expect(mode()).toBe("always_ask");
  await page.ask.notifyApprovalModeChanged({ sessionId, approvalMode: "auto" });
  const allow = (allow_member_yolo: boolean) =>
    backend.request("PATCH", ORGANIZATION.UPDATE(test.organizationId), {
      token: person.token,
      body: { settings: { allow_member_yolo } },
    });
  // The permission is withdrawn and given back before the cache is cleared. The "auto" asked for
  // just above must not hold after that.
  await allow(false);
  await allow(true);
  await page.ask.invalidateAgentConfigCache();
  expect(mode()).toBe("always_ask");
});

it("a clock that was ahead for a moment leaves no later answer in the future", async () => {
  const page = await open([[{ text: "One" }], [{ text: "Two" }]]);
  const minutes = 10;
  // Only `Date` is replaced. Real timers go on, since the run and the waiting for it depend on
  // them.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + minutes * 60_000 });
  await page.ask.startRun(test.request("First"));
  // The clock is set right even when the wait fails, and before the second message is sent.
  await page.ended().finally(() => vi.useRealTimers());
  await page.ask.startRun(test.request("Second"));
  await page.ended(2);
  // `arrival_seq` counts in thousandths of a millisecond, hence the division. Had the numbers gone
  // on from the wrong clock, this one would lie about 600,000 ms ahead.
  const [block] = (await test.storedMessages()).at(-1)!.content_blocks_json!;
  expect(block!.arrival_seq! / 1000).toBeLessThanOrEqual(Date.now());
});
