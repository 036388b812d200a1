/*
 * Has a scripted agent change files by shell commands, then takes its turns back, undoes that or
 * forks the conversation through a page's calls, and compares the files and stored messages.
 * `open` comes first in each test, as it fills the shared `test` and `work` that the other helpers
 * read. Then `say` gives the id of a message, `preview` the revision for it, and `rewind` sends
 * both back. A turn of `say` stores four messages, on which the expected counts build.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  type StatsFs,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import promises from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import type { RewindPreview, TimelineAnswer } from "#protocol/agent/timeline.ts";
import type { RunOptions } from "#protocol/agent/operations.ts";
import { CHAT, type RewindRequest } from "#protocol/api/chat.ts";
import { SPACE_CHECKPOINT } from "#protocol/api/checkpoint.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { type Script, textOf } from "../../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../../tests/startEngine.ts";
import { startWork } from "../../../tests/startWork.ts";
import { createCheckpoints } from "../../checkpoints/checkpoints.ts";
import { sessionFolder } from "../sessionFolder.ts";

/** Has the disk say that it has no more room than this, until the test ends. */
function fillDisk(free: number) {
  // Room is free blocks times their size, so with blocks of one byte `free` is a number of bytes.
  const told = vi.spyOn(promises, "statfs").mockResolvedValue({ bavail: free, bsize: 1 } as StatsFs);
  // Modules that import `statfs` by name have a binding of their own, which follows the patched
  // object only after this call. The same holds once the mock is restored.
  syncBuiltinESMExports();
  onTestFinished(() => {
    told.mockRestore();
    syncBuiltinESMExports();
  });
}

let test: TestEngine;
let work: Awaited<ReturnType<typeof startWork>>;
afterEach(() => test.close());

/** Runs the command that the person's message names. */
const obey: Script = ({ messages }) => {
  const last = messages.at(-1)!;
  // Takes the rest of one line, so "run: rm c.txt" gives "rm c.txt" and a command can't span
  // lines. When the model is asked again after the command, nothing matches, and "Done." ends the
  // turn.
  const command = /^run: (.*)$/m.exec(textOf(last.content))?.[1];
  return last.role === "user" && command
    ? [{ call: "run_terminal_command", input: { command } }]
    : [{ text: "Done." }];
};

async function open(files: Record<string, string>) {
  work = await startWork(obey, files);
  test = work.test;
  return {
    // Null stands for a missing file, which keeps it apart from an empty one.
    read: (name: string) => {
      const file = join(work.workingDir, name);
      return existsSync(file) ? readFileSync(file, "utf8") : null;
    },
    // Writes past the agent, as the person does in another program.
    save: (name: string, text: string) => writeFileSync(join(work.workingDir, name), text),
  };
}

/**
 * Can be replaced, because `crashAt` goes on with a new page after its restart; a hook sets it
 * back after each test.
 */
let page = () => work.page;

/** Sends a message, and answers its id. */
async function say(command: string, options: Partial<RunOptions> = {}): Promise<string> {
  // The page still holds what earlier turns sent, so both counts are taken before the run starts.
  // After one finished turn `before` is 1, and the second end is awaited.
  const before = page().terminals().length;
  const asked = page().payloadsOf("approval_requested").length;
  const request = test.request(`run: ${command}`, { workingDir: work.workingDir, ...options });
  await page().ask.startRun(request);
  // The run waits for this approval, so awaiting its end first would hang.
  await work.approve(asked + 1);
  await page().ended(before + 1);
  // its end is still being kept
  await test.engine.find(test.sessionId)!.atRest(async () => undefined);
  // Rewinds name the message by this same id.
  return request.options.clientMessageId;
}

/**
 * A function, since `test` is another one in each test and isn't set before `open`.
 */
const at = () => ({ sessionId: test.sessionId, organizationId: test.organizationId });
const ok = <Data>(answer: TimelineAnswer<Data>) => {
  if (!answer.success) throw new Error(`${answer.code}: ${answer.error}`);
  return answer;
};
/**
 * With "before" the message itself goes, too: going back to the first one leaves no messages.
 */
const preview = async (messageId: string) =>
  ok(await page().ask.previewRewind({ ...at(), messageId, keep: "before" }));
/**
 * Answers without `ok`, so that tests can compare refusals. `more` is spread last and can replace
 * any of the defaults.
 */
const rewind = ({ revision }: RewindPreview, messageId: string, more: object = {}) =>
  page().ask.rewindSession({
    ...at(),
    messageId,
    keep: "before",
    revision,
    leave: [],
    filesToo: true,
    reason: "",
    ...more,
  });
/** What stands in the file, and how many messages there are. */
const state = async (name: string) => [
  readFileSync(join(work.workingDir, name), "utf8"),
  (await test.storedMessages()).length,
];

it("who has signed out and in again still sees what a turn did to files, and takes it back", async () => {
  const { read } = await open({ "a.txt": "a" });
  const target = await say("echo agent > a.txt");
  const { person, organizationId } = test;
  // Has to lie between the turn and both questions, or they would say nothing about an account
  // that was signed out meanwhile.
  await page().ask.resetAccountSync({ userId: person.id, organizationId });
  // `echo` ends its line and the "a" given to `open` has no such end, so the contents also tell
  // who wrote them.
  expect(await page().ask.readTurnChanges({ ...at(), messageId: target })).toMatchObject([
    { before: "a", after: "agent\n" },
  ]);
  ok(await rewind(await preview(target), target));
  expect(read("a.txt")).toBe("a");
});

it("what an agent did in a folder that was renamed since goes back at its new place", async () => {
  await open({ "a.txt": "a" });
  const target = await say("echo agent > a.txt");
  const [from, to] = [work.workingDir, `${work.workingDir} renamed`];
  renameSync(from, to);
  const wrong = `${work.workingDir} of another workspace`;
  mkdirSync(wrong);
  await work.allow(to);
  await work.allow(wrong);
  const { organizationId, person, workspace } = test;
  const place = { organization_id: organizationId, device_id: workspace.device_id!, name: "Other" };
  const other = { ...place, working_dir: wrong, working_dir_type: "mixed" as const };
  // The other workspace must have its folder before anybody follows there: the folder exists and
  // is allowed, so the conflict can only come from its being taken.
  await test.requests.call(person.id, WORKSPACE.CREATE, { method: "POST", body: other });
  const follow = (folder: string) =>
    page().ask.followFolder({ organizationId, workspaceId: workspace.id, from, to: folder, type: "mixed" });
  expect(await follow(wrong)).toMatchObject({ success: false, code: "WORKING_DIR_CONFLICT" });
  ok(await follow(to));
  const seen = await preview(target);
  // The turn ran under the old name, yet its file is told and restored under the new one.
  expect(seen.files).toMatchObject([{ path: join(to, "a.txt"), change: "restored" }]);
  ok(await rewind(seen, target));
  expect(readFileSync(join(to, "a.txt"), "utf8")).toBe("a");
});

it("takes back words and files, never what the person has changed, and undoes it all", async () => {
  const { read, save } = await open({ "a.txt": "a", "b.txt": "b", "c.txt": "c", ".gitignore": "" });
  // This turn lies before the target, so its file and its four messages have to outlast the
  // rewind.
  await say("echo first > first.txt");
  // `tee` writes three files and its output a fourth, so a.txt, b.txt, new.txt and folder.txt all
  // hold "agent\n", while c.txt is gone.
  const target = await say("echo agent | tee a.txt b.txt new.txt > folder.txt; rm c.txt");
  // Saved after the target's turn, so b.txt no longer holds what the agent left there.
  save("b.txt", "the person's");
  const last = await say("mkdir deep; mv new.txt deep/moved.txt; echo again > a.txt");

  const seen = await preview(target);
  const root = work.workingDir;
  // `reason` goes before `change`, so a file that will be left shows why. new.txt is missing from
  // the list, since it exists neither before the target nor now; what became of it is
  // deep/moved.txt.
  expect(Object.fromEntries(seen.files.map(({ path, change, reason }) => [path, reason ?? change]))).toEqual({
    [join(root, "a.txt")]: "restored",
    [join(root, "b.txt")]: "changed_since",
    [join(root, "c.txt")]: "created",
    [join(root, "folder.txt")]: "removed",
    [join(root, "deep/moved.txt")]: "removed",
  });
  const change = {
    ...at(),
    messageId: target,
    keep: "before" as const,
    folder: root,
    path: join(root, "a.txt"),
  };
  // Here `before` is what the file holds now and `after` what the rewind would make of it, so the
  // order is the reverse of the turn's own.
  expect(await page().ask.readFileChange(change)).toMatchObject({ before: "again\n", after: "a" });
  const moved = await page().ask.readTurnChanges({ ...at(), messageId: last });
  expect(moved.map(({ path, from }) => [path, from])).toEqual([
    [join(root, "a.txt"), undefined],
    [join(root, "deep/moved.txt"), join(root, "new.txt")],
  ]);
  const summary = (await test.storedMessages()).findLast(({ diff_summary }) => diff_summary)!.diff_summary!;
  // The last turn changed two files: in a.txt "agent" became "again", one line out and one in, and
  // the move adds no lines.
  expect(summary).toMatchObject({ changed: 2, insertions: 1, deletions: 1 });
  const turn = await page().ask.readTurnChanges({ ...at(), messageId: target });
  expect(turn.find(({ path }) => path.endsWith("c.txt"))).toMatchObject({
    before: "c",
    after: null,
    isHeld: true,
  });

  const done = ok(await rewind(seen, target));
  // Of the five files in the preview b.txt is left; the other four count as restored, also those
  // that are removed.
  expect(done.rewind).toMatchObject({
    restored: 4,
    left: [{ path: join(root, "b.txt") }],
    messages_removed: 4,
  });
  const files = ["a.txt", "b.txt", "c.txt", "folder.txt", "first.txt"];
  expect(files.map(read)).toEqual(["a", "the person's", "c", null, "first\n"]);
  // The command made this folder, so it must not stay behind empty when its only file goes.
  expect(existsSync(join(root, "deep"))).toBe(false);
  expect(await test.storedMessages()).toHaveLength(4);
  expect(page().payloadsOf("rollback").at(-1)!.message_ids).toContain(target);

  // Changed after the rewind, so now the undoing has to leave a.txt, just as the rewind left
  // b.txt.
  save("a.txt", "better");
  const undone = ok(await page().ask.undoRewind({ ...at(), rewindId: done.rewind.id }));
  expect(undone.left).toEqual([{ path: join(root, "a.txt"), reason: "changed_since" }]);
  // Apart from a.txt this is how things stood before the rewind: c.txt is gone again, and the
  // moved file is back in its folder.
  expect([...files, "deep/moved.txt"].map(read)).toEqual([
    "better",
    "the person's",
    null,
    "agent\n",
    "first\n",
    "agent\n",
  ]);
  expect(await test.storedMessages()).toHaveLength(12);
});

it("takes an agent's lines out of a file in which the person writes, too, and puts them back", async () => {
  const { read, save } = await open({ "a.txt": "one\ntwo\nthree\n" });
  const target = await say("sed -i s/one/ONE/ a.txt");
  // The person adds a fourth line and doesn't touch the agent's first one. So the rewind can turn
  // "ONE" back into "one" and keep the rest, and needn't leave the whole file as it does when the
  // person has replaced everything.
  const mixed = "ONE\ntwo\nthree\nthe person's\n";
  save("a.txt", mixed);
  const seen = await preview(target);
  expect(seen.files).toMatchObject([{ change: "restored", isPartly: true }]);
  const file = { folder: work.workingDir, path: join(work.workingDir, "a.txt") };
  const change = { ...at(), ...file, messageId: target, keep: "before" as const };
  const after = "one\ntwo\nthree\nthe person's\n";
  expect(await page().ask.readFileChange(change)).toMatchObject({ before: mixed, after });
  const done = ok(await rewind(seen, target));
  expect([done.rewind.left, read("a.txt")]).toEqual([[], after]);
  ok(await page().ask.undoRewind({ ...at(), rewindId: done.rewind.id }));
  expect(read("a.txt")).toBe(mixed);
});

it("a file that comes back below unsaved words goes again when that is undone", async () => {
  const { read } = await open({ "a.txt": "one" });
  const target = await say("mv a.txt b.txt");
  // Nothing lies at a.txt on disk when the rewind starts, so the unsaved words don't keep it from
  // coming back.
  const unsaved = [join(work.workingDir, "a.txt")];
  const done = ok(await rewind(await preview(target), target, { unsaved }));
  expect([read("a.txt"), read("b.txt")]).toEqual(["one", null]);
  // The path is still unsaved, but the file there came from the rewind itself, so undoing may
  // remove it and leaves nothing out.
  const undone = ok(await page().ask.undoRewind({ ...at(), rewindId: done.rewind.id, unsaved }));
  expect([undone.left, read("a.txt"), read("b.txt")]).toEqual([[], null, "one"]);
});

it("keeps what the person saved in another program while a command ran, for as long as they like", async () => {
  // The loop holds the command open until the test creates `go`. What the test saves meanwhile
  // falls between the states before and after the command, just like the agent's own changes.
  const script = "touch begun; until [ -e go ]; do sleep 0.05; done; echo agent > a.txt";
  const { read, save } = await open({ "notes.txt": "notes", "a.txt": "a", "run.sh": script });
  const { person, workspace, dataDir } = test;
  const place = { workspaceId: workspace.id };
  // Not awaited yet, because `say` ends with the run and the run waits for `go`.
  const saying = say("sh run.sh", place);
  // Turns from null to empty once the command runs; a save before that wouldn't fall within it.
  await expect.poll(() => read("begun")).toBe("");
  save("notes.txt", "an hour's work");
  save("go", "");
  const target = await saying;
  const seen = await preview(target);
  // The change is listed with the agent's, but marked as perhaps the person's.
  expect(seen.files.find(({ path }) => path.endsWith("notes.txt"))).toMatchObject({ mayBeOwn: true });
  ok(await rewind(seen, target));
  // The notes go back all the same, which is why the rewind must have kept them elsewhere.
  expect(["notes.txt", "a.txt"].map(read)).toEqual(["notes", "a"]);

  await say("echo on > b.txt", place);
  await say("echo more > b.txt", { ...place, triggeredBy: "continuation" });
  const list = SPACE_CHECKPOINT.LIST(workspace.id);
  const { data } = await test.requests.call(person.id, list, { method: "GET" });
  const asked = data.flatMap(({ user_prompt }) => user_prompt ?? []);
  // The newest comes first. The continuation shows the words of the message that it continues, not
  // its own "echo more", and checkpoints without a prompt were dropped above.
  expect(asked).toEqual(["run: echo on > b.txt", "run: echo on > b.txt", "run: sh run.sh"]);
  // The rewind's own checkpoint holds the files as they were before it, so the person's notes can
  // still be fetched from there.
  const kept = data.find(({ trigger }) => trigger === "rewind")!;
  const { restore } = createCheckpoints(join(dataDir, "data", "checkpoints"), join(dataDir, "data"));
  await restore(kept.file_checkpoint_folder!, kept.file_checkpoint_hash!, ["notes.txt"]);
  expect(read("notes.txt")).toBe("an hour's work");
});

it("files that no state holds aren't taken for new once a command has moved them or changed what is ignored", async () => {
  const { read } = await open({ "a.db": "a", "b.db": "b", ".gitignore": "*.db\n" });
  await say("touch earlier.txt");
  // The move gives a.db a name that isn't ignored, and the new .gitignore uncovers b.db, so both
  // look as new as new.txt. Only new.txt really is, and removing the others would lose files of
  // which there is no copy.
  const target = await say("mv a.db a.txt; echo > .gitignore; echo new > new.txt");
  ok(await rewind(await preview(target), target));
  expect(["a.txt", "b.db", ".gitignore", "new.txt"].map(read)).toEqual(["a", "b", "*.db\n", null]);
});

it("takes back files also where the disk has little room left", async () => {
  const { read } = await open({ "a.txt": "a" });
  // `seq 10000` gives 48,894 bytes, so the two files have 97,788 together, just less than the
  // 100,000 that are free later.
  const target = await say("seq 10000 | tee a.txt > new.txt");
  const seen = await preview(target);
  // Set after the turn and the preview, so only the rewind meets the small disk.
  fillDisk(100_000);
  expect(ok(await rewind(seen, target)).rewind).toMatchObject({ restored: 2, left: [] });
  expect([read("a.txt"), read("new.txt")]).toEqual(["a", null]);
});

it("goes back again further, over what was already taken back", async () => {
  const { read } = await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  const second = await say("echo 2 > a.txt");
  ok(await rewind(await preview(second), second));
  expect(read("a.txt")).toBe("1\n");
  await say("echo 3 > a.txt");
  // a.txt holds "3\n" by now. The way back leads over the second turn, which is already gone, and
  // over its rewind, to the "0" from before the first turn.
  ok(await rewind(await preview(first), first));
  expect(read("a.txt")).toBe("0");
});

it("refuses what the person has not seen so, and changes nothing", async () => {
  const { read } = await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  const seen = await preview(first);
  // Comes after the preview, so the revision in `seen` is outdated and the file must keep its
  // "2\n".
  await say("echo 2 > a.txt");
  expect(await rewind(seen, first)).toMatchObject({ success: false, code: "PREVIEW_STALE" });
  expect(read("a.txt")).toBe("2\n");
  const unsaved = [join(work.workingDir, "a.txt")];
  // This preview is current, so the rewind succeeds, but a.txt exists and has unsaved words, so it
  // alone is left.
  const again = ok(await rewind(await preview(first), first, { unsaved }));
  expect(again.rewind.left).toMatchObject([{ reason: "changed_since" }]);
  expect(read("a.txt")).toBe("2\n");
});

it("this computer follows a rewind on another device once somebody looks", async () => {
  await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  const { revision } = await preview(first);
  const body = { id: crypto.randomUUID(), target_message_id: first, keep: "before" as const, revision };
  const rest = { leave: [], records_too: false, reason: "", restored: 0, left: [] };
  // Goes straight to the backend, as from another device, so this host doesn't hear of it through
  // its own rewind.
  await test.requests.call(test.person.id, CHAT.REWIND(test.sessionId), {
    method: "POST",
    body: { ...body, ...rest },
  });
  // Without `isLevel` the host answers with the four messages that it still holds; with it, it has
  // caught up with the backend first.
  expect((await page().ask.readTranscript(at())).messages).toHaveLength(4);
  expect((await page().ask.readTranscript({ ...at(), isLevel: true })).messages).toEqual([]);
});

it("writes nothing through a folder that has become a link", async () => {
  const { read } = await open({ "a.txt": "0" });
  const inside = join(work.workingDir, "inside");
  mkdirSync(inside);
  writeFileSync(join(inside, "b.txt"), "before");
  const first = await say("echo 1 > inside/b.txt");
  const elsewhere = join(test.dataDir, "elsewhere");
  renameSync(inside, elsewhere);
  // The old path now leads out of the working folder. The file still holds what the agent wrote,
  // so the link is the only cause for leaving it.
  symlinkSync(elsewhere, inside);
  const done = ok(await rewind(await preview(first), first));
  expect(done.rewind).toMatchObject({ restored: 0, left: [{ reason: "changed_since" }] });
  expect(read("inside/b.txt")).toBe("1\n");
});

/** Goes on as if Norvane had ended at this moment: nothing that it does afterwards counts. */
async function crashAt(
  moment: "before" | "after",
  path: (sessionId: string) => string,
  go: () => Promise<unknown>,
) {
  // The real call, taken before the spy replaces it; otherwise the spy would call itself.
  const call = test.requests.call.bind(test.requests);
  const crashed = Promise.withResolvers<void>();
  const spy = vi.spyOn(test.requests, "call").mockImplementation(async (userId, endpoint, options) => {
    // Only the request that decides is cut off; reads of the same path and all other calls go
    // through.
    if (String(endpoint) !== path(test.sessionId) || options.method === "GET")
      return call(userId, endpoint, options as never);
    // With "after" the backend does its work and just the answer is lost.
    if (moment === "after") await call(userId, endpoint, options as never);
    crashed.resolve();
    // Never settles, so the interrupted rewind can neither put files back nor remove its note.
    return new Promise(() => undefined);
  });
  void go();
  await crashed.promise;
  // Restored before the restart, as the new engine has to reach the backend to learn how the
  // request went.
  spy.mockRestore();
  test.restart();
  const opened = test.openPage();
  page = () => opened;
  await opened.ask.watchSession(test.sessionId);
  const session = { userId: test.person.id, organizationId: test.organizationId, sessionId: test.sessionId };
  await test.engine.open(session);
  // Repeats the file name from note.ts: if it changed only there, the check below would pass
  // without checking anything.
  const note = join(sessionFolder(join(test.dataDir, "accounts"), session), "rewind.json");
  expect(existsSync(note)).toBe(false);
}
afterEach(() => void (page = () => work.page));

// The rows give the text of a.txt and the number of messages. If the backend never got the
// request, the file goes forward to "1\n" and four messages stay; if it did, "0" stands and no
// message is left.
it.each([
  ["before", "1\n", 4],
  ["after", "0", 0],
] as const)("a crash %s the backend knows of it leaves all or nothing", async (moment, text, count) => {
  await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  const seen = await preview(first);
  const half = join(work.workingDir, ".norvane-1.tmp");
  writeFileSync(half, "half a fi");
  // Dated to 1970, so the half file can't pass for one that is being written just now.
  utimesSync(half, 0, 0);
  await crashAt(moment, CHAT.REWIND, () => rewind(seen, first));
  expect(await state("a.txt")).toEqual([text, count]);
  expect(existsSync(half)).toBe(false);
});

// The reverse of the rows above: without the request the rewind stands, with it the turn is back.
it.each([
  ["before", "0", 0],
  ["after", "1\n", 4],
] as const)("a crash %s the backend knows of the undoing, too", async (moment, text, count) => {
  await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  const { rewind: done } = ok(await rewind(await preview(first), first));
  // Holds the rewind's id, so it can be made only once the first rewind is done.
  const path = (sessionId: string) => CHAT.UNDO_REWIND(sessionId, done.id);
  await crashAt(moment, path, () => page().ask.undoRewind({ ...at(), rewindId: done.id }));
  expect(await state("a.txt")).toEqual([text, count]);
});

it("a refusal of the backend puts the files forward again", async () => {
  const { read } = await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  const seen = await preview(first);
  const call = test.requests.call.bind(test.requests);
  vi.spyOn(test.requests, "call").mockImplementation(async (userId, endpoint, options) => {
    const isRewind = String(endpoint) === CHAT.REWIND(test.sessionId) && options.method === "POST";
    const { body } = options as unknown as { body: RewindRequest };
    // The host gets the true revision and goes ahead; only the backend sees another one. So the
    // refusal comes when files have already changed.
    const changed = isRewind ? { ...options, body: { ...body, revision: 0 } } : options;
    // Files go first: a.txt is already back when the request leaves.
    if (isRewind) expect(read("a.txt")).toBe("0");
    return call(userId, endpoint, changed as never);
  });
  expect(await rewind(seen, first)).toMatchObject({ success: false, code: "PREVIEW_STALE" });
  expect(read("a.txt")).toBe("1\n");
  vi.restoreAllMocks();
});

it("a fork has the words and what the agent had noted, and its files stay the first one's", async () => {
  await open({ "a.txt": "0" });
  const first = await say("echo 1 > a.txt");
  // Names no message, so the whole conversation is copied.
  const source = { sessionId: test.sessionId, organizationId: test.organizationId };
  const { session } = ok(await page().ask.forkLocalSession(source));
  const place = { sessionId: session.id, organizationId: test.organizationId };
  // Messages keep their ids in the fork, so `first` names the copy, too.
  const seen = ok(await page().ask.previewRewind({ ...place, messageId: first, keep: "before" }));
  // All four messages could go but no file would, although the fork can still tell what the turn
  // did to a.txt.
  expect(seen).toMatchObject({ messages: 4, files: [], hasCopied: true });
  expect(await page().ask.readTurnChanges({ ...place, messageId: first })).toMatchObject([
    { before: "0", after: "1\n" },
  ]);
});
