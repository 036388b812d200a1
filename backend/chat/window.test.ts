/*
 * Runs the real modules of the pages against a test backend, in one process. The window's requests
 * pass through host.apiRequest, where beforeAnswer can delay an answer or lose it, while
 * createElsewhere and say go straight to the backend and so play another window or device. What
 * they change reaches the stores by the gateway or by a load, which is why many checks wait with
 * vi.waitFor. Backend and modules are shared by the tests; signIn gives each one a new person, and
 * the reset actions empty the stores after it.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { CHAT, type ChatSession, type SessionList } from "#protocol/api/chat.ts";
import { SESSION_SHARE, type SessionShareDetail } from "#protocol/api/sessionShare.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { carry, stubWindow } from "../../tests/testWindow.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** A window of the pages, with the host's part played here. */

let backend: TestBackend;
/** Each request of the window waits for what this answers. */
let beforeAnswer: (request: ApiProxyRequest) => unknown = () => undefined;

/** The operations that the host has for the pages. */
const host: Record<string, unknown> = {
  // The backend has already done the work when beforeAnswer is awaited. A rejection there thus
  // stands for a lost answer, not for a request that never arrived, and a pending promise for a
  // slow one.
  async apiRequest(request: ApiProxyRequest) {
    const answer = await carry(backend, request);
    await beforeAnswer(request);
    return answer;
  },
};

/**
 * The imports are dynamic because the modules must not be evaluated before stubWindow has prepared
 * their surroundings. Their exports are merged into one object, in which a later module would win
 * if two used the same name.
 */
const pages = async () => ({
  ...(await import("#src/chat/sessions/sessionCore.ts")),
  ...(await import("#src/chat/sessions/sessionLists.ts")),
  ...(await import("#src/chat/sessions/unsentWords.ts")),
  ...(await import("#src/chat/sessions/archiveSession.ts")),
  ...(await import("#src/chat/sessions/sessionActions.ts")),
  ...(await import("#src/chat/sessions/archiveWithUndo.tsx")),
  ...(await import("#src/accounts/organizationStore.ts")),
  ...(await import("#src/ui/notify.ts")),
  ...(await import("#src/chat/sessions/messageLoading.ts")),
  ...(await import("#src/chat/sessions/messageNavigation.ts")),
  ...(await import("#src/chat/sessions/enterSession.ts")),
  ...(await import("#src/services/resets.ts")),
  ...(await import("#src/services/accountsPort.ts")),
  ...(await import("#src/services/api.ts")),
  ...(await import("#src/realtime/gateway.ts")),
  ...(await import("#src/realtime/connectionState.ts")),
  ...(await import("#src/spaces/useSpaceStore.ts")),
  ...(await import("#src/chat/runtime/useChatStore.ts")),
  ...(await import("#src/chat/runtime/composerState.ts")),
  ...(await import("#src/chat/runtime/elsewhere.ts")),
  ...(await import("#src/chat/runtime/sessionStreams.ts")),
  ...(await import("#src/chat/runtime/sharedSessionAccess.ts")),
  ...(await import("#src/chat/sessions/useDraftMessageStore.ts")),
});
/**
 * Hides the global window within this file: window.something is an export of the pages here. The
 * global document is still reached by its own name.
 */
let window: Awaited<ReturnType<typeof pages>>;

// The order matters: the stub needs the backend, the modules need the stub, and start comes last,
// when they are loaded.
beforeAll(async () => {
  backend = await startTestBackend();
  stubWindow(backend, host);
  window = await pages();
  (await import("#src/chat/sessions/start.ts")).start();
  // most of the pages' modules are made for it
}, 4 * TEST_TIMEOUT_MS);
beforeEach(() => {
  for (const level of ["info", "debug", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});
// beforeAnswer is reset first, so that a request sent while the stores are emptied isn't held up
// or refused by what the last test had set.
afterEach(async () => {
  beforeAnswer = () => undefined;
  await window.runAllResetActions("logout");
});
afterAll(() => backend.close());

const state = () => window.useChatStore.getState();
/**
 * Gives undefined for a space whose list isn't there, which is not the same as the empty list that
 * signIn waits for.
 */
const idsIn = (spaceId: string) => state().sessionsBySpaceId[spaceId]?.map(({ id }) => id);

/**
 * Signs a new person in and opens their workspace. User, organization and token are set before the
 * gateway connects and the spaces load. It returns only when the list has come, empty, and the
 * connection stands; a test may then rely on hearing what happens elsewhere.
 */
async function signIn() {
  const person = await backend.signUp();
  const workspace = await backend.createWorkspace(person);
  const organizationId = workspace.organization_id;
  window.fillAccountsPort({ userId: () => person.id, organizationId: () => organizationId });
  window.apiService.setAuthToken(person.token);
  window.reconnectGateway();
  await window.useSpaceStore.getState().loadSpaces(organizationId);
  window.useSpaceStore.getState().selectSpace(workspace);
  await vi.waitFor(() => expect(idsIn(workspace.id)).toEqual([]));
  await vi.waitFor(() => expect(window.useConnectionStateStore.getState().phase).toBe("connected"));
  return { person, workspace, organizationId };
}

/** Creates a session in another window, or on another device. */
async function createElsewhere(person: TestPerson, workspace: WorkspaceRecord): Promise<ChatSession> {
  const body = { organization_id: workspace.organization_id, workspace_id: workspace.id };
  return (await backend.request<ChatSession>("POST", CHAT.CREATE, { token: person.token, body })).data!;
}

/**
 * Stores a message by HTTP and gives back its id. The time is taken after the pause, so messages
 * said one after the other have rising times.
 */
async function say(person: TestPerson, sessionId: string, content: string): Promise<string> {
  // lists go by milliseconds: it is said after whatever was made before
  await sleep(2);
  const message = { id: randomUUID(), role: "user", created_at: new Date().toISOString(), content };
  const path = CHAT.PUT_MESSAGE(sessionId, message.id);
  await backend.request("PUT", path, { token: person.token, body: message });
  return message.id;
}

test("a new task becomes one session, with what was chosen for it, also when the first answer gets lost", async () => {
  const { workspace, organizationId } = await signIn();
  expect(state()).toMatchObject({ currentSessionId: null, draftSessionBySpaceId: { [workspace.id]: {} } });
  const { draftScopeKey } = state().draftSessionBySpaceId[workspace.id]!;
  // The choice is kept under the draft's scope key, as there is no session yet that could hold it.
  // The check for "plan" below shows that it moved to the session.
  window.useDraftMessageStore.getState().changeDraftMessage(draftScopeKey, { mode: "plan" });

  // The session is created in the backend, but the window hears of a failure. The next attempt has
  // to end at that same session instead of making a second one.
  beforeAnswer = () => Promise.reject(new Error("cut"));
  await expect(window.ensureSessionForSpace(workspace.id, organizationId)).rejects.toThrow("cut");
  beforeAnswer = () => undefined;
  // Two callers at once must share one attempt: toBe asks for the very same result object, not
  // just for an equal id.
  const [one, two] = await Promise.all([
    window.ensureSessionForSpace(workspace.id, organizationId),
    window.ensureSessionForSpace(workspace.id, organizationId),
  ]);
  expect(two).toBe(one);
  // A single id in the list also proves that the lost first attempt left no session of its own
  // behind.
  await vi.waitFor(() => expect(idsIn(workspace.id)).toEqual([one.sessionId]));
  window.showSession(workspace.id, one.sessionId);
  expect(state().getSessionById(one.sessionId)).toMatchObject({ agent_mode: "plan" });
  expect(await window.ensureSessionForSpace(workspace.id, organizationId)).toMatchObject({
    mode: "existing",
  });

  // With a fresh draft, the session that was open no longer counts as the existing one, so another
  // is created.
  window.startDraftSessionForSpace(workspace.id, true);
  const next = await window.ensureSessionForSpace(workspace.id, organizationId);
  expect(next.sessionId).not.toBe(one.sessionId);
});

test("a list follows other windows, keeps what was loaded below its first page, and drops what is gone", async () => {
  const { person, workspace } = await signIn();
  // Three more than the 50 that the first page holds. They are created at the same time, so their
  // order isn't known, and the ids are sorted before they are compared.
  const sessions = await Promise.all(Array.from({ length: 53 }, () => createElsewhere(person, workspace)));
  await vi.waitFor(() => expect(idsIn(workspace.id)).toHaveLength(53));
  // Starts again with empty stores for the same person. The lists below are asked for explicitly,
  // page by page.
  await window.runAllResetActions("logout");
  window.fillAccountsPort({ userId: () => person.id });
  window.apiService.setAuthToken(person.token);
  window.useSpaceStore.getState().selectSpace(workspace);

  await window.loadSessions(workspace.id, workspace.organization_id);
  expect(state().sessions).toHaveLength(50);
  expect(state().hasMoreSessionsBySpaceId[workspace.id]).toBe(true);
  // The first page gave 50 of 53; this brings the other 3, after which nothing more is to be had.
  await window.loadOlderSessions(workspace.id);
  expect(idsIn(workspace.id)?.toSorted()).toEqual(sessions.map(({ id }) => id).toSorted());
  expect(state().hasMoreSessionsBySpaceId[workspace.id]).toBe(false);

  const [newest, , third] = idsIn(workspace.id)!;
  await backend.request("DELETE", CHAT.DELETE(newest!), { token: person.token });
  await backend.request("PUT", CHAT.UPDATE(third!), { token: person.token, body: { status: "archived" } });
  await window.loadAllSessions(workspace.organization_id);
  // 53 less the deleted and the archived one are 51. A new first page covers 50 of them, so the
  // last one is there only if the reload keeps what was loaded further down.
  expect(idsIn(workspace.id)).toHaveLength(51);
  // The same array, not a copy: sessions is the list of the selected space.
  expect(state().sessions).toBe(state().sessionsBySpaceId[workspace.id]);
});

test("an old session that is pinned is always listed, and those above it can still be loaded", async () => {
  const { person, workspace } = await signIn();
  const old = await createElsewhere(person, workspace);
  // The oldest of 54 sessions, so by time alone it would be far below the first page.
  await backend.request("PUT", CHAT.UPDATE(old.id), { token: person.token, body: { is_pinned: true } });
  // each has a time of its own
  for (let at = 0; at < 53; at++) await createElsewhere(person, workspace);
  await vi.waitFor(() => expect(idsIn(workspace.id)).toHaveLength(54));
  const everything = idsIn(workspace.id);
  // Both ways of loading have to pass. loadSessions wants the space's id, so its wrapper ignores
  // the organization's id that the loop hands over.
  for (const load of [window.loadAllSessions, () => window.loadSessions(workspace.id)]) {
    await window.runAllResetActions("logout");
    window.fillAccountsPort({ userId: () => person.id });
    window.apiService.setAuthToken(person.token);
    window.useSpaceStore.getState().selectSpace(workspace);
    await load(workspace.organization_id);
    // The 50 newest and the pinned one, which still stands last, in its place by time.
    expect(idsIn(workspace.id)).toHaveLength(51);
    expect(idsIn(workspace.id)!.at(-1)).toBe(old.id);
    // Three sessions lie between the 50 and the pinned one. They would be skipped if older ones
    // were sought from the last entry of the list, so the full order is compared.
    await window.loadOlderSessions(workspace.id);
    expect(idsIn(workspace.id)).toEqual(everything);
  }
});

test("an old task in which words wait unsent is listed, too", async () => {
  const { person, workspace, organizationId } = await signIn();
  const old = await createElsewhere(person, workspace);
  for (let at = 0; at < 50; at++) await createElsewhere(person, workspace);
  await vi.waitFor(() => expect(idsIn(workspace.id)).toHaveLength(51));
  // The words are kept under the session's id and have to outlast the reset that follows, or
  // listUnsentTasks would find nothing.
  window.changeComposer(`conversation:${old.id}`, { text: "Half a sentence" });
  await window.runAllResetActions("logout");
  window.fillAccountsPort({ userId: () => person.id });
  window.apiService.setAuthToken(person.token);
  window.useSpaceStore.getState().selectSpace(workspace);
  await window.loadAllSessions(organizationId);
  // 51 sessions exist and the page takes 50, so the oldest is missing until the unsent words bring
  // it in.
  expect(idsIn(workspace.id)).not.toContain(old.id);
  await window.listUnsentTasks();
  expect(idsIn(workspace.id)!.at(-1)).toBe(old.id);
  // A further load must not throw it out again: 50 from the page and the old one make 51.
  await window.loadAllSessions(organizationId);
  expect(idsIn(workspace.id)).toHaveLength(51);
});

test("a colleague's task stays as it shows while words wait in it", async () => {
  await signIn();
  const colleague = await backend.signUp();
  const { id } = await createElsewhere(colleague, await backend.createWorkspace(colleague));
  // The share is entered in this window's store alone; the backend was never given one. Looking
  // the session up there as one's own must not cost the window the message that it already shows.
  window.useSharedSessionAccessStore.getState().setSharedAccess(id, { role: "grantee", shareId: "s" });
  state().applyLoadedMessages(id, [{ id: "m", role: "user", created_at: "2027-01-01T00:00:00Z" }], false);
  window.changeComposer(`conversation:${id}`, { text: "Half a sentence" });
  await window.listUnsentTasks();
  expect(state().messagesBySessionId[id]).toHaveLength(1);
});

test("a session that is deleted in another window leaves this one, whatever it was doing with it", async () => {
  const { person, workspace } = await signIn();
  const session = await createElsewhere(person, workspace);
  await say(person, session.id, "Hello");
  await window.selectSession(workspace.id, session.id);
  expect(state().messagesBySessionId[session.id]).toMatchObject([{ content: "Hello" }]);
  // Words that were typed but not sent must not vanish with the session.
  window.changeComposer(`conversation:${session.id}`, { text: "half a thought" });

  await backend.request("DELETE", CHAT.DELETE(session.id), { token: person.token });
  // Once the session has been left, the checks that follow need no waiting: messages, list and
  // draft have to be in order at that moment.
  await vi.waitFor(() => expect(state().currentSessionId).toBeNull());
  expect(state().messagesBySessionId).toEqual({});
  expect(idsIn(workspace.id)).toEqual([]);
  const { draftScopeKey } = state().draftSessionBySpaceId[workspace.id]!;
  // The text has moved from the deleted session to the draft of its space.
  expect(window.composerContent(draftScopeKey).text).toBe("half a thought");

  // Entering reports the missing session with false, selecting throws the 404. Neither may leave a
  // current session or messages behind.
  expect(await window.enterChatSession(workspace.id, session.id)).toBe(false);
  await expect(window.selectSession(workspace.id, session.id)).rejects.toMatchObject({ status: 404 });
  expect(state()).toMatchObject({ currentSessionId: null, messagesBySessionId: {} });
});

test("an archived session goes at once, and comes back when it is refused or wanted back", async () => {
  const { person, workspace } = await signIn();
  // The elements of the array are awaited in turn, so one is older than two. Only the message said
  // next puts it on top.
  const [one, two] = [await createElsewhere(person, workspace), await createElsewhere(person, workspace)];
  await say(person, one.id, "the latest");
  await window.loadSessions(workspace.id, workspace.organization_id);
  await vi.waitFor(() => expect(idsIn(workspace.id)).toEqual([one.id, two.id]));
  await window.selectSession(workspace.id, one.id);

  // Requests other than PUT get false here, which is awaited and changes nothing, so just the
  // archiving fails.
  beforeAnswer = ({ method }) => method === "PUT" && Promise.reject(new Error("cut"));
  const refused = window.deleteSession(workspace.id, one.id);
  // Checked before refused is awaited: the session leaves the list, and its neighbour opens,
  // without waiting for an answer.
  expect(state()).toMatchObject({ currentSessionId: two.id, sessions: [{ id: two.id }] });
  await expect(refused).rejects.toThrow("cut");
  // The failure brings back both the place in the list and the session that was open.
  expect(state().currentSessionId).toBe(one.id);
  expect(idsIn(workspace.id)).toEqual([one.id, two.id]);

  beforeAnswer = () => undefined;
  // This load begins before the archiving, so its answer may still contain the session. It must
  // not put it back into the list.
  const reload = window.loadAllSessions(workspace.organization_id);
  await window.deleteSession(workspace.id, one.id);
  await reload;
  expect(idsIn(workspace.id)).toEqual([two.id]);
  await window.restoreSession(workspace.id, one.id);
  expect(idsIn(workspace.id)).toEqual([one.id, two.id]);
  await window.deleteSessionPermanently(workspace.id, one.id);
  await window.deleteSessionPermanently(workspace.id, two.id);
  // With the last session gone there is no neighbour to open, so none is current.
  expect(state()).toMatchObject({ sessions: [], currentSessionId: null });
});

test("whoever goes elsewhere while a session loads stays there, and the next person sees nothing of it", async () => {
  const { person, workspace, organizationId } = await signIn();
  const other = await backend.createWorkspace(person);
  const [slow, quick] = [await createElsewhere(person, workspace), await createElsewhere(person, other)];
  await vi.waitFor(() => expect(idsIn(other.id)).toEqual([quick.id]));
  const answers = Promise.withResolvers<void>();
  // Takes the session out of the window's list, so that entering it has to ask the backend, where
  // the answer can be held.
  state().removeSessionFromSpace(workspace.id, slow.id);
  // Holds just those answers whose address contains the slow session's id; the quick one goes
  // through.
  beforeAnswer = ({ url }) => url.includes(slow.id) && answers.promise;
  const late = window.enterChatSession(workspace.id, slow.id);
  // No space is given, so it has to be found from the session itself. The check of selectedSpace
  // below confirms that.
  expect(await window.enterChatSession(null, quick.id)).toBe(true);
  answers.resolve();
  // The late answer arrives after the person has gone on: it reports false and moves neither the
  // session nor the space.
  expect(await late).toBe(false);
  expect(state().currentSessionId).toBe(quick.id);
  expect(window.useSpaceStore.getState().selectedSpace?.id).toBe(other.id);

  // From here each answer waits, so the reset falls between the requests and their answers.
  const lists = Promise.withResolvers<void>();
  beforeAnswer = () => lists.promise;
  const work = [window.loadAllSessions(organizationId), window.loadSessionMessages(slow.id)];
  await window.runAllResetActions("logout");
  lists.resolve();
  // Either load may fail or succeed after the reset. What counts is that neither writes into the
  // emptied stores.
  await Promise.allSettled(work);
  expect(state()).toMatchObject({ sessionsBySpaceId: {}, messagesBySessionId: {}, sessionsHydrated: true });
});

test("a message far up comes into view without a hole below it", async () => {
  const { person, workspace } = await signIn();
  const session = await createElsewhere(person, workspace);
  const ids = new Array<string>();
  // Said one by one, so the order of ids is also the order of time against which the shown
  // messages are compared.
  for (let number = 0; number < 300; number++) ids.push(await say(person, session.id, `${number}`));
  await window.selectSession(workspace.id, session.id);
  await window.loadMoreMessages(session.id);
  expect(state().messagesBySessionId[session.id]).toHaveLength(80);

  // 80 of 300 messages are loaded, from index 220 on. To reach index 10 without a hole, the 210
  // from 10 to 219 have to be fetched too.
  await window.scrollToMessage(session.id, ids[10]!);
  expect(state().scrollTargetMessageId).toBe(ids[10]);
  const shown = state().messagesBySessionId[session.id]!.map(({ id }) => id);
  // Compares with the end of the conversation at the same length: a gap anywhere, or a wrong
  // order, would make the two differ.
  expect(shown).toEqual(ids.slice(-shown.length));
  state().clearScrollTarget();
  // The target was cleared before, so null shows that an unknown message sets no new one.
  await window.scrollToMessage(session.id, randomUUID());
  expect(state().scrollTargetMessageId).toBeNull();
});

test("an answer is read once its session is on screen before somebody, and every window knows", async () => {
  const { person, workspace } = await signIn();
  const [shown, other] = [await createElsewhere(person, workspace), await createElsewhere(person, workspace)];
  for (const { id } of [shown, other]) await say(person, id, "Compare the offers");
  await vi.waitFor(() => expect(idsIn(workspace.id)).toHaveLength(2));
  await window.selectSession(workspace.id, shown.id);
  // The session is open, but nobody looks at the window. Being on screen alone must not make an
  // answer read.
  const isSeen = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  const run = { run_id: "r", sequence: 1, revision: 3, status: "completed", queue_depth: 0 };
  // The finished run is what makes a session unread here; no message of an answer is stored.
  for (const { id } of [shown, other])
    await backend.request("PUT", CHAT.RUN_STATE(id), {
      token: person.token,
      body: { ...run, state_changed_at: new Date().toISOString() },
    });
  const unread = () => state().sessions.filter((session) => session.has_unread_reply);
  await vi.waitFor(() => expect(unread()).toHaveLength(2));

  isSeen.mockReturnValue(true);
  // Each session has to be shown once with the focus there. The other one comes first, so that
  // selecting shown is a real change and not a repetition.
  await window.selectSession(workspace.id, other.id);
  await window.selectSession(workspace.id, shown.id);
  await vi.waitFor(() => expect(unread()).toHaveLength(0));
  const { data } = await backend.request<ChatSession>("GET", CHAT.SESSION(shown.id), { token: person.token });
  // Asks the backend and not the store: it must know the run with sequence 1 as read, so that
  // other windows learn of it.
  expect(data).toMatchObject({ has_unread_reply: false, read_state: { last_read_run_sequence: 1 } });
});

test("a session is named anew after what was said last", async () => {
  const { person, workspace } = await signIn();
  const session = await createElsewhere(person, workspace);
  // A name given by a person, which would stay without an explicit wish for a new one.
  await window.renameSession(session.id, "Offers");
  for (const words of ["Compare the offers", "Now write to Eve"]) await say(person, session.id, words);
  await window.regenerateTitle(session.id);
  const title = () => state().getSessionById(session.id)?.title;
  // The expected name is the message's own text, which generateTitle uses when no model gives one.
  // It comes from the last message, not from the first.
  await vi.waitFor(() => expect(title()).toBe("Now write to Eve"));
});

test("a message that waited behind one that was taken back gives the task its name", async () => {
  const { person, workspace, organizationId } = await signIn();
  const { sessionId } = await window.ensureSessionForSpace(workspace.id, organizationId);
  window.showSession(workspace.id, sessionId);
  const title = () => state().getSessionById(sessionId)?.title;
  const messageId = await say(person, sessionId, "Write to Ann");
  // generateTitle gets nothing but the session's id, so the message has to be in the window's
  // store first.
  await window.reloadMessages(sessionId);
  window.generateTitle(sessionId);
  await vi.waitFor(() => expect(title()).toBe("Write to Ann"));

  const path = CHAT.DELETE_MESSAGE(sessionId, messageId);
  // The only message goes, and with it the name that was made from it. The session is then free to
  // be named again.
  await backend.request("DELETE", path, { token: person.token });
  await say(person, sessionId, "Write to Eve");
  // The test doesn't call generateTitle a second time: the window has to do so by itself when it
  // hears of the new message.
  await vi.waitFor(() => expect(title()).toBe("Write to Eve"));
});

test("a task that colleagues follow is archived only together with their access, if its owner wants that", async () => {
  const { person: ann } = await signIn();
  const team = await backend.createTeam(ann);
  const ben = await team.add("editor");
  const session = await createElsewhere(ann, await backend.createWorkspace(ann, team.id));
  await say(ann, session.id, "Compare the offers");
  const rights = { can_chat: true, can_fork: false, client_request_id: randomUUID() };
  const body = { ...rights, session_id: session.id, grantee_user_id: ben.id };
  const share = await backend.request<SessionShareDetail>("POST", SESSION_SHARE.CREATE, {
    token: ann.token,
    body,
  });
  // Reads both states from the backend, so that what the window believes plays no part in the
  // result.
  const now = async () => {
    const read = async <Data>(path: string) =>
      (await backend.request<Data>("GET", path, { token: ann.token })).data!;
    const { status } = await read<ChatSession>(CHAT.SESSION(session.id));
    return [status, (await read<SessionShareDetail>(SESSION_SHARE.SHARE(share.data!.id))).status];
  };
  // The team was created after signIn, so the window has to load its organizations again to know
  // it.
  await window.useOrganizationStore.getState().loadOrganizations();

  // Stands in for the person's answer to the question. With false, neither the session nor the
  // share may change; with true, both have to.
  const confirm = vi.spyOn(window.notify, "confirm").mockResolvedValue(false);
  await window.archiveSessionWithUndo(session);
  // The share is "pending" because Ben has been invited but hasn't joined.
  expect(await now()).toEqual(["active", "pending"]);
  confirm.mockResolvedValue(true);
  await window.archiveSessionWithUndo(session);
  expect(await now()).toEqual(["archived", "revoked"]);
  expect(confirm).toHaveBeenCalledTimes(2);
  // The access is revoked by now, so there is nothing to ask about, and the count of questions
  // stays at two.
  await window.archiveSessionWithUndo(session);
  expect(confirm).toHaveBeenCalledTimes(2);
});

test("a colleague's task is read as it goes on, by the right to it alone, and is none of one's own", async () => {
  const { person: ben, workspace } = await signIn();
  const team = await backend.createTeam(ben);
  const ann = await team.add("editor");
  const session = await createElsewhere(ann, await backend.createWorkspace(ann, team.id));
  await say(ann, session.id, "Compare the offers");
  const ask = async <Data>({ token }: TestPerson, method: string, path: string, body?: object) =>
    (await backend.request<Data>(method, path, { token, body })).data!;
  const rights = { can_chat: false, can_fork: false, client_request_id: randomUUID() };
  const { id: shareId } = await ask<SessionShareDetail>(ann, "POST", SESSION_SHARE.CREATE, {
    ...rights,
    session_id: session.id,
    grantee_user_id: ben.id,
  });
  await ask(ben, "POST", SESSION_SHARE.JOIN(shareId));

  // Opened from Ben's own space, though the session belongs to a workspace of the team; the
  // shareId is what entitles him to read it.
  await window.selectSession(workspace.id, session.id, { sharedAccess: { shareId } });
  // Gives back the function that ends the listening, called once the run has been seen.
  const leave = window.attachMainStream(session.id);
  const texts = () => state().messagesBySessionId[session.id]?.map(({ content }) => content);
  expect(texts()).toEqual(["Compare the offers"]);
  // the window may not hear it yet
  await vi.waitFor(async () => {
    await say(ann, session.id, "And the third");
    expect(texts()).toContain("And the third");
  });
  const run = { run_id: "r", sequence: 1, revision: 1, status: "running", queue_depth: 0 };
  const state_changed_at = new Date().toISOString();
  await ask(ann, "PUT", CHAT.RUN_STATE(session.id), { ...run, state_changed_at });
  // Ann reports the run, so for Ben's window the work is going on elsewhere.
  await vi.waitFor(() => expect(window.worksElsewhere(session.id)).toBe(true));
  leave();
  // Being allowed to read the session doesn't put it among Ben's own.
  const { sessions } = await ask<SessionList>(ben, "GET", CHAT.ALL_SESSIONS);
  expect(sessions).toEqual([]);
});

test("without the backend a session shows what this computer keeps of it, and the rest once it is back", async () => {
  const { person, workspace } = await signIn();
  const session = await createElsewhere(person, workspace);
  const id = await say(person, session.id, "kept");
  await say(person, session.id, "from another device");
  await vi.waitFor(() => expect(idsIn(workspace.id)).toEqual([session.id]));
  // Has the same id as the message in the backend but a much earlier time. The two have to be
  // recognised as one message later.
  const kept = { id, role: "user", created_at: new Date(0).toISOString(), content: "kept" };
  // The transcript on this computer has just the first message; the one from another device is
  // known to the backend alone.
  host.agentEngine = { readTranscript: async () => ({ exists: true, messages: [kept] }) };
  const texts = () => state().messagesBySessionId[session.id]?.map(({ content }) => content);

  beforeAnswer = () => Promise.reject(new Error("cut"));
  await window.selectSession(workspace.id, session.id);
  expect(texts()).toEqual(["kept"]);
  beforeAnswer = () => undefined;
  await window.selectSession(workspace.id, session.id);
  // The kept message isn't doubled and still stands first, before the one that came from the
  // backend.
  expect(texts()).toEqual(["kept", "from another device"]);
  // host is shared by the tests of this file, so the transcript must not stay for another one.
  delete host.agentEngine;
});
