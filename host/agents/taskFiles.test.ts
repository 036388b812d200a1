/*
 * Two people's computers run here against one test backend, and the tests check how a task and its
 * files pass from one to the other or are shown to a colleague. `startTask` leaves a conversation
 * and files with Ann, and `handOver` or `shareWithBen` takes them to the backend, which reaches
 * the computers over their links. The work goes on behind the request, so the tests mostly poll
 * the state that the backend reports. Backend, computers and folders last for all tests, so what
 * one test leaves behind is there for the next.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { SHARED_MATERIAL } from "#protocol/agent/sharedTask.ts";
import type { MessageAttachment } from "#protocol/agent/messages.ts";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { type ChatOrder, DEVICE, type DeviceRecord } from "#protocol/api/device.ts";
import { withQuery } from "#protocol/api/path.ts";
import {
  SESSION_CONTINUATION,
  SESSION_SHARE,
  type SessionContinuationDetail,
  type SessionContinuationWithMaterials,
  type SessionShareDetail,
  SHARE_LIMITS,
  SHARED_TASK,
  type SharedFilePreview,
} from "#protocol/api/sessionShare.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { newId } from "#protocol/ids.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../backend/testing.ts";
import { createLog } from "../core/log.ts";
import { createGrants } from "../files/grants.ts";
import { createArchives } from "../imports/archives.ts";
import { createLink } from "../link/link.ts";
import { createHttpClient } from "../requests/client.ts";
import { createOwnRequests } from "../requests/ownRequests.ts";
import type { FileStep } from "./fileHistory/steps.ts";
import { answerTaskFiles } from "./taskFiles.ts";

/**
 * The real path, because the temporary folder can lie behind a symbolic link and the tests compare
 * whole paths.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), "norvane-task-files-")));
let backend: TestBackend;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let ann: Computer;
let ben: Computer;

beforeAll(async () => {
  backend = await startTestBackend();
  team = await backend.createTeam();
  [ann, ben] = [await startComputer("ann"), await startComputer("ben")];
});
afterAll(async () => {
  // Ben's link may already have been closed by a test, so closing has to bear being done twice.
  // The folders go last, after all that uses them.
  for (const { link } of [ann, ben]) link.close();
  await backend.close();
  rmSync(base, { recursive: true });
});

type Computer = Awaited<ReturnType<typeof startComputer>>;

/** Somebody at their own computer, with a workspace in an open folder. */
async function startComputer(name: string) {
  const person = await team.add("editor");
  const data = join(base, name, "data");
  // The app's own data lies right beside the work folder, which is why a later test can try to
  // reach it with "../data".
  const folder = join(base, name, "work");
  for (const path of [data, folder]) mkdirSync(path, { recursive: true });
  const log = createLog(data);
  // The token is used as it is: a refresh is rejected, so a token that is no longer taken shows up
  // as an error.
  const credentials = { accessToken: person.token, refreshToken: "", user: { id: person.id } };
  const requests = createOwnRequests({
    send: createHttpClient("test").send,
    apiBaseUrl: `${backend.url}/api`,
    headers: () => backend.headersOf(),
    auth: { credentials: async () => credentials as never, refreshAccessToken: () => Promise.reject() },
  });
  // The name is the fingerprint too. The same one stands in the workspace and in the link's
  // identity, and it ties the folder to this computer.
  const device = { fingerprint: name, name, device_type: "desktop", os_info: {}, capabilities: [] };
  await need<DeviceRecord>(person, "POST", DEVICE.REGISTER, { ...device, app_version: "1" });
  const workspace = await need<WorkspaceRecord>(person, "POST", WORKSPACE.CREATE, {
    organization_id: team.id,
    name: "Work",
    device_installation_id: name,
    working_dir: folder,
    working_dir_type: "code",
  });
  const grants = createGrants({
    file: join(data, "folders.json"),
    agentFolders: join(data, "own"),
    ownData: data,
  });
  await grants.allowFolder({ accountId: person.id, organizationId: team.id }, folder);
  const link = createLink({
    requests,
    accountId: async () => person.id,
    identity: async () => ({ fingerprint: name }) as never,
    log,
  });
  const archives = createArchives(join(data, "people"));
  // Handed out by reference and returned: `startTask` changes this very array, and the answers
  // then see the new steps. Putting another array in its place would have no effect on them.
  const steps = new Array<FileStep>();
  // A plain object of its own, so that a test can swap `call` or `download` for one that fails,
  // without touching the rest of the computer.
  const line = { call: requests.call, download: requests.download };
  // The answers are set up before the link opens, so no order can arrive that nobody takes.
  answerTaskFiles({ link, grants, archives, requests: line, files: { steps: async () => steps } });
  await link.open();
  return { person, workspace, folder, link, archives, steps, line };
}

/**
 * For steps that have to succeed: anything but a 200 throws with the path and message. Where a
 * refusal is expected, the tests use `backend.request` and look at its code.
 */
async function need<Data>({ token }: TestPerson, method: string, path: string, body?: object): Promise<Data> {
  const { data, status, message } = await backend.request<Data>(method, path, { token, body });
  if (status !== 200) throw new Error(`${method} ${path}: ${status} ${message}`);
  return data as Data;
}

/** Ann's task, whose agent has written these files. */
async function startTask(
  files: Record<string, string | Buffer>,
  attached?: MessageAttachment,
): Promise<ChatSession> {
  const { person, workspace, folder, steps } = ann;
  const body = { organization_id: team.id, workspace_id: workspace.id };
  const session = await need<ChatSession>(person, "POST", CHAT.CREATE, body);
  await need(person, "PUT", CHAT.UPDATE(session.id), { title: "Offers" });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const kept = { blob: "b", mode: "100644" };
  // No content before and some after, so each file counts as newly made by the agent.
  const changes = Object.keys(files).map((path) => ({ path, before: null, after: kept }));
  // Replaces all steps of the task before, but keeps the array that the computer already holds.
  // Files of earlier tests stay in the folder, yet no step names them any more.
  steps.splice(0, Infinity, { runId: "r", messageId: "m", folder, at: "", changes } as FileStep);
  // The message names files by their full path, while the step above names them relative to its
  // folder.
  const written = Object.keys(files).map((name) => ({ file: join(folder, name), status: "added" }));
  for (const message of [
    { role: "user", content: "Compare them", ...(attached && { attachments_json: [attached] }) },
    { role: "assistant", content: "The first is cheaper.", diff_summary: { files: written } },
  ]) {
    // The time comes from the backend's clock, and the message is stored under the id that it
    // carries.
    const whole = { id: newId(), created_at: new Date(backend.now()).toISOString(), ...message };
    await need(person, "PUT", CHAT.PUT_MESSAGE(session.id, whole.id), whole);
  }
  return session;
}

/**
 * Goes from Ann to Ben unless told otherwise and gives back the whole answer, refusals included.
 * `more` comes last, so it can replace a field such as the request id, which is otherwise new for
 * each call.
 */
const handOver = (session: { id: string }, more: object = {}, [from, to] = [ann, ben]) =>
  backend.request<SessionContinuationDetail>("POST", SESSION_CONTINUATION.CREATE, {
    token: from.person.token,
    body: {
      source_session_id: session.id,
      recipient_user_id: to.person.id,
      client_request_id: newId(),
      transfer_protocol: 2,
      ...more,
    },
  });

/**
 * Asked as Ben, who may read it as the one who receives and, on the way back, as the one who
 * sends.
 */
const read = (id: string) =>
  need<SessionContinuationWithMaterials>(ben.person, "GET", SESSION_CONTINUATION.CONTINUATION(id));

it("a task that is handed over goes on in a new folder of the colleague, with its past as material", async () => {
  const { file_id } = await backend.storage.add({
    name: "offer.md",
    content_type: "text/markdown",
    content: Buffer.from("of the supplier"),
    organization_id: team.id,
    user_id: ann.person.id,
  });
  // Bears the same name as the file that the agent wrote, but has other contents; both must
  // arrive. Its 15 bytes are the length of "of the supplier".
  const attached = { type: "file", filename: "offer.md", mime_type: "text/markdown", size: 15, file_id };
  const session = await startTask({ "offer.md": "100", ".env": "KEY=1" }, attached);
  // Takes the name that the task's title would give, so the new folder has to become "Offers 2".
  mkdirSync(join(ben.folder, "Offers"));
  const { data } = await handOver(session);
  const { id } = data!;
  // Two of three: the written "offer.md" and the attachment. The ".env" stays behind, although the
  // agent wrote it as well.
  await expect.poll(async () => (await read(id)).transfer).toMatchObject({ status: "ready", done: 2 });
  const { references } = await read(id);
  expect(references[0]!.frozen_snapshot!.turns.map(({ text }) => text)).toEqual([
    "Compare them",
    "The first is cheaper.",
  ]);

  const body = { workspace_id: ben.workspace.id };
  await need(ben.person, "POST", SESSION_CONTINUATION.CONTINUE(id), body);
  await expect.poll(async () => (await read(id)).creation_status).toBe("created");
  expect(readFileSync(join(ben.folder, "Offers 2", "offer.md"), "utf8")).toBe("100");
  // The written file keeps its name and the attachment of the same name gets a number in front, so
  // neither overwrites the other.
  expect(readdirSync(join(ben.folder, "Offers 2"))).toEqual(["2 offer.md", "offer.md"]);
  const { created_session_id } = await read(id);
  const created = await need<ChatSession>(ben.person, "GET", CHAT.SESSION(created_session_id!));
  expect(created).toMatchObject({ title: "Offers", imported_from: { source: "colleague" } });
  const place = { accountId: ben.person.id, organizationId: team.id };
  // The past is not copied into the new session as messages; it is kept as an archive on Ben's
  // computer and found by the session's id.
  const archive = (await ben.archives.ofSession(place, created.id))!;
  expect(archive).toMatchObject({ cwd: join(ben.folder, "Offers 2"), files: ["offer.md", "2 offer.md"] });
  expect((await ben.archives.readNewest(place, archive, 10_000)).map(({ role }) => role)).toEqual([
    "user",
    "assistant",
  ]);
  // Once Ben has gone on with the task, Ann can no longer take it back.
  const late = await backend.request("DELETE", SESSION_CONTINUATION.WITHDRAW(id), {
    token: ann.person.token,
  });
  expect(late.code).toBe("ALREADY_CONTINUED");

  // it goes back whole, as its files are by now
  writeFileSync(join(ben.folder, "Offers 2", "offer.md"), "90");
  // Now Ben hands on the session that he got. Its turns come from the archive, and its files are
  // sent as they stand on his disk, with the "90" just written.
  const back = (await handOver(created, {}, [ben, ann])).data!.id;
  await expect.poll(async () => (await read(back)).transfer).toMatchObject({ status: "ready", done: 2 });
  const [conversation] = (await read(back)).references;
  expect(conversation!.frozen_snapshot!.turns.map(({ text }) => text)).toEqual([
    "Compare them",
    "The first is cheaper.",
  ]);
  await need(ann.person, "POST", SESSION_CONTINUATION.CONTINUE(back), { workspace_id: ann.workspace.id });
  await expect.poll(async () => (await read(back)).creation_status).toBe("created");
  // Ann's folder has no "Offers" yet, so here the title is used without a number.
  expect(readFileSync(join(ann.folder, "Offers", "offer.md"), "utf8")).toBe("90");
});

it("files that were interrupted on their way go on where they were, and nobody sees half of them", async () => {
  const { data } = await handOver(await startTask({ "a.md": "a", "b.md": "b" }));
  const { id } = data!;
  await expect.poll(async () => (await read(id)).transfer.status).toBe("ready");
  const before = readdirSync(ben.folder);
  const { download } = ben.line;
  let count = 0;
  // Fails on the second download only. The wrapper stays in place for later tests but lets
  // everything through from the third call on.
  ben.line.download = (...asked) =>
    ++count === 2 ? Promise.reject(new Error("The backend has ended.")) : download(...asked);
  const body = { workspace_id: ben.workspace.id };
  const goOn = () => need(ben.person, "POST", SESSION_CONTINUATION.CONTINUE(id), body);
  // The request itself succeeds, as the files are fetched afterwards; the failure shows only in
  // the transfer's state.
  await goOn();
  await expect.poll(async () => (await read(id)).transfer.status).toBe("failed");
  // Names with a leading dot are left out, so unfinished files may lie under one, but nothing of
  // them may show in Ben's folder.
  const visible = () => readdirSync(ben.folder).filter((name) => !name.startsWith("."));
  expect(visible()).toEqual(before);
  await goOn();
  await expect.poll(async () => (await read(id)).creation_status).toBe("created");
  // Exactly one folder may be new after two attempts, and it must hold both files.
  const [folder, ...others] = visible().filter((name) => !before.includes(name));
  expect([others, readdirSync(join(ben.folder, folder!))]).toEqual([[], ["a.md", "b.md"]]);
  // Two downloads in the first attempt, of which one failed, and one in the second: the file that
  // had arrived was not fetched again.
  expect(count).toBe(3);
});

it("waits for the owner's computer when that goes away in the middle, and goes on once it is back", async () => {
  const { call } = ann.line;
  // Takes the link down at the first call and fails as a lost network would. The transfer has to
  // pause for this and not count as failed.
  ann.line.call = () => {
    ann.link.followAccount({ kind: "signed-out", reason: "manual" });
    return Promise.reject(Object.assign(new Error("The network is away."), { code: "DEVICE_OFFLINE" }));
  };
  const { data } = await handOver(await startTask({ "a.md": "a" }));
  const state = async () => (await read(data!.id)).transfer.status;
  await expect.poll(state).toBe("paused");
  // Put back before the link opens, since the transfer goes on by itself from then and would
  // otherwise cut the link again.
  ann.line.call = call;
  await ann.link.open();
  await expect.poll(state).toBe("ready");
});

it("asks before it leaves a file behind that is too large", async () => {
  // One byte over the limit for a single file, beside one that is small enough.
  const session = await startTask({ "film.bin": Buffer.alloc(SHARE_LIMITS.file + 1), "a.md": "a" });
  const client_request_id = newId();
  const refused = await handOver(session, { client_request_id });
  expect([refused.code, refused.data]).toEqual([
    "FILE_TOO_LARGE",
    { filename: "film.bin", size_bytes: SHARE_LIMITS.file + 1, limit_bytes: SHARE_LIMITS.file },
  ]);
  // The same request id as before, now with leave to skip. The refusal must not have been kept as
  // the answer to that id, or this would be refused as well.
  const { data } = await handOver(session, { client_request_id, skip_oversized_files: true });
  expect(data).toMatchObject({ resource_status: "partial", left_files: [{ filename: "film.bin" }] });
});

it("says at once that the computer on which it shall go on is away", async () => {
  const session = await startTask({ "a.md": "a" });
  const { data } = await handOver(session);
  // The files are ready first, so Ben's computer is the only thing that is lacking below.
  await expect.poll(async () => (await read(data!.id)).transfer.status).toBe("ready");
  ben.link.close();
  const body = { workspace_id: ben.workspace.id };
  const path = SESSION_CONTINUATION.CONTINUE(data!.id);
  const attempt = () => backend.request("POST", path, { token: ben.person.token, body });
  // The backend may notice a little later that the link has closed, so the request is repeated
  // until it does. Ben's link stays closed from here on; the tests below need only his token.
  await expect.poll(async () => (await attempt()).code).toBe("DEVICE_OFFLINE");
});

/**
 * Ann makes the share and Ben joins it; what comes back is the answer to his joining.
 */
async function shareWithBen(session: ChatSession, can_chat = true): Promise<SessionShareDetail> {
  const { id } = await need<SessionShareDetail>(ann.person, "POST", SESSION_SHARE.CREATE, {
    session_id: session.id,
    grantee_user_id: ben.person.id,
    can_fork: false,
    can_chat,
    client_request_id: newId(),
  });
  return need(ben.person, "POST", SESSION_SHARE.JOIN(id));
}

it("what a colleague writes reaches the task's computer as theirs, whatever they send along", async () => {
  const session = await startTask({ "offer.md": "100" });
  const { id: share_id } = await shareWithBen(session);
  const orders = new Array<ChatOrder>();
  // Notes the orders that reach Ann's computer and does not carry them out, so the tests can look
  // at them as they arrive.
  ann.link.on("chat.call", async (order) => void orders.push(order));
  const clientMessageId = newId();
  // Gives the code of a refusal, or "sent" where the answer has none.
  const send = async (kind: string, input: object) => {
    const { token } = ben.person;
    const body = { kind, input, share_id };
    return (await backend.request("POST", CHAT.REMOTE(session.id), { token, body })).code ?? "sent";
  };
  // Asks for more than a colleague may decide: full rights without questions, and a folder of his
  // own choice. Only the message id may come through as sent.
  const options = { clientMessageId, approvalMode: "full_access", agentMode: "agent", workingDir: "/" };
  const words = { message: "And the second?", options, references: ["file:offer.md", "file:diary.md"] };
  expect(await send("start", words)).toBe("sent");
  // Looked at without polling: when the request is answered, the order must already have reached
  // the computer.
  expect(orders).toMatchObject([
    { asker: { userId: ben.person.id, place: "share" }, call: { input: { message: "And the second?" } } },
  ]);
  const { options: given } = (orders[0]!.call as Extract<ChatOrder["call"], { kind: "start" }>).input;
  // The folder is the task's own and not the "/" that was sent, and the approval mode is dropped
  // altogether.
  expect(given).toMatchObject({ clientMessageId, workingDir: ann.folder });
  expect(given).not.toHaveProperty("approvalMode");
  // Two references were sent but only "offer.md" is a file of this task, so one block is left.
  expect(given.contextBlocks).toHaveLength(1);
  // both people read to what the message points
  expect(given.userMessageBlocks).toMatchObject([
    { type: "text", text: "And the second?" },
    { type: SHARED_MATERIAL, label: "offer.md" },
  ]);
  const decisions = [{ requestId: "r", outcome: "approve" }];
  // Refused even while Ben may write: approving what the agent wants to do is not part of the
  // right to chat.
  expect(await send("decide", { batchId: "b", decisions })).toBe("PERMISSION_DENIED");

  await need(ann.person, "PATCH", SESSION_SHARE.UPDATE(share_id), { can_chat: false });
  expect(await send("start", words)).toBe("PERMISSION_DENIED");
  // Losing the right to write does not end the right to look on.
  expect(await send("watch", { watcher: newId(), isRenewal: false })).toBe("sent");
  // What was refused did not get as far as Ann's computer: neither the decision nor the second
  // start is among the orders.
  expect(orders.map(({ call }) => call.kind)).toEqual(["start", "watch"]);
});

it("colleagues see the files of a shared task as they are now, and no others of that computer", async () => {
  const session = await startTask({ "offer.md": "100", ".env": "KEY=1" });
  // Lies in the same folder, but no step of the task names it.
  writeFileSync(join(ann.folder, "diary.md"), "private");
  const share = await shareWithBen(session);
  // Gives the file's text or, where there is none, the code of the refusal.
  const look = async (path: string) => {
    const address = withQuery(SHARED_TASK.FILE(session.id), { share_id: share.id, path });
    const { data, code } = await backend.request<SharedFilePreview>("GET", address, {
      token: ben.person.token,
    });
    return data ? (data.transport as { data: { content: string } }).data.content : code;
  };
  expect(await look("offer.md")).toBe("100");
  writeFileSync(join(ann.folder, "offer.md"), "90, and a bit");
  // Read twice after the change, so a repeated look has to give the new text as well.
  expect([await look("offer.md"), await look("offer.md")]).toEqual(["90, and a bit", "90, and a bit"]);
  // In turn: a file of the task that is held back, one that is not the task's, one outside the
  // folder and one by its full path. All get the same answer, which does not tell whether the file
  // exists. The path stands in the comparison so that a failure names it.
  for (const path of [".env", "diary.md", "../data/folders.json", "/etc/passwd"])
    expect([path, await look(path)]).toEqual([path, "NOT_FOUND"]);
});
