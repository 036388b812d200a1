/*
 * These tests run whole conversations against a scripted model and check how agents started by an
 * agent work, ask, end and are stored. A test hands its scripts to `open`, which starts the app
 * and picks a script and step for each model request from the request's messages alone. The test
 * then drives the page and compares the events it got, the stored messages and the files on disk.
 * The helpers read the shared `work` when they are called, so `open` has to come before them.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, describe, expect, it } from "vitest";
import { isBlock, type StoredMessage, type ToolResultBlock } from "#protocol/agent/messages.ts";
import { AGENT, type AgentRecord, type CreateAgentRequest } from "#protocol/api/agent.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { type SubagentResult, subagentSessionId } from "#protocol/agent/subagents.ts";
import type { ModelRequest, Step, Turn } from "../../tests/models/scriptedServer.ts";
import { startWork } from "../../tests/startWork.ts";

type Work = Awaited<ReturnType<typeof startWork>>;
/**
 * Set by `open` for each test. One test also puts a new page into it after a restart, and the
 * helpers below then follow that page.
 */
let work: Work;
afterEach(() => work.test.close());

/** What each agent does, by the first word of its task; the conversation's own goes by "main". */
type Parts = Record<string, (step: number, request: ModelRequest) => Turn>;

/**
 * Requests of several agents arrive mixed, so no counter is kept between them: whose turn it is
 * and how far they are is worked out anew from the messages sent along.
 */
async function open(parts: Parts, files: Record<string, string> = {}) {
  work = await startWork((request) => {
    const { messages } = request;
    const isChild = wordsOf(messages[0]!).includes("You are a subagent");
    // The last user message that sets a task. Notices of finished tasks and the call to stop using
    // tools also come as user messages; if they counted, the step would fall back to 0 in the
    // middle of a script.
    const asked = messages.findLastIndex(
      (message) => message.role === "user" && !/task-notification|Call no more tools/.test(wordsOf(message)),
    );
    // Takes the word before the first ": " that opens a line, after any context block: "one: x"
    // gives "one". A plain "Go" gives no name, which does no harm, since the conversation itself
    // is looked up as "main".
    const [, name = ""] = /^(\w+): /m.exec(wordsOf(messages[asked]!).split("</context>").at(-1)!) ?? [];
    // Counts the answers given since the task: none yet is step 0, and after one answer and its
    // tool result it is step 1. A new task in the same session starts at 0 again.
    const step = messages.slice(asked).filter(({ role }) => role === "assistant").length;
    // An agent without a script gets "?" as its answer and so ends, instead of failing the server.
    return (parts[isChild ? name : "main"] ?? (() => [{ text: "?" }]))(step, request);
  }, files);
  return work;
}

/** The text of a message: some services take one, others its parts. */
const wordsOf = ({ content }: ModelRequest["messages"][number]): string =>
  Array.isArray(content)
    ? content.map((part: { text?: string }) => part.text ?? "").join("\n")
    : String(content);

/**
 * All tasks go out as calls of one single step, so they start together. The prompt serves as
 * description too, and the tests find the runs again by it as their label.
 */
const hand = (...tasks: string[]): Step[] =>
  tasks.map((prompt) => ({ call: "agent", input: { prompt, description: prompt } }));

const WRITE = { call: "write_file", input: { path: "a.txt", contents: "a" } };

/**
 * Read from storage afresh at each call, so it can be polled; messages without blocks add nothing.
 */
const stored = async () =>
  (await work.test.storedMessages()).flatMap(({ content_blocks_json: all = [] }) => all);
const results = async () =>
  (await stored()).flatMap((block) => (isBlock(block, "tool_result") ? [block] : []));
/**
 * Holds only for results that carry a presentation; for others it throws, so a refused call should
 * not be passed in.
 */
const runsIn = ({ presentation }: ToolResultBlock) => (presentation!.data as unknown as SubagentResult).runs;
const started = () => work.page.payloadsOf("subagent_started");

/**
 * A refusal gives an empty list, so a test can poll this before the session can be read.
 */
async function read(subagentRunId: string): Promise<StoredMessage[]> {
  const { sessionId, organizationId } = work.test;
  const answer = await work.page.ask.readSubagentSession({ sessionId, organizationId, subagentRunId });
  return answer.ok ? answer.messages : [];
}

/**
 * Plays the steps at step 0 and says `last` at each later one, whatever the tools answered.
 * Children use it as well as the conversation.
 */
const mainOnce =
  (steps: Step[], last = "Done."): Parts[string] =>
  (step) =>
    step === 0 ? steps : [{ text: last }];

describe("subagents", () => {
  it("work side by side, three at once, and say what they have made", async () => {
    // Holds back the first three, so that the full places and the waiting fourth can be seen
    // before anyone ends. Once resolved it stays so, and the fourth does not wait when its turn
    // comes.
    const go = Promise.withResolvers<void>();
    const write =
      (path: string): Parts[string] =>
      (step) =>
        step > 0
          ? [{ text: "# Result\nAll is **well**." }]
          : [{ until: go.promise }, { call: "write_file", input: { path, contents: "a" } }];
    const { test, page, approve, workingDir } = await open({
      main: mainOnce(hand("one: x", "two: x", "three: x", "four: x")),
      one: write("1.txt"),
      two: write("2.txt"),
      three: write("3.txt"),
      four: write("4.txt"),
    });
    await page.ask.startRun(test.request("Go", { workingDir }));
    await expect.poll(() => started().length).toBe(3);
    // whichever came last
    await expect
      .poll(() => page.payloadsOf("subagent_queued"))
      .toMatchObject([{ position: 1, background: false }]);
    // One request of the conversation and one for each of the three at work: the queued one has
    // not asked the model yet.
    await expect.poll(() => test.models.requests).toHaveLength(4);
    go.resolve();
    // Progress is told many times for a run, and a later entry replaces the earlier one under the
    // same id. So this counts the runs whose latest word is that they ask, not the events.
    const asking = () => {
      const last = new Map(page.payloadsOf("subagent_progress").map((told) => [told.subagent_run_id, told]));
      return [...last.values()].filter(({ is_asking }) => is_asking).length;
    };
    await expect.poll(asking).toBe(3);
    // one question at a time, whoever asks
    for (const asked of [1, 2, 3, 4]) expect(await approve(asked)).toEqual(["write_file"]);
    await page.ended();
    expect(asking()).toBe(0);
    const ended = page.payloadsOf("subagent_completed").map(({ step_count }) => step_count);
    // Two steps each: the one that writes the file and the one that answers.
    expect(ended).toEqual([2, 2, 2, 2]);
    const all = await results();
    // The four may end in any order, so the result is looked up by its label and not by its place.
    const first = all.find((each) => runsIn(each)[0]!.label === "one: x")!;
    // The summary is the first line without its heading mark, while the text for the model below
    // keeps the whole answer.
    expect(runsIn(first)).toMatchObject([{ status: "completed", steps: 2, summary: "Result" }]);
    expect(first.model_text).toContain("has finished:\n# Result\nAll is **well**.");
    expect(first.model_text).toContain('"relative_path":"1.txt"');
    // The conversation wrote nothing itself; the four changed files are those of its subagents,
    // counted on its closing message.
    await expect
      .poll(async () => (await test.storedMessages()).at(-1))
      .toMatchObject({ content: "Done.", diff_summary: { changed: 4 } });
    // The first stored message is the person's "Go", so going back to before it touches all four
    // files.
    const [{ id: messageId }] = (await test.storedMessages()) as [StoredMessage];
    const { sessionId, organizationId } = test;
    const preview = await page.ask.previewRewind({ sessionId, organizationId, messageId, keep: "before" });
    expect(preview).toMatchObject({ success: true, files: [{}, {}, {}, {}] });

    // a fork shows what they did, too
    const forked = await page.ask.forkLocalSession({ sessionId, organizationId });
    const fork = forked.success ? forked.session.id : "";
    const { subagentRunId } = runsIn(first)[0]!;
    // The fork has a session id of its own, but the run is asked for by the id it had in the first
    // conversation.
    expect(
      await page.ask.readSubagentSession({ sessionId: fork, organizationId, subagentRunId }),
    ).toMatchObject({ ok: true });
  });

  it("wait for the person, too, when one that they have started asks", async () => {
    const { test, page, approve, workingDir } = await open({
      main: mainOnce(hand("one: x")),
      one: mainOnce(hand("leaf: x")),
      leaf: mainOnce([{ call: "write_file", input: { path: "1.txt", contents: "a" } }]),
    });
    await page.ask.startRun(test.request("Go", { workingDir }));
    const last = () => page.payloadsOf("subagent_progress").at(-1);
    await expect.poll(last).toMatchObject({ is_asking: true });
    // Only "one" is announced here, not the leaf below it. The question therefore carries the
    // leaf's label but the call that started "one", which is the call the conversation can show.
    const [{ parent_tool_call_id }] = started() as [{ parent_tool_call_id: string }];
    await expect
      .poll(() => page.payloadsOf("approval_requested")[0])
      .toMatchObject({
        action_requests: [{ subagent_context: { label: "leaf: x", parent_tool_call_id } }],
      });
    await approve(1);
    await page.ended();
    expect(last()).toMatchObject({ is_asking: false });
  });

  // Three parents take up all three places while each waits for its leaf. If a leaf needed a place
  // of its own, none could start and no parent would end.
  it("hand work on themselves, without locking each other out, but only once", async () => {
    // The last message at step 1 is the leaf's result, whose first line says that it has finished
    // and whose second is its answer. So "found" becomes "Heard found".
    const handOn =
      (task: string): Parts[string] =>
      (step, request) =>
        step === 0
          ? hand(`leaf: ${task}`)
          : [{ text: `Heard ${wordsOf(request.messages.at(-1)!).split("\n")[1]}` }];
    const tools: string[][] = [];
    const { test, page } = await open({
      main: mainOnce(hand("one: x", "two: x", "three: x")),
      one: handOn("1"),
      two: handOn("2"),
      three: handOn("3"),
      // Calls for an agent at step 0 though it is not offered that tool. It must get over the
      // refusal and still answer "found" at step 1.
      leaf(step, { tools: offered = [] }) {
        tools.push(offered.map((tool) => tool.function.name));
        return step === 0 ? hand("leaf: too deep") : [{ text: "found" }];
      },
    });
    await page.ask.startRun(test.request("Go"));
    await page.ended();
    const all = await results();
    // An array in the pattern must match in length, so `[{}]` asks for exactly one nested run in
    // each.
    expect(all.map((each) => runsIn(each)[0])).toMatchObject(
      [1, 2, 3].map(() => ({ summary: "Heard found", runs: [{}] })),
    );
    expect(tools[0]).toContain("read_file");
    for (const name of ["agent", "ask_user"]) expect(tools[0]).not.toContain(name);
    // their steps show in their own transcripts, not in the conversation
    expect(started()).toHaveLength(3);
    // One for the step that hands out the work and one for "Done."; the answers of the children
    // would make it more.
    expect(page.payloadsOf("message_start").length).toBe(2);
  });

  it("end with the run that started them, each by itself, or when they have worked long enough", async () => {
    const { test, page } = await open({
      main: (step) => (step === 0 ? hand("slow: x", "endless: x", "lasting: x") : [{ text: "Done." }]),
      // Sends some text and then stays open, so it is cut off in the middle of an answer;
      // "lasting" hangs before it has said a word.
      slow: () => [{ text: "Half" }, "hang"],
      lasting: () => ["hang"],
      // Reports 299,000 + 1,000 = 300,000 tokens at each step and goes on calling tools until it
      // is told to stop. Its last words then become the summary of a run that ends as "limited".
      endless: (step, { messages }) =>
        wordsOf(messages.at(-1)!).includes("Call no more tools")
          ? [{ text: "So far: little" }]
          : [
              { usage: { prompt_tokens: 299_000, completion_tokens: 1_000 } },
              { call: "list_directory", input: { path: `${step}` } },
            ],
    });
    await page.ask.startRun(test.request("Go"));
    // The pattern has one entry, so the other two must still be running here.
    await expect
      .poll(() => page.payloadsOf("subagent_completed"))
      .toMatchObject([{ status: "limited", summary: "So far: little" }]);
    const idOf = (label: string) => String(started().find((one) => one.label === label)!.subagent_run_id);
    const { sessionId } = test;
    // Its task is stored by now, while the half answer is not yet among the messages; the run is
    // thus surely under way when it is cancelled.
    await expect.poll(async () => (await read(idOf("slow: x"))).length).toBe(1);
    expect(await page.ask.cancelSubagent({ sessionId, childId: idOf("slow: x") })).toBe(true);
    // The second try finds nothing left to cancel and says so. The conversation has not ended
    // either, since "lasting" still works.
    expect(await page.ask.cancelSubagent({ sessionId, childId: idOf("slow: x") })).toBe(false);
    expect(page.terminals()).toEqual([]);
    await page.ask.abortRun(sessionId);
    // Checked without polling, so `abortRun` may answer only once the run has really ended.
    expect(page.terminals()).toEqual(["aborted"]);
    const ends = (await results()).map((each) => [runsIn(each)[0]!.label, runsIn(each)[0]!.status]);
    // Made into an object by label, because the order of the results does not matter here.
    expect(Object.fromEntries(ends)).toEqual({
      "slow: x": "cancelled",
      "endless: x": "limited",
      "lasting: x": "cancelled",
    });
  });

  it("read on where a service counts all anew at each step", async () => {
    const { test, page } = await open({
      main: mainOnce(hand("reader: x")),
      // Twelve steps of 40,000 to 41,100 prompt tokens. Added up with the answers they make
      // 486,720, though the largest single request comes to 41,110. A limit that summed whole
      // prompts would count the same history again and again.
      reader: (step) =>
        step < 12
          ? [
              { usage: { prompt_tokens: 40_000 + step * 100, completion_tokens: 10 } },
              { call: "list_directory", input: { path: `${step}` } },
            ]
          : [{ text: "All read" }],
    });
    await page.ask.startRun(test.request("Go"));
    await page.ended();
    expect(page.payloadsOf("subagent_completed")).toMatchObject([
      { status: "completed", summary: "All read" },
    ]);
  });

  it("have the rights of their parent, ask in its conversation, and follow its mode", async () => {
    const { test, page, approve, workingDir } = await open({
      main: mainOnce(hand("writer: x")),
      // Writes "0.txt" at step 0 and "1.txt" at step 1, each with a question of its own, and
      // answers at step 2.
      writer: (step) => {
        if (step > 1) return [{ text: "Written" }];
        return [{ call: "write_file", input: { path: `${step}.txt`, contents: "a" } }];
      },
    });
    await page.ask.startRun(test.request("Go", { workingDir }));
    expect(await approve(1)).toEqual(["write_file"]);
    expect(page.payloadsOf("approval_requested")).toMatchObject([
      {
        action_requests: [
          { subagent_context: { label: "writer: x", parent_tool_call_id: expect.any(String) } },
        ],
      },
    ]);
    // The second question has to be open before the mode changes. It is then left unanswered, and
    // the run must end all the same, without "1.txt".
    await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(2);
    const { sessionId, organizationId } = test;
    await page.ask.notifyModeSwitched({ sessionId, organizationId, toMode: "plan" });
    await page.ended();
    expect([0, 1].map((name) => existsSync(join(workingDir, `${name}.txt`)))).toEqual([true, false]);
  });

  it("ask for nothing any more once the person has them plan only", async () => {
    const write = (step: number) => (step > 0 ? [{ text: "Well" }] : [WRITE]);
    const { test, page } = await open({ main: mainOnce(hand("one: x", "two: x")), one: write, two: write });
    await page.ask.startRun(test.request("Go"));
    const asking = () => page.payloadsOf("subagent_progress").filter(({ is_asking }) => is_asking);
    // A run may tell more than once that it asks, so different ids are counted. Both must be
    // waiting before the switch, though the person sees one question only.
    await expect.poll(() => new Set(asking().map(({ subagent_run_id }) => subagent_run_id)).size).toBe(2);
    const { sessionId, organizationId } = test;
    await page.ask.notifyModeSwitched({ sessionId, organizationId, toMode: "plan" });
    await page.ended();
    // Still the first question alone: the one waiting behind it was settled by the switch and not
    // shown afterwards.
    expect(page.payloadsOf("approval_requested")).toHaveLength(1);
  });

  it("of the person's choice are named to the agent, and keep their own rules and its limits", async () => {
    const { test, page, workingDir } = await open({
      main: mainOnce([
        { call: "agent", input: { prompt: "critic: x", role: "critic" } },
        { call: "agent", input: { prompt: "critic: x", role: "Stranger" } },
      ]),
      critic: (step) =>
        step > 0 ? [{ text: "Seen" }] : [{ call: "write_file", input: { path: "a.txt", contents: "a" } }],
    });
    const { token } = test.person;
    // Creates an agent in the team and gives back its id.
    const hire = async (name: string, more: Partial<CreateAgentRequest> = {}) => {
      const body = { organization_id: test.organizationId, name, ...more };
      return (await test.backend.request<AgentRecord>("POST", AGENT.CREATE, { token, body })).data!.id;
    };
    const template_id = await hire("Critic", { custom_rules: "Be strict.", description: "Finds faults" });
    await hire("Stranger");
    // The critic works under this agent, so the block on writing holds for it too. That is why no
    // approval is given below and "a.txt" must not be there at the end.
    const agentId = await hire("Lead", { agent_config: { device_permissions: { file_write: "block" } } });
    const group_runtime = { is_active: true, roles: [{ template_id, enabled: true }] };
    // The second update does not mention the group. The critic is still offered afterwards, so a
    // part left out must stay as it was.
    for (const body of [{ group_runtime }, { open_tabs: [] }])
      await test.backend.request("PUT", CHAT.PUT_CONTEXT(test.sessionId), { token, body });

    await page.ask.startRun(test.request("Go", { workingDir, agentId }));
    await page.ended();
    // The first request is the conversation's and the second the critic's. The call for "Stranger"
    // is refused before any model is asked.
    const [first, second] = test.models.requests.map(({ body }) => JSON.stringify(body.messages));
    expect(first).toContain("- Critic: Finds faults");
    expect(second).toContain("Be strict.");
    // Puts the refused call first, so the check does not hang on which of the two was stored
    // first.
    const [refused, seen] = (await results()).toSorted((one, other) => +other.is_error - +one.is_error);
    expect(runsIn(seen!)).toMatchObject([{ role: "Critic", summary: "Seen" }]);
    expect(started()).toMatchObject([{ role: "Critic" }]);
    expect(refused).toMatchObject({
      is_error: true,
      content: expect.stringContaining("take one of: Critic."),
    });
    expect(existsSync(join(workingDir, "a.txt"))).toBe(false);

    // who leads without a choice may take everybody else
    const body = { group_runtime: { is_active: false, roles: [] } };
    await test.backend.request("PUT", CHAT.PUT_CONTEXT(test.sessionId), { token, body });
    // Requests pile up over both runs, so the number so far is also the index of the next run's
    // first request.
    const before = test.models.requests.length;
    await page.ask.startRun(test.request("Go", { workingDir, agentId, agentMode: "group" }));
    await expect.poll(() => test.models.requests.length).toBeGreaterThan(before);
    const { messages } = test.models.requests[before]!.body;
    expect(wordsOf(messages[0]!)).toContain("The person wants you to lead others");
    // "Stranger" has no description, so its line ends right after the name. "Lead" is missing
    // because it is the one who leads.
    expect(wordsOf(messages.at(-1)!)).toMatch(/- Stranger\n/);
    expect(wordsOf(messages.at(-1)!)).not.toContain("- Lead");
  });

  it("go on in the background, and their end is told to the agent and to the person", async () => {
    const go = Promise.withResolvers<void>();
    const { test, page, approve, workingDir } = await open({
      // The notice is looked for before the step, because `open` does not take it for a new task:
      // the step goes on counting from "Go" and would lead to "Meanwhile" again.
      main: (step, { messages }) => {
        if (wordsOf(messages.at(-1)!).includes("subagent-completed")) return [{ text: "Heard of it." }];
        return step === 0
          ? [{ call: "agent", input: { prompt: "later: x", description: "Later", background: true } }]
          : [{ text: "Meanwhile" }];
      },
      later: (step) =>
        step === 0
          ? [{ until: go.promise }, { call: "write_file", input: { path: "late.txt", contents: "a" } }]
          : [{ text: "At last" }],
    });
    await page.ask.startRun(test.request("Go", { workingDir }));
    await page.ended();
    // The busy session is the subagent's own. The conversation that started it is free again, as
    // the next line shows.
    expect((await page.ask.getState()).busySessions).toHaveLength(1);
    expect((await page.ask.getState({ sessionId: test.sessionId })).busy).toBe(false);
    expect(runsIn((await results())[0]!)).toMatchObject([{ status: "running" }]);

    // A page that opens later gets the present state and not the whole past: that the subagent
    // runs and how far it is.
    const late = test.openPage();
    await late.ask.watchSession(test.sessionId);
    expect(late.typesOf()).toEqual(["subagent_started", "subagent_progress"]);
    const [{ subagent_run_id: id }] = late.payloadsOf("subagent_started") as [{ subagent_run_id: string }];
    // A subagent can be watched like a session of its own, under an id made from its run; only
    // then do its messages reach the page.
    await late.ask.watchSession(subagentSessionId(id));
    expect(late.typesOf()).toContain("message_start");

    go.resolve();
    await approve(1);
    // The notice of the subagent's end starts a second run in the conversation, and this waits for
    // that one as well.
    await page.ended(2);
    // No second result is added: the one that said "running" is brought up to date in what the
    // person sees.
    const [result] = await results();
    expect(runsIn(result!)).toMatchObject([{ status: "completed", summary: "At last" }]);
    // the words that the model has read stay as they were
    expect(result!.model_text).toContain("is at work");
    // The file came after that run was over, yet it counts on the message that closed the run
    // which started the subagent.
    await expect
      .poll(async () => (await test.storedMessages()).filter(({ content }) => content === "Meanwhile"))
      .toMatchObject([{ diff_summary: { changed: 1 } }]);
    expect((await test.storedMessages()).at(-1)).toMatchObject({ content: "Heard of it." });
  });

  it("that Norvane's end has cut off can be read, and go on with what they know", async () => {
    const { test, page } = await open({
      main: (step, { messages }) => {
        if (!JSON.stringify(messages).includes("Do it again")) return hand("cut: x");
        // The model learns the run's id from the earlier result, where it stands in brackets with
        // its 36 characters, and hands it back to go on with that run.
        const [, id] = /\(([\w-]{36})\)/.exec(JSON.stringify(messages))!;
        return step === 0
          ? [{ call: "agent", input: { resume_agent_id: id, prompt: "cut: y" } }]
          : [{ text: "Done." }];
      },
      // Counts the user messages it is sent: 2 means that the old task "cut: x" came along with
      // the new "cut: y".
      cut: (_step, { messages }) =>
        JSON.stringify(messages).includes("cut: y")
          ? [{ text: `Knows ${messages.filter(({ role }) => role === "user").length} tasks` }]
          : [{ text: "Half an answer" }, "hang"],
    });
    await page.ask.startRun(test.request("Go"));
    await expect.poll(() => started().length).toBe(1);
    const id = String(started()[0]!.subagent_run_id);
    // The half answer must be on disk before the restart, or there would be nothing to recover.
    // Until the file exists the poll sees `false` and tries again.
    await expect
      .poll(() => existsSync(partialOf(id)) && readFileSync(partialOf(id), "utf8"))
      .toContain("Half an answer");
    test.restart();
    // The helpers read `work.page`, so the page of the restarted app has to take the place of the
    // old one.
    work.page = test.openPage();
    // Nothing has been asked of the model since the restart: the run is marked as cancelled by the
    // start alone.
    await expect.poll(async () => (await results()).flatMap(runsIn)).toMatchObject([{ status: "cancelled" }]);
    expect(JSON.stringify(await results())).toContain("was cut off when Norvane ended");
    expect(await read(id)).toMatchObject([{ content: "cut: x" }, { content: "Half an answer" }]);

    await work.page.ask.watchSession(test.sessionId);
    await work.page.ask.startRun(test.request("Do it again"));
    await work.page.ended();
    // The same id as before, so the old run was taken up and no new one made.
    expect(runsIn((await results()).at(-1)!)).toMatchObject([
      { subagentRunId: id, summary: "Knows 2 tasks" },
    ]);
  });
});

/**
 * Where a running subagent's unfinished answer is kept, below the folder of the conversation that
 * started it. It only builds the path; the file need not exist.
 */
function partialOf(subagentRunId: string): string {
  const { dataDir, person, organizationId, sessionId } = work.test;
  const session = join(dataDir, "accounts", person.id, organizationId, "sessions", sessionId);
  return join(session, "subagents", subagentRunId, "partial.json");
}
