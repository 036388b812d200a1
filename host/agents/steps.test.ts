/*
 * Checks what an engine does between a model's calls and the answers to them, with a scripted
 * model and with tools whose behaviour is set here by name. `open` starts the engine with these
 * tools and returns a page, through which a test starts runs, answers questions and reads the
 * events. The requests that reached the model and the stored messages show the other two sides of
 * the same run. The tool runner leaves its surroundings and its last run in module variables, so
 * that a test can report a command's end as a tool would. Much happens in the background, so tests
 * wait with `ended` or `expect.poll` before they look.
 */
import { afterEach, describe, expect, it } from "vitest";
import type { ApprovalAction, ChoiceRequest } from "#protocol/agent/interactions.ts";
import { toolFailure, type ToolResult } from "#protocol/agent/toolResults.ts";
import { type ModelRequest, type Script, textOf } from "../../tests/models/scriptedServer.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import type { RunRef, ToolCall, ToolRunner, ToolSurroundings } from "./contracts.ts";
import { noTools } from "../../tests/models/noTools.ts";

let test: TestEngine;
afterEach(() => test.close());

/**
 * Both keep their values from one test to the next. `lastRun` changes only when a run calls a
 * tool, so read it after such a run.
 */
let surroundings: ToolSurroundings | undefined;
let lastRun: RunRef | undefined;

/** Tools whose answers the test gives; "delete" needs a word, "ask" asks, "wait" never ends by itself. */
function tools(given: ToolSurroundings): ToolRunner {
  surroundings = given;
  const { interactions, notify } = given;
  const run = async (call: ToolCall, around: RunRef): Promise<ToolResult> => {
    // Comes before the names, so that unreadable arguments fail for each tool alike and its own
    // branch isn't reached.
    if (call.inputError) return toolFailure("invalid_param_format", call.inputError);
    if (call.name === "fail") return toolFailure("resource_not_found", "There is no such file.");
    if (call.name === "wait") {
      // Nothing but the abort of the run resolves this, so the call stays open for as long as a
      // test needs it to.
      await new Promise((resolve) => around.signal.addEventListener("abort", resolve));
      return toolFailure("internal_error", "Stopped by the user.");
    }
    if (call.name === "delete") {
      const actions = [actionOf(call)];
      const messageId = crypto.randomUUID();
      // The message id is chosen here, and the question is later found in the store under it. The
      // run's signal is handed over so that the question needn't outlast the run.
      const answer = await interactions.ask(around, { kind: "approval", actions, messageId }, around.signal);
      // Only an approved first decision lets the call through. An answer of another kind, or one
      // without decisions, ends as a failure that carries the answer in its text.
      const isAllowed = answer.kind === "decisions" && answer.decisions[0]?.outcome === "approve";
      if (!isAllowed) return toolFailure("permission_denied", JSON.stringify(answer));
    }
    if (call.name === "ask") {
      const request = questionOf(call);
      const answer = await interactions.ask(around, { kind: "choice", request }, around.signal);
      // Whatever comes back counts as a success, so the model gets to read it as it is.
      return { success: true, data: { answer } };
    }
    // "read" ends here, and so does a name that isn't offered, such as "stop_terminal".
    return { success: true, data: { done: call.name } };
  };
  return {
    ...noTools,
    describe: async () =>
      ["read", "delete", "ask", "wait", "fail"].map((name) => ({
        name,
        description: name,
        parameters: { type: "object" },
      })),
    // Runs the calls strictly in turn: one that waits for a person holds back those behind it.
    // Each result is yielded as soon as it is there, together with its call and the block for the
    // model.
    async *runAll(calls, around) {
      lastRun = around;
      for (const call of calls) {
        const notice = { tool_name: call.name, tool_call_id: call.id, run_id: around.runId };
        // Each call sends two notices, one before it runs and one after. The first also tells a
        // test that the call is under way.
        notify(around, { notice_type: "tool_started", ...notice });
        const result = await run(call, around);
        notify(around, { notice_type: result.success ? "tool_completed" : "tool_failed", ...notice });
        const content = JSON.stringify(result);
        // The id ties the answer to its call, and `is_error` is the reverse of the result's
        // `success`.
        const block = {
          type: "tool_result" as const,
          tool_use_id: call.id,
          content,
          is_error: !result.success,
        };
        yield { call, result, block };
      }
    },
  };
}

/**
 * The request id is derived from the call's, so a test can name it beforehand: call "call_1_0" is
 * decided as "action of call_1_0".
 */
const actionOf = (call: ToolCall): ApprovalAction => ({
  request_id: `action of ${call.id}`,
  tool_call_id: call.id,
  tool_name: call.name,
  tool_input: call.input,
  decision_reason: { type: "destructive_in_workspace_ask", path: "/w/old.txt" },
  risk_level: "review",
  workspace_zone: "inside",
  allowed_scopes: ["once", "thread"],
});

/**
 * One id serves as request and interrupt. The answer in a test has to name question "q" and option
 * "a" from here.
 */
const questionOf = (call: ToolCall): ChoiceRequest => ({
  request_id: `question of ${call.id}`,
  interrupt_id: `question of ${call.id}`,
  tool_call_id: call.id,
  message_id: crypto.randomUUID(),
  blocking_policy: "soft",
  questions: [{ id: "q", prompt: "Which one?", options: [{ id: "a", label: "This" }] }],
});

async function open(script: Script) {
  // Kept in the module variable for the hook that closes the engine after the test.
  test = await startTestEngine(script, tools);
  return test.openConversation();
}

describe("steps", () => {
  it("give the model the tools' answers, in one message with their calls", async () => {
    const page = await open([
      [
        { text: "Let me look." },
        { call: "read", input: { path: "a" } },
        { call: "read", input: { path: "b" } },
      ],
      [{ text: "Done." }],
    ]);
    await page.ask.startRun(test.request("Read"));
    await page.ended();
    const stored = await test.storedMessages();
    // The person's message has no blocks. The step's text, both calls and both answers share one
    // stored message, and the closing text gets its own.
    expect(stored.map(({ content_blocks_json: blocks }) => blocks?.map(({ type }) => type))).toEqual([
      undefined,
      ["text", "tool_use", "tool_use", "tool_result", "tool_result"],
      ["text"],
    ]);
    // For the model the one stored message is taken apart again: the assistant's turn, then a tool
    // message for each call.
    const roles = test.models.requests[1]!.body.messages.map(({ role }) => role);
    expect(roles).toEqual(["system", "user", "assistant", "tool", "tool"]);
    // Two calls with two notices each, started and completed, make four.
    expect(page.typesOf().filter((type) => type === "system_notice")).toHaveLength(4);
  });

  // The first row breaks off inside the JSON, so the call carries an `inputError`; the second
  // parses and fails in the tool. Either way the failure goes back to the model, and the run goes
  // on to the next answer.
  it.each<[string, Script, string]>([
    ["arguments that don't parse", [[{ call: "read", rawInput: '{"path": ' }], [{ text: "I see" }]], "JSON"],
    ["calls that fail", [[{ call: "fail", input: {} }], [{ text: "I see" }]], "no such file"],
  ])("tell the model of %s", async (_what, script, words) => {
    const page = await open(script);
    await page.ask.startRun(test.request("Go"));
    await page.ended();
    expect(JSON.stringify(test.models.requests[1]!.body.messages.at(-1))).toContain(words);
    expect(page.text()).toBe("I see");
  });

  it("say to people what an unreadable call was about, and to models nothing that they haven't said", async () => {
    // The arguments break off within the second key, when the value of `path` is already complete.
    const page = await open([[{ call: "read", rawInput: '{"path": "a.txt", "li' }], [{ text: "I see" }]]);
    await page.ask.startRun(test.request("Go"));
    await page.ended();
    const [, answer] = await test.storedMessages();
    // People see the part that could be saved, the path.
    expect(answer!.content_blocks_json).toMatchObject([{ input: { path: "a.txt" } }, {}]);
    // The request ends with the tool's answer, so the call itself is one message before it. There
    // the arguments are an empty object, as the saved part would put words into the model's mouth.
    const read = test.models.requests[1]!.body.messages.at(-2)!;
    expect(read.tool_calls).toMatchObject([{ function: { arguments: "{}" } }]);
  });

  it("keep calls apart that a service numbers anew each time", async () => {
    // Both steps use the same id, as from a service that starts counting again with each answer.
    const call = { call: "read", input: {}, id: "call_0" };
    const page = await open([[call], [call], [{ text: "Done." }]]);
    await page.ask.startRun(test.request("Go"));
    await page.ended();
    const ids = (await test.storedMessages()).flatMap(({ content_blocks_json: blocks = [] }) =>
      blocks.flatMap((block) => (block.type === "tool_use" ? [block.block_id] : [])),
    );
    // Were the service's id stored as it came, the set would hold one entry and an answer couldn't
    // be told from the other call's.
    expect(new Set(ids).size).toBe(2);
  });

  // `refuses` has two uses: it decides when the model answers with the error, and afterwards it
  // shows which requests still held the refused part.
  it.each<[string, (request: ModelRequest) => boolean, error: string, told: string[]]>([
    [
      "a system text",
      ({ messages }) => messages.some(({ role }) => role === "system"),
      "System role not supported",
      [],
    ],
    [
      "tools",
      ({ tools: offered }) => offered !== undefined,
      '"auto" tool choice requires --enable-auto-tool-choice',
      ["function_calling"],
    ],
  ])("do without %s where a model refuses it, from then on too", async (_what, refuses, error, told) => {
    const page = await open((request) => (refuses(request) ? { status: 400, error } : [{ text: "Hello" }]));
    // A second turn is needed to see that the engine remembers the refusal.
    for (const turn of [1, 2]) {
      await page.ask.startRun(test.request("Hi"));
      await page.ended(turn);
    }
    expect(page.terminals()).toEqual(["completed", "completed"]);
    // The first turn takes two requests, one refused and one without the part. The second turn
    // takes one; had the refusal been forgotten, there would be four in all.
    expect(test.models.requests.map(({ body }) => refuses(body))).toEqual([true, false, false]);
    // Going without tools is reported to the page, going without a system text is not. The sets
    // ignore how often a feature was reported.
    expect(new Set(page.payloadsOf("capability").map(({ feature }) => feature))).toEqual(new Set(told));
  });

  it("end when the same call fails again and again", async () => {
    // A function as script gives the same failing call to each request, so only the engine can end
    // this run, and it does so after the third.
    const page = await open(() => [{ call: "fail", input: { path: "x" } }]);
    await page.ask.startRun(test.request("Go"));
    await page.ended();
    expect(test.models.requests).toHaveLength(3);
    expect(page.payloadsOf("done")).toMatchObject([{ suggested_action: "open_execution_limits" }]);
  });
});

describe("approvals", () => {
  it("wait for the first word of any window, and survive a reload", async () => {
    const page = await open([[{ call: "delete", input: {} }], [{ text: "Done." }]]);
    await page.ask.startRun(test.request("Delete it"));
    // The run stays open while the question does, so waiting for its end would never finish here.
    await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(1);
    const [{ batch_id: batchId, message_id } = {}] = page.payloadsOf("approval_requested");
    const late = test.openPage();
    // A window that opens after the question was put gets the same event as the first one when it
    // starts to watch.
    await late.ask.watchSession(test.sessionId);
    expect(late.payloadsOf("approval_requested")).toEqual(page.payloadsOf("approval_requested"));
    // The question is a stored message of its own, after the person's and the agent's. Its id is
    // the one that the tool handed to `ask`.
    await expect
      .poll(test.storedMessages)
      .toMatchObject([{}, {}, { id: message_id, metadata: { hitl: { status: "pending" } } }]);
    await expect.poll(test.storedSession).toMatchObject({ run_state: { status: "waiting_user" } });

    const { sessionId } = test;
    // Fits the id that `actionOf` made for the first call of the first answer.
    const decisions = [{ requestId: "action of call_1_0", outcome: "approve" as const }];
    const answer = { sessionId, batchId: String(batchId), decisions };
    expect(await late.ask.resolveApproval(answer)).toEqual({ success: true, status: "resolved" });
    // The first word counts: the same answer from the other window changes nothing. A batch that
    // was never asked about gets another status.
    expect(await page.ask.resolveApproval(answer)).toEqual({ success: false, status: "already_handled" });
    expect(await page.ask.resolveApproval({ ...answer, batchId: "other" })).toMatchObject({
      status: "not_found",
    });
    await page.ended();
    expect(page.payloadsOf("approval_resolved")).toEqual([{ batch_id: batchId }]);
    expect(page.text()).toBe("Done.");
    expect((await test.storedMessages())[2]).toMatchObject({
      metadata: { hitl: { status: "resolved", payload: { answer: { decisions } } } },
    });
  });

  it("without a word on an action reject it", async () => {
    const page = await open([[{ call: "delete", input: {} }], [{ text: "All right." }]]);
    await page.ask.startRun(test.request("Delete it"));
    await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(1);
    const batchId = String(page.payloadsOf("approval_requested")[0]!.batch_id);
    // No decision is given for the one action, so the tool finds no approval and the call is
    // denied instead of waiting on.
    await page.ask.resolveApproval({ sessionId: test.sessionId, batchId, decisions: [] });
    await page.ended();
    expect(JSON.stringify(test.models.requests[1]!.body.messages.at(-1))).toContain("permission_denied");
  });
});

describe("stopping", () => {
  // The three names cover a tool that waits by itself, one that waits for an approval and one that
  // waits for a choice.
  it.each(["wait", "delete", "ask"])(
    "ends a run that waits in %s, and every call has its answer",
    async (name) => {
      // The first call never finishes by itself, so "read" hasn't begun when the run is stopped.
      const page = await open([
        [
          { call: name, input: {} },
          { call: "read", input: {} },
        ],
        [{ text: "Next" }],
      ]);
      await page.ask.startRun(test.request("Go"));
      // The first notice shows that the waiting call has started, so the abort meets it in the
      // middle of its work.
      await expect.poll(() => page.typesOf()).toContain("system_notice");
      await page.ask.abortRun(test.sessionId);
      // The page has its last event by the time `abortRun` answers, so this needs no poll; the
      // stored message may follow later.
      expect(page.terminals()).toEqual(["aborted"]);
      await expect
        .poll(async () => (await test.storedMessages())[1])
        .toMatchObject({
          error_info_json: { aborted: true },
        });
      await page.ask.startRun(test.request("Go on"));
      await page.ended(2);
      const roles = test.models.requests[1]!.body.messages.map(({ role }) => role);
      // Both calls have a tool message before the new one of the person, even the call that never
      // ran. Chat services commonly refuse a conversation with an open call.
      expect(roles).toEqual(["system", "user", "assistant", "tool", "tool", "user"]);
    },
  );
});

describe("questions", () => {
  it("are passed over by the next message, which starts at once", async () => {
    const page = await open([[{ call: "ask", input: {} }], [{ text: "All right." }]]);
    await page.ask.startRun(test.request("Ask me"));
    await expect.poll(() => page.payloadsOf("ask_user_required")).toHaveLength(1);
    const [{ interrupt_id } = {}] = page.payloadsOf("ask_user_required");
    // An open question doesn't make the message queue up: its run starts at once, and the asking
    // run ends, which makes two ends below.
    expect(await page.ask.startRun(test.request("Never mind"))).toMatchObject({ runDisposition: "started" });
    await page.ended(2);
    const { sessionId } = test;
    const skip = { sessionId, interruptId: String(interrupt_id), payload: { skipped: true } };
    expect(await page.ask.answerInteraction(skip)).toMatchObject({ status: "already_handled" });
    // The first run sent one request and the new message the other, so the passed-over question
    // led to no further answer of the model.
    expect(test.models.requests).toHaveLength(2);
    expect(JSON.stringify(test.models.requests[1]!.body.messages.at(-1))).toContain("Never mind");
  });

  it("give their answer to the agent", async () => {
    const page = await open([[{ call: "ask", input: {} }], [{ text: "This it is." }]]);
    await page.ask.startRun(test.request("Ask me"));
    await expect.poll(() => page.payloadsOf("ask_user_required")).toHaveLength(1);
    // The ids are those that `questionOf` gave to its question and option.
    const payload = { answers: [{ question_id: "q", selected: ["a"] }] };
    const interruptId = String(page.payloadsOf("ask_user_required")[0]!.interrupt_id);
    await page.ask.answerInteraction({ sessionId: test.sessionId, interruptId, payload });
    await page.ended();
    // The word is a key of the payload, so finding it in the tool message proves that the answer
    // came through.
    expect(JSON.stringify(test.models.requests[1]!.body.messages.at(-1))).toContain("selected");
  });
});

describe("a command that ended by itself", () => {
  // Builds what a tool reports when a command ends after its call was answered: a later result
  // under the id of the same call, and the words that tell the agent.
  const ended = (call: ToolCall) => {
    const result = { success: true as const, data: { _terminal_update: true, exit_code: 0 } };
    const content = JSON.stringify(result);
    const block = { type: "tool_result" as const, tool_use_id: call.id, content, is_error: false };
    return { call, result, block, message: "<task-notification>The tests are through.</task-notification>" };
  };

  it("is told to the agent, which goes on with it, unless the person has stopped it", async () => {
    const page = await open(() => [{ call: "read", input: {} }]);
    test.models.play([
      [{ call: "read", input: {} }],
      [{ text: "It runs." }],
      [{ text: "It passed." }],
      ["hang"],
    ]);
    await page.ask.startRun(test.request("Run the tests"));
    await page.ended();
    const call = { id: "call_1_0", name: "read", input: {} };
    // The run that made the call is over by now, so the engine has to begin another by itself, the
    // second to end.
    await surroundings!.commandEnded(lastRun!, ended(call));
    await page.ended(2);
    expect(page.text()).toBe("It runs.It passed.");
    const stored = await test.storedMessages();
    // The later result goes to the message that holds the call, which is the second one stored.
    expect(JSON.stringify(stored[1])).toContain("_terminal_update");
    // Fourth in the store, after the request, the step with the call and "It runs.". It has the
    // person's role, so the metadata has to tell that no person wrote it.
    expect(stored[3]).toMatchObject({
      role: "user",
      content: "<task-notification>The tests are through.</task-notification>",
      metadata: { triggered_by: "push-notification" },
    });
    const told = textOf(test.models.requests[2]!.body.messages.at(-1)!.content);
    expect(told).toContain('<context type="task-notification">\nNorvane tells you this, not the person');

    await page.ask.startRun(test.request("Once more"));
    await expect.poll(() => test.models.requests).toHaveLength(4);
    await page.ask.abortRun(test.sessionId);
    // `lastRun` is still the first run, since the stopped one called no tool. The same report
    // comes again, now after the person's stop.
    await surroundings!.commandEnded(lastRun!, ended(call));
    await page.ask.startRun(test.request("And now?"));
    await expect.poll(() => test.models.requests).toHaveLength(5);
    // The fifth request is the person's own; had the report begun a run, its message would stand
    // last here.
    expect(textOf(test.models.requests[4]!.body.messages.at(-1)!.content)).toContain("And now?");
  });
});

it("whatever begins in a conversation begins in the mode that the person has chosen last", async () => {
  // Each run begins with a tool call because `lastRun`, from which the mode is read, is set only
  // when tools run.
  const step = [{ call: "read", input: {} }];
  const page = await open([
    step,
    [{ text: "It runs." }],
    step,
    [{ text: "It passed." }],
    step,
    [{ text: "Yes." }],
  ]);
  await page.ask.startRun(test.request("Run the tests", { agentMode: "agent" }));
  await page.ended();
  const { sessionId, organizationId } = test;
  // Switched between two runs, so the change can only show in what begins later.
  await page.ask.notifyModeSwitched({ sessionId, organizationId, toMode: "plan" });
  const call = { id: "call_1_0", name: "read", input: {} };
  const result = { success: true as const, data: {} };
  const block = { type: "tool_result" as const, tool_use_id: call.id, content: "{}", is_error: false };
  // Nobody passes a mode here: the new run must take "plan" from the conversation and not "agent"
  // from the run that made the call.
  await surroundings!.commandEnded(lastRun!, { call, result, block, message: "It is through." });
  await page.ended(2);
  expect(lastRun!.agentMode).toBe("plan");
  await page.ask.retryTool({ sessionId: test.sessionId, toolName: "read", input: {} });
  expect(lastRun!.agentMode).toBe("plan");

  // The choice has to outlast the engine, as the request after the restart names no mode either.
  test.restart();
  const later = test.openPage();
  await later.ask.watchSession(test.sessionId);
  await later.ask.startRun(test.request("Go on"));
  await later.ended();
  expect(lastRun!.agentMode).toBe("plan");
});

it("people end a command in the background at any moment, and repeat a call while the agent rests", async () => {
  const page = await open([[{ call: "wait", input: {} }]]);
  await page.ask.startRun(test.request("Wait"));
  await expect.poll(() => page.typesOf()).toContain("system_notice");
  const call = (toolName: string) =>
    page.ask.retryTool({ sessionId: test.sessionId, toolName, input: { session_id: "t" } });
  // Ending a command works although the run is still held by "wait". Repeating a call does not,
  // and the same call to "read" succeeds once the run is aborted.
  expect(await call("stop_terminal")).toMatchObject({ success: true });
  expect(await call("read")).toMatchObject({ success: false, error_kind: "host_unsupported" });
  await page.ask.abortRun(test.sessionId);
  expect(await call("read")).toMatchObject({ success: true });
});

it("after a crash an open call is answered, and the question to it is over", async () => {
  const page = await open([[{ call: "delete", input: {} }], [{ text: "Where were we?" }]]);
  await page.ask.startRun(test.request("Delete it"));
  await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(1);
  // Restarted while the approval is open, so neither the call nor the question has got its end.
  test.restart();
  // The new engine tidies up before a window is opened. The call gets an answer that says it
  // wasn't run, and the question expires, so that nobody can approve it any more.
  await expect.poll(test.storedMessages).toMatchObject([
    {},
    {
      content_blocks_json: [
        { type: "tool_use" },
        { type: "tool_result", content: expect.stringContaining("This was not run") },
      ],
      error_info_json: { partial_reason: "stream_interrupted" },
    },
    { metadata: { hitl: { status: "expired" } } },
  ]);
  const later = test.openPage();
  await later.ask.watchSession(test.sessionId);
  // With the call answered, the conversation can go to the model again, which gives its second
  // scripted answer.
  await later.ask.startRun(test.request("Go on"));
  await later.ended();
  expect(later.text()).toBe("Where were we?");
});
