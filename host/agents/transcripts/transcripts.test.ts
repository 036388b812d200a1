/*
 * Runs the transcripts against a test backend that is started anew for each test. A restart is a
 * second `computer` over the same accounts folder, another device is one with a folder of its own.
 * Tests cut the line, lose answers or move the clock, and then compare what the backend holds,
 * what lies on disk and which requests got through.
 */
import { appendFileSync, existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { CHAT, type ChatSession, type RunState } from "#protocol/api/chat.ts";
import { DEVICE } from "#protocol/api/device.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../../backend/testing.ts";
import type { Log } from "../../core/log.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import { CODE_ROOT } from "../codeRoots.ts";
import type { SessionRef } from "../contracts.ts";
import { FILE_HISTORY } from "../fileHistory/steps.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { removeAccount } from "./removeAccount.ts";
import { createTranscripts } from "./transcripts.ts";

let backend: TestBackend;
let person: TestPerson;
let session: SessionRef;
let folders: string[];

// The session is created at the backend alone; no computer has a folder for it yet.
beforeEach(async () => {
  backend = await startTestBackend();
  person = await backend.signUp();
  const workspace = await backend.createWorkspace(person);
  const body = { organization_id: workspace.organization_id, workspace_id: workspace.id };
  const created = await backend.request<ChatSession>("POST", CHAT.CREATE, { token: person.token, body });
  session = { userId: person.id, organizationId: workspace.organization_id, sessionId: created.data!.id };
  folders = [];
});
afterEach(async () => {
  await backend.close();
  for (const folder of folders) rmSync(folder, { recursive: true });
});

interface Call {
  method: string;
  body?: unknown;
  query?: Record<string, string>;
}

/** A computer of this person's, whose line to the backend the test can cut, also after the request has arrived. */
function computer(accounts = mkdtempSync(join(tmpdir(), "norvane-transcripts-")), now = Date.now) {
  // A folder shared by several computers is listed once: removing it a second time would throw.
  if (!folders.includes(accounts)) folders.push(accounts);
  // Tests change this object while the computer runs, and `call` looks at it with each request.
  // `sent` lists only what has reached the backend.
  const line = { isCut: false, losesAnswers: false, sent: new Array<string>() };
  const call = async (_user: string, endpoint: string, request: Call) => {
    const { method, body, query } = request;
    // A plain error and no `BackendRefusal`: the outbox takes it for a missing connection and
    // keeps the change for another try.
    if (line.isCut) throw new Error("no line");
    const path = query ? `${endpoint}?${new URLSearchParams(query)}` : endpoint;
    const answer = await backend.request(method, path, { token: person.token, body });
    line.sent.push(`${method} ${answer.status}`);
    // Comes after the request, so the backend has already acted on it while the host must assume
    // that it hasn't.
    if (line.losesAnswers) throw new Error("the answer got lost");
    if (!answer.success) throw new BackendRefusal(answer.status, answer.code ?? "", answer.message ?? "");
    return answer.data;
  };
  const log = { write: vi.fn() } as unknown as Log;
  const requests = { call } as unknown as Pick<OwnRequests, "call">;
  return { ...createTranscripts({ accounts, requests, log, now }), line, accounts };
}

const message = (id: string, content = id, more: Partial<StoredMessage> = {}): StoredMessage => ({
  id,
  role: "user",
  created_at: "2026-01-01T00:00:00.000Z",
  content,
  ...more,
});
const texts = (messages: StoredMessage[] | null) => messages?.map(({ content }) => content);
/**
 * Asks the backend directly, past `line`, and so works while a computer is cut off.
 */
const atBackend = async () => {
  const page = await backend.request<{ messages: StoredMessage[] }>("GET", CHAT.MESSAGES(session.sessionId), {
    token: person.token,
  });
  return texts(page.data!.messages);
};

describe("one computer", () => {
  it("keeps its messages over a restart, in their order and their last form", async () => {
    const first = computer();
    const transcript = await first.open(session);
    await transcript.put(message("a"));
    await transcript.put(message("b", "draft"));
    await transcript.put(message("c"));
    await transcript.put(message("b", "whole"));
    await transcript.remove("c");
    await transcript.synced();
    expect(await atBackend()).toEqual(["a", "whole"]);
    await first.close();

    // the host died while it wrote
    appendFileSync(join(sessionFolder(first.accounts, session), "messages.jsonl"), '\n{"message":{"id":"x"');
    // The half line can't be parsed and is skipped; what stands before it still counts.
    const second = computer(first.accounts);
    expect(texts(await second.readLocal(session))).toEqual(["a", "whole"]);
    // Each line is written with its line break in front, so `d` doesn't get stuck to the half
    // line.
    await (await second.open(session)).put(message("d"));
    expect(texts(await computer(first.accounts).readLocal(session))).toEqual(["a", "whole", "d"]);
    // Null tells a session that was never here from one without messages.
    expect(await second.readLocal({ ...session, sessionId: "other" })).toBeNull();
  });

  it("works on without the backend, which gets everything with the next start", async () => {
    const first = computer();
    const transcript = await first.open(session);
    // Cut only after opening, as opening asks the backend, too.
    first.line.isCut = true;
    await transcript.put(message("a"));
    await transcript.put(message("b"));
    await transcript.synced();
    // Opening once more without a line falls back on what is on disk.
    expect(texts(await (await first.open(session)).read())).toEqual(["a", "b"]);
    await first.close();
    expect(await atBackend()).toEqual([]);

    // Nobody opens the session here: starting over the same folder is enough to send what was
    // left.
    const second = computer(first.accounts);
    await expect.poll(atBackend).toEqual(["a", "b"]);
    await second.close();
    const third = computer(first.accounts);
    await third.close();
    // With everything delivered, a further start has no reason to make a request.
    expect(third.line.sent).toEqual([]);
  });

  it("tells what the backend lacks as soon as anybody has reached it again", async () => {
    const { open, connectionIsBack, line } = computer();
    const transcript = await open(session);
    // its own next try never comes
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    // With `setTimeout` faked, the outbox's retry can't fire, so only `connectionIsBack` can bring
    // the message over. The `finally` gives later tests their real timers back, also after a
    // failed check.
    try {
      line.isCut = true;
      await transcript.put(message("a"));
      await transcript.synced();
      line.isCut = false;
      // Has an effect because the last failure was a missing answer; after a refusal by the
      // backend it would do nothing.
      connectionIsBack();
      await expect.poll(atBackend).toEqual(["a"]);
    } finally {
      vi.useRealTimers();
    }
  });

  it("repeats what it got no answer to, without doubling anything or reading it all anew", async () => {
    const { open, line } = computer();
    const transcript = await open(session);
    line.losesAnswers = true;
    await transcript.put(message("a"));
    await transcript.synced();
    line.losesAnswers = false;
    // Sending starts again with `a`, which still waits for its receipt, and then goes on to `b`.
    // Both are PUT under their own ids, so the second `a` replaces the first.
    await transcript.put(message("b"));
    await transcript.synced();
    expect(await atBackend()).toEqual(["a", "b"]);
    // Leaves only the requests of the next opening to be counted.
    line.sent.length = 0;
    await open(session);
    expect(line.sent).toEqual(["GET 200"]);
  });

  it("lets a message that the backend refuses hold up nobody", async () => {
    const { open } = computer();
    const transcript = await open(session);
    await transcript.put(message("bad", "bad", { created_at: "yesterday" }));
    await transcript.put(message("good"));
    await transcript.synced();
    // The refusal is final for the change of `bad`, so the loop in the outbox goes on to the next
    // one instead of stopping for a retry.
    expect(await atBackend()).toEqual(["good"]);
    // What the backend won't take is still part of the conversation here.
    expect(texts(await (await open(session)).read())).toEqual(["bad", "good"]);
  });

  it("writes nothing more for an organisation that was left", async () => {
    const { open, forget, accounts, readLocal } = computer();
    const transcript = await open(session);
    await transcript.put(message("a"));
    await forget(session);
    rmSync(join(accounts, session.userId, session.organizationId), { recursive: true });
    // A record makes its folder only once. Were it made again with each write, a late message
    // would bring back the folder of an organisation that was left.
    await expect(transcript.put(message("b"))).rejects.toThrow("ENOENT");
    expect(await readLocal(session)).toBeNull();
  });
});

it("a sign-out without a line to the backend costs no message", async () => {
  const { open, forget, accounts, line } = computer();
  const transcript = await open(session);
  await transcript.put(message("a"));
  await transcript.synced();
  line.isCut = true;
  // `b` is now the only copy of itself, and the marker for unsent changes lies in the session's
  // folder.
  await transcript.put(message("b"));
  await forget(session);
  const folder = join(accounts, session.userId, session.organizationId);
  writeFileSync(join(folder, "other"), "goes");
  // Only `other` goes. The session's folder stays whole, even with `a`, which the backend already
  // has.
  expect(await removeAccount(folder)).toBe(1);

  computer(accounts);
  await vi.waitFor(async () => expect(await atBackend()).toEqual(["a", "b"]));
  // the host notes what has arrived, and until then keeps it
  await vi.waitFor(async () => {
    // Tried again and again, because the marker goes only after the receipt for `b` is written.
    // From then on nothing holds the session, and the emptied folders above it go as well.
    await removeAccount(folder);
    expect(existsSync(folder)).toBe(false);
  });
});

it("who signs in again finds their agents in the same working trees, with what they changed there", async () => {
  // The clock reads `later` at each call, so a test can let time pass without touching the files.
  // It can't be asked before the next line has run, as `later` doesn't exist until then.
  const { open, forget, accounts, clean } = computer(undefined, () => Date.now() + later);
  let later = 0;
  await (await open(session)).put(message("a"));
  await (await open(session)).synced();
  await forget(session);
  const own = sessionFolder(accounts, session);
  // Plain files do for both, since `removeSession` goes by the names alone.
  for (const name of [CODE_ROOT, FILE_HISTORY]) writeFileSync(join(own, name), "{}");
  await removeAccount(join(accounts, session.userId, session.organizationId));
  expect(readdirSync(own).toSorted()).toEqual([CODE_ROOT, FILE_HISTORY]);
  // The messages had gone from this disk and come back from the backend.
  expect(texts(await (await open(session)).read())).toEqual(["a"]);

  await forget(session);
  // Takes the messages away once more, so that the cleaning finds no message file and has to judge
  // by the age of the folder itself.
  await removeAccount(join(accounts, session.userId, session.organizationId));
  await backend.request("DELETE", CHAT.DELETE(session.sessionId), { token: person.token });
  // Fourteen days, well past the seven that a deleted conversation is kept.
  later = 14 * 24 * 60 * 60 * 1000;
  await clean();
  expect(existsSync(own)).toBe(false);
});

describe("two computers", () => {
  it("go on where the other one stopped, and keep what they couldn't tell yet", async () => {
    // Each has its own folder, so they learn of each other only through the backend.
    const [home, office] = [computer(), computer()];
    await (await home.open(session)).put(message("a"));
    await (await home.open(session)).synced();
    const atOffice = await office.open(session);
    expect(texts(await atOffice.read())).toEqual(["a"]);
    home.line.isCut = true;
    // Waits at home while the office changes the same conversation, even the message `a` that home
    // has already seen.
    await (await home.open(session)).put(message("from home"));
    await atOffice.put(message("from the office"));
    await atOffice.put(message("a", "a, rewritten"));
    await atOffice.synced();
    home.line.isCut = false;

    // The backend's messages come first in their order; what home couldn't tell yet follows at the
    // end.
    expect(texts(await (await home.open(session)).read())).toEqual([
      "a, rewritten",
      "from the office",
      "from home",
    ]);
    // A fresh reader of home's folder shows that the merged order is on disk, not just in memory.
    const again = computer(home.accounts);
    expect(texts(await again.readLocal(session))).toEqual(["a, rewritten", "from the office", "from home"]);
    expect(texts(await (await office.open(session)).read())).toEqual(await atBackend());
  });

  it("count a session's runs on from each other", async () => {
    const [home, office] = [computer(), computer()];
    const state = async () => {
      const { data } = await backend.request<ChatSession>("GET", CHAT.SESSION(session.sessionId), {
        token: person.token,
      });
      // Before the first report there is no run state; the empty object then gives undefined
      // values, and the poll goes on.
      const { run_id, sequence, revision, status } = data!.run_state ?? ({} as RunState);
      return [run_id, sequence, revision, status];
    };
    const atHome = await home.open(session);
    atHome.reportRun({ run_id: "1", status: "running", queue_depth: 0 });
    atHome.reportRun({ run_id: "1", status: "completed", queue_depth: 0 });
    // The sequence counts the session's runs, the revision the states within one run: two reports
    // of run 1 give sequence 1 and revision 2.
    await expect.poll(state).toEqual(["1", 1, 2, "completed"]);
    (await office.open(session)).reportRun({ run_id: "2", status: "running", queue_depth: 0 });
    // The office has learned of run 1 by opening the session, so its own run gets sequence 2 and
    // starts again at revision 1.
    await expect.poll(state).toEqual(["2", 2, 1, "running"]);
  });

  it("have the last word on their runs, and stop them where nobody sees them any more", async () => {
    const { token } = person;
    const { open, repeatRuns, onUnseen } = computer();
    const unseen = vi.fn();
    onUnseen(unseen);
    const state = async () => {
      const { data } = await backend.request<ChatSession>("GET", CHAT.SESSION(session.sessionId), { token });
      return data!.run_state?.status;
    };
    const transcript = await open(session);
    transcript.reportRun({ run_id: "1", status: "waiting_user", queue_depth: 0 });
    await expect.poll(state).toBe("waiting_user");
    backend.skip(120_000);
    await backend.request("GET", DEVICE.LIST, { token });
    // The backend has given the run up after two minutes of silence, though this computer never
    // ended it.
    expect(await state()).toBe("interrupted");
    // The answer shows the same run as ended while it is still active here, so the outbox reports
    // it anew, with a revision one above the backend's.
    repeatRuns();
    await expect.poll(state).toBe("waiting_user");

    const archived = { status: "archived" };
    await backend.request("PUT", CHAT.UPDATE(session.sessionId), { token, body: archived });
    // Archiving alone doesn't reach this computer. The status comes with the answer to the next
    // report of a run.
    expect(unseen).not.toHaveBeenCalled();
    repeatRuns();
    // Told only when the status differs from the one in the answer before, so an archived session
    // isn't announced with each repeat.
    await vi.waitFor(() => expect(unseen).toHaveBeenCalledExactlyOnceWith(session));
    await backend.request("DELETE", CHAT.DELETE(session.sessionId), { token });
    // The refusal says `NOT_FOUND`, which is the other way for the outbox to learn that nobody
    // sees the session.
    await transcript.put(message("into the void"));
    await vi.waitFor(() => expect(unseen).toHaveBeenCalledTimes(2));
  });

  it("learn that a session was deleted", async () => {
    const { open } = computer();
    await backend.request("DELETE", CHAT.DELETE(session.sessionId), { token: person.token });
    // A deleted session makes opening fail with a code of its own, unlike a cut line, which a
    // known session survives.
    await expect(open(session)).rejects.toMatchObject({ code: "SESSION_GONE" });
  });

  it("keep no conversation on their disks that was deleted a while ago", async () => {
    const week = 7 * 24 * 60 * 60 * 1000;
    let later = 0;
    const { open, clean, readLocal, close, accounts } = computer(undefined, () => Date.now() + later);
    await (await open(session)).put(message("a"));
    await (await open(session)).synced();
    // Age alone removes nothing: two weeks on, the backend still names the session, and the folder
    // stays.
    later = 2 * week;
    await clean();
    expect(existsSync(sessionFolder(accounts, session))).toBe(true);

    await backend.request("DELETE", CHAT.DELETE(session.sessionId), { token: person.token });
    // Back to the present, the last write is moments old, so the deleted conversation can still be
    // saved.
    later = 0;
    await clean();
    expect(texts(await readLocal(session))).toEqual(["a"]);
    // Now both conditions hold: the backend no longer names it, and its last use is more than
    // seven days ago.
    later = 2 * week;
    await clean();
    expect(existsSync(sessionFolder(accounts, session))).toBe(false);
    await close();
  });
});
