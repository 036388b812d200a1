/*
 * Drives createTerminals with real shells and plays the windows that show them. Before each test a
 * host starts on a fresh temporary folder, which is at once its storage, the shells' home and the
 * folder they begin in. Output reaches a window in two ways, in the answer to attach and then
 * through the page's entry in a shared map, and the window joins both into one text. Shells answer
 * in their own time, so the tests poll for words, statuses or files instead of sleeping.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TerminalAttached, TerminalAttachRequest, TerminalOutput } from "#protocol/host/pty.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";
import { createTerminals } from "./terminals.ts";

let folder: string;
/**
 * Read anew at each request, so a test changes the signed-in person by assigning to it.
 */
let account: string;
let terminals: ReturnType<typeof startHost>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "terminals-"));
  account = "ann";
  terminals = startHost();
});
afterEach(async () => {
  // Closing writes terminals below the folder, so it has to be over before the folder goes.
  await terminals.close();
  rmSync(folder, { recursive: true, force: true });
});

const heard = new Map<Page, (channel: string, payload: never) => void>();

function startHost(shell = "/bin/bash") {
  const pages = {
    emit: () => undefined,
    // Output finds its window by the page object itself. Events to all pages are dropped above,
    // which is why the tests ask for statuses.
    emitTo: (page: Page, channel: string, payload: never) => heard.get(page)?.(channel, payload),
  } as unknown as ConnectedPages;
  return createTerminals({
    accounts: folder,
    pages,
    accountId: async () => account,
    environment: async () => ({ PATH: process.env.PATH!, SHELL: shell, PS1: "$ ", HOME: folder }),
  });
}

/** A window that draws what it gets, as fast as it is told to. */
function openWindow({ draws = true } = {}) {
  const gone = new AbortController();
  const page: Page = { signal: gone.signal, unsentBytes: 0 };
  const pty = terminals.operationsFor(page);
  const window = {
    pty,
    text: "",
    position: 0,
    exitCode: undefined as number | undefined,
    usedElsewhere: 0,
    close: () => gone.abort(),
    // Does what a window must with the answer: a continued one only adds the output to its text,
    // any other begins again from the snapshot. Refusals are thrown, so that a test can't overlook
    // them.
    async attach(more: Partial<TerminalAttachRequest> = {}): Promise<TerminalAttached> {
      const answer = await pty.attach({ sessionId: "t1", cols: 80, rows: 24, cwd: folder, ...more });
      if (!answer.success) throw new Error(answer.error);
      if (!answer.isContinued) window.text = answer.snapshot?.ansiOutput ?? "";
      window.text += answer.output;
      window.position = answer.position;
      return answer;
    },
    // says only the end of the text: to repeat millions of letters at each look takes longer than the looks are apart
    sees: (words: string | RegExp) =>
      vi.waitFor(() => {
        if (window.text.search(words) < 0) throw new Error(`No ${words} in …${window.text.slice(-500)}`);
      }),
  };
  heard.set(page, (channel, payload) => {
    if (channel === "pty:onExit") window.exitCode = (payload as { exitCode: number }).exitCode;
    if (channel === "pty:onUsedElsewhere") window.usedElsewhere++;
    if (channel !== "pty:onOutput") return;
    const { data, position } = payload as TerminalOutput;
    window.text += data;
    window.position = position;
    // Tells the host how far the window has drawn. Without draws nothing is acknowledged, unless a
    // test does so itself.
    if (draws) void pty.taken("t1", position);
  });
  return window;
}

test("a shell begins in its folder, a reloaded window goes on where it was, and a new one sees all of it", async () => {
  const window = openWindow();
  expect(await window.attach()).toMatchObject({ isNew: true, isRunning: true, cwd: folder });
  // The terminal echoes what is typed, with the sum still in it; only the command's own output
  // holds "one-2". So the wait below can't end on the echo, and the other tests do likewise.
  await window.pty.write("t1", "pwd; echo one-$((1+1))\r");
  await window.sees("one-2");
  expect(window.text).toContain(folder);

  await window.pty.detach("t1");
  // The window hears nothing after its detach, so this position lies before "two-4" and after
  // "one-2".
  const seen = window.position;
  await openWindow().attach();
  const other = openWindow();
  await other.attach();
  await other.pty.write("t1", "echo two-$((2+2))\r");
  await other.sees("two-4");
  expect(other.text).toContain("one-2");
  expect(window.text).not.toContain("two-4");

  const answer = await window.attach({ position: seen });
  expect(answer).toMatchObject({ isNew: false, isContinued: true });
  expect(answer.output).toContain("two-4");
  expect(answer.output).not.toContain("one-2");
});

test("a flood waits for the window, whose Ctrl+C ends it at once, and leaves only its end", async () => {
  const slow = openWindow({ draws: false });
  await slow.attach();
  // Leaves the prompt and whatever came before the flood out of the measure.
  const begin = slow.position;
  await slow.pty.write("t1", "yes flood; echo after\r");
  await vi.waitFor(() => expect(slow.position - begin).toBeGreaterThan(100_000));
  await slow.pty.write("t1", "\x03");
  // Acknowledges all that has come, so that output held back for this window can go on.
  await slow.pty.taken("t1", slow.position);
  // what was under way, and no more than that
  expect(slow.position - begin).toBeLessThan(400_000);

  const late = openWindow();
  await late.attach();
  await late.pty.write("t1", "head -c 3000000 /dev/zero | tr '\\0' x; echo; echo done-$((3+3))\r");
  await late.sees("done-6");
  const { output, snapshot } = await openWindow().attach();
  expect(snapshot).toBeUndefined();
  // Over 3,000,000 letters were printed; a new window gets less than 1,200,000 of them, and the
  // end is among them.
  expect(output.length).toBeLessThan(1_200_000);
  expect(output).toContain("done-6");
});

test("a window that has closed holds up no program", async () => {
  const closed = openWindow({ draws: false });
  await closed.attach();
  // The shell gets to touch only when the pipeline has written everything, so the file shows that
  // the output was no longer held up.
  await closed.pty.write("t1", "head -c 3000000 /dev/zero | tr '\\0' x; touch done\r");
  await vi.waitFor(() => expect(closed.position).toBeGreaterThan(100_000));
  closed.close();
  await vi.waitFor(() => expect(readdirSync(folder)).toContain("done"));
});

test("a paste into a program that doesn't read holds up nobody, and Ctrl+C ends the program and the paste", async () => {
  const window = openWindow();
  await window.attach();
  await window.pty.write("t1", "sleep 10\r");
  // Typed before sleep runs, the paste would go to the shell as commands.
  await vi.waitFor(async () => {
    expect((await window.pty.getPaneStatuses()).statuses).toEqual({ t1: "running" });
  });
  // 100 pieces of 300 lines with 13 letters each make 390,000 letters that sleep never reads.
  for (let piece = 0; piece < 100; piece++) await window.pty.write("t1", "pasted words\r".repeat(300));
  await window.pty.write("t1", "\x03");
  await window.pty.write("t1", "echo after-$((5+5))\r");
  await window.sees("after-10");
  // The shell would say this of "pasted", had any of the paste been left for it after Ctrl+C.
  expect(window.text).not.toContain("not found");

  await window.pty.write("t1", "wc -c\r");
  // In UTF-8 "straße" has 7 bytes, as ß takes two, and the line's end makes 8: 100 × 300 × 8 =
  // 240,000. A letter lost or cut in two between pieces would change the count.
  for (let piece = 0; piece < 100; piece++) await window.pty.write("t1", "straße\r".repeat(300));
  // Ctrl+D at the start of a line ends the input, and wc prints its count.
  await window.pty.write("t1", "\x04");
  await window.sees("240000");
});

test("after a restart of the host the old output shows above a new shell in the old folder", async () => {
  const window = openWindow();
  await window.attach();
  await window.pty.write("t1", "cd /usr; echo before-$((4+4))\r");
  await window.sees("before-8");
  // The folder comes from the running shell, not from the request, so it takes a moment until /usr
  // shows.
  await vi.waitFor(async () => {
    const { sessions } = await window.pty.listWithStatus();
    expect(sessions).toMatchObject([{ id: "t1", cwd: "/usr", status: "idle" }]);
  });
  const { position } = window;
  const size = { cols: 80, rows: 24, scrollbackLines: 100, capturedAt: 1, cwd: "/usr" };
  // The snapshot stands for everything up to its position. Its text leaves out "before-8" on
  // purpose, so finding that later would mean that old output was repeated.
  await window.pty.snapshotSave([{ ...size, sessionId: "t1", ansiOutput: "the screen\r\n", position }]);
  await window.pty.write("t1", "echo later-$((5+5))\r");
  await window.sees("later-10");
  await terminals.close();

  terminals = startHost();
  const next = openWindow();
  // The position is the old host's. The answer still isn't a continuation, and the window draws
  // from the snapshot on.
  const answer = await next.attach({ position });
  expect(answer).toMatchObject({ isNew: true, isContinued: false, cwd: "/usr" });
  expect(next.text).toMatch(/the screen[^]*later-10/);
  expect(next.text).not.toContain("before-8");

  // Killing also removes what is stored, so the next attach with this id begins empty.
  await next.pty.kill("t1");
  expect((await openWindow().attach()).output).not.toContain("later-10");
});

test("a shell that ends at once says so and starts again only when somebody wants it", async () => {
  terminals = startHost("/bin/false");
  const window = openWindow();
  // /bin/false ends with 1 whatever it is given, and the missing folder gives way to the home
  // folder.
  await window.attach({ cwd: join(folder, "gone") });
  await vi.waitFor(() => expect(window.exitCode).toBe(1));
  expect(await window.attach()).toMatchObject({ isNew: false, isRunning: false, exitCode: 1 });
  expect(await window.attach({ isRestart: true })).toMatchObject({ isNew: true });
});

test("a terminal has the size of the window in use, and the other one hears of it", async () => {
  const [one, other] = [openWindow(), openWindow()];
  await one.attach();
  await other.attach({ cols: 100 });
  expect(one.usedElsewhere).toBe(1);
  // Resizing counts as use: the first window takes the terminal back, and now the other one hears
  // of it.
  await one.pty.resize("t1", 90, 20);
  expect(other.usedElsewhere).toBe(1);
  // as after the host's restart, when all windows come back at once
  expect(await other.attach({ cols: 100, isBehind: true })).toMatchObject({
    isUsedElsewhere: true,
    cols: 90,
  });
  // stty names the rows first, so 90 by 20 reads "20 90".
  await one.pty.write("t1", "stty size\r");
  await one.sees("20 90");
});

test("nobody types into the terminal of another person, and who signs out leaves nothing of theirs", async () => {
  const window = openWindow();
  await window.attach();
  const stranger = openWindow();
  // Same person, but this window never attached, and that alone refuses the write.
  expect(await stranger.pty.write("t1", "x")).toMatchObject({ success: false });
  account = "bob";
  await expect(stranger.attach()).rejects.toThrow("somebody else");
  expect(await stranger.pty.list()).toEqual({ sessions: [] });

  account = "ann";
  // A sign-in that has run out ends nothing; the manual sign-out below does.
  terminals.followAccount({ kind: "signed-out", reason: "token_refresh_failed" });
  expect(await window.pty.has("t1")).toEqual({ exists: true });
  terminals.followAccount({ kind: "signed-out", reason: "manual" });
  await vi.waitFor(() => expect(window.exitCode).toBeDefined());
  expect(await window.pty.has("t1")).toEqual({ exists: false });
});

test("a closed terminal ends its shell and the program in it", async () => {
  const window = openWindow();
  await window.attach();
  // The shell ignores the hang-up and sleep inherits that, so both last until the kill that
  // follows the grace of two seconds.
  await window.pty.write("t1", "trap '' HUP; sleep 1000\r");
  await vi.waitFor(async () => {
    expect((await window.pty.getPaneStatuses()).statuses).toEqual({ t1: "running" });
  });
  await window.pty.kill("t1");
  expect(window.exitCode).toBeDefined();
  expect(readdirSync(folder)).toEqual([]);
});

test("what an agent's command prints can be looked at, not typed into", async () => {
  const stop = vi.fn();
  const about = { sessionId: "agent-s-1", spaceId: "s", accountId: account, cwd: "/", stop };
  terminals.watchCommand(about).output("stdout", Buffer.from("one\ntwo\n"));
  const window = openWindow();
  const answer = await window.attach({ sessionId: "agent-s-1" });
  // Bare line feeds come out as \r\n, without which a terminal would go down but not back to the
  // left.
  expect(answer).toMatchObject({ isReadOnly: true, isNew: false, output: "one\r\ntwo\r\n" });
  expect(await window.pty.write("agent-s-1", "x")).toMatchObject({ success: false });
  await window.pty.kill("agent-s-1");
  expect(stop).toHaveBeenCalledOnce();
});

test("a pasted picture lies where only this user reads it", async () => {
  const { pty } = openWindow();
  const bytes = new Uint8Array([1, 2, 3]);
  // Without a name no original is looked for, so the bytes are kept as a copy with a name made up
  // for it.
  const answer = await pty.pasteImage({ bytes, mimeType: "image/png" });
  expect(answer).toMatchObject({ success: true, filePath: expect.stringMatching(/image-\w+\.png$/) });
});
