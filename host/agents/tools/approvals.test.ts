/*
 * Checks when a tool call needs the person's word, how long that word holds and what happens when
 * things change before it comes. Each test sets the mode and the person's answer in test.state,
 * makes calls, and then looks at their results, at the questions gathered in test.state.asked and
 * often at the disk. A fresh set of test tools starts before each test in the mode "always_ask"
 * and is closed after it; tests about other modes set them first.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { ApprovalDecision } from "#protocol/agent/interactions.ts";
import type { Answer, Interaction, RunRef } from "../contracts.ts";
import { actionsOf, decideAll, startTestTools, type TestTools } from "./testing.ts";
import { NORVANE_ENDS } from "./failure.ts";

let test: TestTools;
beforeEach(async () => {
  test = await startTestTools({ confirmAutomation: async () => undefined });
  test.state.mode = "always_ask";
});
afterEach(() => test.close());

const write = (path: string): [string, object] => ["write_file", { path, contents: "new" }];
/**
 * Hands all calls over as one message and boils each result down to "done" or its kind of error,
 * in the order of the calls.
 */
const outcomes = async (calls: [string, object][]) =>
  (await test.callAll(calls as never)).map((result) => (result.success ? "done" : result.error_kind));
/**
 * Counts actions, not questions: one entry in test.state.asked may hold several actions. The two
 * numbers differ where calls are asked about together.
 */
const asked = () =>
  test.state.asked.flatMap((each) => actionsOf(each).map(({ tool_input }) => tool_input.path));

it("all calls of a message are asked about together, and each gets its own word", async () => {
  test.write("known.txt", "known");
  // The answer leaves out c.txt on purpose. A call without a decision is refused like b.txt, which
  // is why the outcomes end in two denials, while the read in between is done without a question.
  test.state.answer = (request): Answer => ({
    kind: "decisions",
    decisions: actionsOf(request).flatMap<ApprovalDecision>(({ request_id: requestId, tool_input }) => {
      if (tool_input.path === "a.txt") return [{ requestId, outcome: "approve" }];
      return tool_input.path === "b.txt" ? [{ requestId, outcome: "reject", reason: "Keep it" }] : [];
    }),
  });
  const calls: [string, object][] = [
    write("a.txt"),
    ["read_file", { path: "known.txt" }],
    write("b.txt"),
    write("c.txt"),
  ];
  expect(await outcomes(calls)).toEqual(["done", "done", "permission_denied", "permission_denied"]);
  expect(test.state.asked).toHaveLength(1);
  expect(["a.txt", "b.txt", "c.txt"].map((name) => existsSync(join(test.folder, name)))).toEqual([
    true,
    false,
    false,
  ]);
  const failed = test.state.notices.find((notice) => "error_message" in notice);
  expect(failed).toMatchObject({ error_message: "The person did not allow this: Keep it" });
});

it("reading goes on while the person thinks", async () => {
  test.write("known.txt", "known");
  // The promise keeps the question open until the test resolves it. The write comes first in the
  // message, so getting call 2 as the first result shows that the read didn't wait for it.
  const { promise, resolve } = Promise.withResolvers<Answer>();
  test.state.answer = () => promise;
  const run = test.run();
  const calls = [
    { id: "1", name: "write_file", input: { path: "a.txt", contents: "" } },
    { id: "2", name: "read_file", input: { path: "known.txt" } },
  ];
  const running = test.runner.runAll(calls, run)[Symbol.asyncIterator]();
  expect((await running.next()).value.call.id).toBe("2");
  resolve(decideAll("approve")(test.state.asked[0]!));
  expect((await running.next()).value).toMatchObject({ call: { id: "1" }, result: { success: true } });
});

it("a word may hold for the conversation or the workspace, and for no more than was asked", async () => {
  mkdirSync(join(test.base, "other"));
  test.state.answer = decideAll("approve", { scope: "thread" });
  await outcomes([write("a.txt")]);
  await outcomes([write("sub/b.txt")]);
  // The word given for a.txt covers sub/b.txt too, as both are writes within the open folder.
  expect(asked()).toEqual(["a.txt"]);
  // Neither call is covered by that word: one writes outside the folder, the other is a different
  // tool. Both are asked about, which makes three actions in two questions.
  await outcomes([write(join(test.base, "other", "c.txt")), ["delete_file", { path: "a.txt" }]]);
  expect(asked()).toHaveLength(3);

  // Another conversation in the same space. The word for the first conversation doesn't reach it,
  // so d.txt raises the third question; answered with "always", it then covers e.txt in yet
  // another conversation.
  const elsewhere = test.run({ spaceId: "s" }, { session: { ...test.session, sessionId: "another" } });
  test.state.answer = decideAll("approve", { scope: "always" });
  await test.call("write_file", { path: "d.txt", contents: "" }, elsewhere);
  expect(test.state.asked).toHaveLength(3);
  const third = test.run({ spaceId: "s" }, { session: { ...test.session, sessionId: "third" } });
  await test.call("write_file", { path: "e.txt", contents: "" }, third);
  expect(test.state.asked).toHaveLength(3);
  // who forgets the folder takes it back
  await test.grants.forget(test.owner, test.folder);
  // The folder is open again, but the word "always" went with the forgetting, so f.txt raises a
  // fourth question.
  await test.grants.allowFolder(test.owner, test.folder);
  await test.call("write_file", { path: "f.txt", contents: "" }, third);
  expect(test.state.asked).toHaveLength(4);
});

it("a refusal may hold, too", async () => {
  test.state.answer = decideAll("reject", { scope: "thread" });
  await outcomes([write("a.txt")]);
  // The same write is refused a second time while the number of questions stays at one: the
  // refusal itself was remembered.
  expect(await outcomes([write("a.txt")])).toEqual(["permission_denied"]);
  expect(test.state.asked).toHaveLength(1);
});

it("a folder can be opened with the word, but never the home folder", async () => {
  const other = join(test.base, "other");
  mkdirSync(other);
  test.state.mode = "auto";
  // whoever says no to the call has opened nothing
  test.state.answer = decideAll("reject", { addFolder: true });
  await outcomes([write(join(other, "a.txt"))]);
  expect(await test.grants.find(test.owner, other)).toBe(null);
  // Empties the list so that the indices below count from here: 0 is the approved write, 1 the
  // home folder, 2 the shop.
  test.state.asked.length = 0;
  test.state.answer = decideAll("approve", { addFolder: true });
  await outcomes([write(join(other, "a.txt"))]);
  expect(actionsOf(test.state.asked[0])).toMatchObject([
    { addable_folder: other, workspace_zone: "outside", decision_reason: { type: "workspace_out" } },
  ]);
  // The folder was opened along with the first approval, so under "auto" this write needs no
  // question.
  expect(await outcomes([write(join(other, "b.txt"))])).toEqual(["done"]);
  expect(test.state.asked).toHaveLength(1);
  test.state.answer = decideAll("reject");
  await outcomes([["list_directory", { path: "~" }]]);
  expect(actionsOf(test.state.asked[1])[0]).not.toHaveProperty("addable_folder");
  // The file goes to shop/src, but .git lies in shop, so the folder offered is shop as a whole and
  // not the one that holds the file.
  const source = join(test.base, "shop", "src");
  mkdirSync(source, { recursive: true });
  mkdirSync(join(test.base, "shop", ".git"));
  await outcomes([write(join(source, "a.txt"))]);
  expect(actionsOf(test.state.asked[2])).toMatchObject([{ addable_folder: join(test.base, "shop") }]);
});

it("who allows more meanwhile needn't answer any more", async () => {
  // This answer never comes. The calls can end only because the change of mode takes the open
  // question back.
  test.state.answer = () => new Promise(() => {});
  test.write(".gitignore", "*.log");
  test.write("b.log", "kept nowhere");
  const running = outcomes([write("a.txt"), ["delete_file", { path: "b.log" }]]);
  await expect.poll(() => test.state.asked).toHaveLength(1);
  test.state.mode = "auto";
  test.state.answer = decideAll("reject");
  // The new mode and the new answer must be set before this call, which has the open question
  // judged again. Under "auto" the write passes without a word; the deletion is asked about once
  // more, alone, and meets the refusal.
  test.runner.modeChanged(test.session);
  expect(await running).toEqual(["done", "permission_denied"]);
  expect(actionsOf(test.state.asked[1]).map(({ tool_name }) => tool_name)).toEqual(["delete_file"]);
  expect(actionsOf(test.state.asked[1])[0]!.lost_paths).toEqual([join(test.folder, "b.log")]);
});

it("what has changed since the person was asked is asked anew", async () => {
  const outside = join(test.base, "outside.txt");
  writeFileSync(outside, "precious");
  let isFirst = true;
  test.state.answer = (request: Interaction) => {
    if (!isFirst) return decideAll("reject")(request);
    isFirst = false;
    // While the question is open, a.txt becomes a link to a file outside the folder. The approval
    // was for another target, so a second question follows; it is refused, and the outside file
    // keeps its content.
    symlinkSync(outside, join(test.folder, "a.txt"));
    return decideAll("approve")(request);
  };
  expect(await outcomes([write("a.txt")])).toEqual(["permission_denied"]);
  expect(test.state.asked).toHaveLength(2);
  expect(readFileSync(outside, "utf8")).toBe("precious");
});

it("nobody is asked about a change that can't be made", async () => {
  test.write("a.txt", "one");
  test.state.answer = decideAll("approve");
  const run = test.run();
  const edit = (old_string: string): [string, Record<string, unknown>] => [
    "edit_file",
    { path: "a.txt", old_string, new_string: "two" },
  ];
  const failure = async (old_string: string) => {
    const result = await test.call(...edit(old_string), run);
    return result.success ? "done" : result.error.message;
  };
  expect(await failure("one")).toBe("Read the file before you change it.");
  expect(test.state.asked).toEqual([]);
  // what a call needs may come from one ahead of it
  const both = await test.callAll([["read_file", { path: "a.txt" }], edit("one")], run);
  // The read stands ahead of the edit in the same message, so the edit passes the check that
  // failed above and is the one change the person is asked about.
  expect(both).toMatchObject([{ success: true }, { success: true }]);
  // The file now holds "two", so "three" can't be found. The count stays at one, which shows that
  // this failed before any question.
  expect(await failure("three")).toContain("doesn't stand in the file");
  expect(test.state.asked).toHaveLength(1);
});

it("a change of some words is still made when the person has written elsewhere in the file meanwhile", async () => {
  const file = join(test.folder, "a.txt");
  test.write("a.txt", "one\ntwo\n");
  const run = test.run();
  await test.call("read_file", { path: "a.txt" }, run);
  test.state.answer = (request) => {
    // Plays the person who adds a line while the question is open. The edit replaces "one" in the
    // file as it is now, so the added line survives.
    writeFileSync(file, "one\ntwo\nthe person's\n");
    return decideAll("approve")(request);
  };
  const edit = { path: "a.txt", old_string: "one", new_string: "1" };
  expect(await test.call("edit_file", edit, run)).toMatchObject({ success: true });
  expect(readFileSync(file, "utf8")).toBe("1\ntwo\nthe person's\n");
  // the agent doesn't know these lines, and takes nothing else for them
  const write = await test.call("write_file", { path: "a.txt", contents: "new" }, run);
  expect(write).toMatchObject({ error_kind: "tool_stale_read" });
});

// Each row holds a tool, an input that can't succeed and a part of the message expected. The mode
// asks about changes, so a check that came too late would leave an entry in test.state.asked.
it.each([
  ["delete_file", { path: "gone.txt" }, "There is no such file"],
  ["run_terminal_command", { command: "make", cwd: "gone" }, "There is no folder"],
  ["import_resource", { path: "gone.md" }, "There is no such file"],
  ["create_automation", { name: "a", instructions: "b", once_at: "2020-01-01" }, "has passed"],
  ["create_automation", { name: "a", instructions: "b", cron: "often" }, "no time"],
  ["create_nimlet", { name: "a", sites: ["*"] }, "is no site"],
])("nobody is asked about %s %o", async (tool, input, words) => {
  const run = test.run({ agentId: "agent", spaceId: "space" });
  const result = await test.call(tool, input, run);
  expect(result).toMatchObject({ error: { message: expect.stringContaining(words) } });
  expect(test.state.asked).toEqual([]);
});

it("who writes over a file is shown to do so, without what is secret in it", async () => {
  // Reads first, as a file that exists can't be overwritten unread. Questions pile up over the
  // four cases, hence the last write is the one looked at.
  const asks = async (path: string, content: string | Buffer) => {
    test.write(path, content);
    await test.callAll([
      ["read_file", { path }],
      ["write_file", { path, contents: "" }],
    ]);
    return test.state.asked.flatMap(actionsOf).findLast(({ tool_name }) => tool_name === "write_file")
      ?.replaces;
  };
  // Eight bytes are two words of three letters and two line ends; the closing line end doesn't
  // begin a third line.
  expect(await asks("diary.md", "one\ntwo\n")).toEqual({ bytes: 8, lines: 2, text: "one\ntwo\n" });
  // The size and the number of lines are told, but the text is left out because the file holds a
  // secret.
  expect(await asks(".env", "KEY=secret")).toEqual({ bytes: 10, lines: 1 });
  // The zero byte marks this as no text, so neither lines nor text are given.
  expect(await asks("picture.bin", Buffer.from([1, 0, 2]))).toEqual({ bytes: 3 });
  // Too long to be shown: the lines are still counted, the text is left out.
  expect(await asks("long.txt", "x".repeat(100_000))).toEqual({ bytes: 100_000, lines: 1 });
});

it("what others run by themselves is changed only with a word, also where files are free", async () => {
  test.state.mode = "auto";
  test.state.answer = decideAll("approve", { scope: "thread" });
  // package.json comes twice, but the word given the first time holds for the conversation.
  // src/index.ts is an ordinary file and passes under "auto", so two of the four writes are asked
  // about.
  const paths = [".vscode/tasks.json", "package.json", "src/index.ts", "package.json"];
  for (const path of paths) {
    await test.call("read_file", { path });
    await outcomes([write(path)]);
  }
  expect(asked()).toEqual([".vscode/tasks.json", "package.json"]);
});

it.each([
  ["the person", undefined, "Stopped by the user."],
  ["the end of Norvane", NORVANE_ENDS, "Norvane ended before this was run."],
])("a run that is stopped by %s answers every call, and says so", async (_who, reason, message) => {
  const stop = new AbortController();
  test.state.answer = () => new Promise(() => {});
  const running = test.callAll(
    [write("a.txt"), write("b.txt")] as never,
    test.run({}, { signal: stop.signal }),
  );
  // Waits until the question is open; otherwise the stop could come before the calls had got that
  // far. An undefined reason makes abort use its default error, which here reads as a stop by the
  // person.
  await expect.poll(() => test.state.asked).toHaveLength(1);
  stop.abort(reason);
  expect(await running).toMatchObject([{ error: { message } }, { error: { message } }]);
});

it("words from a widget or another device never have full access, nor has whoever works for them", async () => {
  test.state.mode = "full_access";
  test.state.answer = decideAll("approve");
  const outside = write(join(test.base, "other", "a.txt"));
  const sent = test.run({ triggeredBy: "widget" });
  // A subagent whose parent run was started by a widget. Its own options say nothing of that, so
  // the origin has to be found through the parent.
  const child = { id: "c", label: "", callId: "", depth: 1, parent: sent } as never;
  const askedFor = async (run: RunRef) => {
    await test.callAll([outside] as never, run);
    // Takes the questions out of the list while counting them, so each number stands for one run
    // alone.
    return test.state.asked.splice(0).length;
  };
  test.state.messages = [
    { id: "m", role: "user", created_at: "", metadata: { triggered_by: "widget" } },
    { id: "n", role: "user", created_at: "", metadata: { triggered_by: "push-notification" } },
  ];
  expect(await askedFor(test.run({ triggeredBy: "push-notification" }))).toBe(1);
  expect(await askedFor(test.run({ isFromElsewhere: true }))).toBe(1);
  // The plain run has full access and is asked nothing, although the messages set above include
  // some from elsewhere. The widget's run and its subagent are asked once each.
  expect([await askedFor(test.run()), await askedFor(sent), await askedFor(test.run({}, { child }))]).toEqual(
    [0, 1, 1],
  );
});
