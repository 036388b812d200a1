/*
 * Exercises the composer's store through its public functions, with localStorage as the part that
 * outlives a window. A send usually runs through `openAttempt`, `noteListed` and `closeAttempt`,
 * and the tests break it off at different points to see where the words end up: in the text, among
 * `returned`, or gone. A restart is played by emptying the store alone, another window by a
 * storage event made by hand. Store and localStorage are shared by the tests, so both are reset
 * after each one.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import {
  changeComposer,
  closeAttempt,
  composerContent,
  contentOfMessage,
  endRewrite,
  moveComposer,
  noteListed,
  openAttempt,
  restoreReturned,
  returnToComposer,
  rewriteInComposer,
  settleArrived,
  takeIntoComposer,
  useComposerStore,
} from "./composerState.ts";
import { buildExpertSessionPresetBlock } from "./experts.ts";
import type { ChatAttachment } from "./types.ts";
import { useChatStore } from "./useChatStore.ts";

const SCOPE = "conversation:s";
/**
 * Changes the words alone: a reply or a file that is already in the composer stays there, which
 * several tests below count on.
 */
const write = (text: string, scopeKey = SCOPE) => changeComposer(scopeKey, { text });
const text = (scopeKey = SCOPE) => composerContent(scopeKey).text;
/** The window is gone, the computer isn't. */
const openAgain = () => useComposerStore.setState({ byScope: {} });
/**
 * With a `fileId` it is an uploaded file that can be kept. Without one it holds a `File`, which
 * JSON can't carry, and is still on its way.
 */
const file = (id: string, fileId?: string): ChatAttachment => ({
  id,
  filename: `${id}.txt`,
  mimeType: "text/plain",
  size: 1,
  status: fileId ? "ready" : "uploading",
  ...(fileId ? { fileId } : { file: new File(["a"], `${id}.txt`) }),
});

beforeEach(() => fillAccountsPort({ userId: () => "ada" }));
// A logout leaves drafts in localStorage, as a test below demands, so they are cleared separately.
// Otherwise the next test, again as "ada", would begin with them.
afterEach(async () => {
  await runAllResetActions("logout");
  localStorage.clear();
});

describe("what was written stays on this computer", () => {
  test("over a restart, with the files that were uploaded", () => {
    changeComposer(SCOPE, { text: "Half a sen", attachments: [file("a", "f1"), file("b")] });
    openAgain();
    // Arrays must agree in length here, so the single entry also shows that `b`, which has no
    // `fileId`, wasn't kept.
    expect(composerContent(SCOPE)).toMatchObject({ text: "Half a sen", attachments: [{ fileId: "f1" }] });
  });

  test.each(["token_refresh_failed", "logout", "session_revoked"] as const)(
    "for its own person, after %s",
    async (end) => {
      write("Secret");
      await runAllResetActions(end);
      // The scope stays the same and only the account changes, so an empty text shows that drafts
      // are told apart by person. Going back to "ada" shows that the end of the session hid the
      // words and didn't delete them.
      fillAccountsPort({ userId: () => "bob" });
      expect(text()).toBe("");
      fillAccountsPort({ userId: () => "ada" });
      expect(text()).toBe("Secret");
    },
  );

  test("while its organisation is out of reach", async () => {
    write("For the team", "conversation:draft:w");
    await runResetActions("spaceGone", "w");
    // Without this the words could come from the store's memory, and the test would say nothing
    // about what is kept.
    openAgain();
    expect(text("conversation:draft:w")).toBe("For the team");
  });

  test("as another window writes it, without the files on their way here", () => {
    changeComposer(SCOPE, { text: "One", attachments: [file("a")] });
    // Takes the first key for the draft's own, so nothing else may stand in localStorage at this
    // point.
    const key = Object.keys(localStorage)[0]!;
    const newValue = JSON.stringify({ text: "One and two" });
    // Browsers send this event only to the other windows, so a test with a single window has to
    // send it itself. The new value names no files, yet `a` must stay, because its upload belongs
    // to this window.
    window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
    expect(composerContent(SCOPE)).toMatchObject({ text: "One and two", attachments: [{ id: "a" }] });
  });

  test("also where this window only shows it", () => {
    write("One");
    const key = Object.keys(localStorage)[0]!;
    // The store now has no entry for the scope, and the next line merely reads the draft. A change
    // from elsewhere must reach subscribers even so, or a composer that is only shown would go
    // stale.
    openAgain();
    expect(text()).toBe("One");
    const shown = vi.fn();
    const end = useComposerStore.subscribe(shown);
    window.dispatchEvent(new StorageEvent("storage", { key, newValue: JSON.stringify({ text: "Two" }) }));
    end();
    expect(shown).toHaveBeenCalled();
    expect(text()).toBe("Two");
  });

  test("also what another window was sending when it ended", async () => {
    write("Lost");
    noteListed(openAttempt(SCOPE)!.messageId);
    const [key, newValue] = Object.entries(localStorage)[0]!;
    openAgain();
    let endOther!: () => void;
    const otherEnds = new Promise<void>((resolve) => (endOther = resolve));
    // Stands in for a lock that the other window holds: the request isn't answered until
    // `endOther` is called. Until then the message counts as being sent over there and must not be
    // offered here, and afterwards it comes back as text.
    vi.spyOn(navigator, "locks", "get").mockReturnValue({ request: () => otherEnds } as never);
    window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
    expect(text()).toBe("");
    endOther();
    await vi.waitFor(() => expect(text()).toBe("Lost"));
  });

  test("also what a window was sending when it ended", () => {
    write("Lost");
    noteListed(openAttempt(SCOPE)!.messageId);
    const [key, newValue] = Object.entries(localStorage)[0]!;
    openAgain();
    write("");
    window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
    // Something new is written before the lost message has taken its place in the text. The next
    // attempt must therefore carry "Next", and "Lost" waits in `returned` without overwriting it.
    write("Next");
    expect(openAttempt(SCOPE)!.message.text).toBe("Next");
    expect(composerContent(SCOPE).returned).toMatchObject([{ text: "Lost" }]);
  });
});

describe("a message that is sent", () => {
  test("leaves the composer when it stands on the timeline, and what follows it stays", () => {
    write("Hello");
    const { messageId } = openAttempt(SCOPE)!;
    // One attempt at a time: a second call gets null while the first is open, so a double click
    // can't send twice.
    expect(openAttempt(SCOPE)).toBeNull();
    expect(text()).toBe("Hello");
    write("Hello, and");
    // Only now are the sent words taken out, and only they: "Hello, and" less "Hello" leaves ",
    // and".
    noteListed(messageId);
    expect(text()).toBe(", and");
    closeAttempt(messageId, true);
    expect(composerContent(SCOPE)).toMatchObject({ text: ", and", attempt: null });
  });

  test("comes back when it is refused, and keeps its id", () => {
    write("Hello");
    const { messageId } = openAttempt(SCOPE)!;
    noteListed(messageId);
    closeAttempt(messageId, false);
    expect(text()).toBe("Hello");
    expect(openAttempt(SCOPE)!.messageId).toBe(messageId);
    closeAttempt(messageId, false);
    // The id goes with the content. The same words tried again keep it, while changed words are
    // another message and need a new one.
    write("Hello again");
    expect(openAttempt(SCOPE)!.messageId).not.toBe(messageId);
  });

  test("takes along which message it answers, and brings that back, also over a restart", () => {
    const replyTo = { messageId: "m", preview: "Shall I?" };
    changeComposer(SCOPE, { replyTo });
    openAgain();
    write("Yes");
    const { messageId } = openAttempt(SCOPE)!;
    noteListed(messageId);
    expect(composerContent(SCOPE).replyTo).toBeUndefined();
    closeAttempt(messageId, false);
    expect(composerContent(SCOPE)).toMatchObject({ text: "Yes", replyTo });
    // Words and reply are both emptied, so what is found at the end can only have come from the
    // stored message.
    write("");
    changeComposer(SCOPE, { replyTo: undefined });
    const sent = { content: "Yes", reply_to_message_id: "m", reply_to_preview: "Shall I?" };
    returnToComposer(SCOPE, contentOfMessage(sent as StoredMessage));
    expect(composerContent(SCOPE)).toMatchObject({ text: "Yes", replyTo });
  });

  test("comes back beside what was written meanwhile, and changes places with it", () => {
    write("First");
    const { messageId } = openAttempt(SCOPE)!;
    noteListed(messageId);
    write("Second");
    closeAttempt(messageId, false);
    expect(composerContent(SCOPE)).toMatchObject({ text: "Second", returned: [{ text: "First" }] });
    restoreReturned(SCOPE);
    expect(composerContent(SCOPE)).toMatchObject({ text: "First", returned: [{ text: "Second" }] });
  });

  // In the lists "id" is a placeholder, replaced below by the real `messageId`, which isn't known
  // until the attempt is opened. "m" is some other message, so finding it alone settles nothing
  // and "Hello" stays.
  test.each([
    ["arrived", ["m", "id"], ""],
    ["was lost", ["m"], "Hello"],
  ])("when the window ended before the answer: it %s", (_what, ids, left) => {
    write("Hello");
    const { messageId } = openAttempt(SCOPE)!;
    noteListed(messageId);
    openAgain();
    expect(text()).toBe("Hello");
    settleArrived(
      "s",
      ids.map((id) => (id === "id" ? messageId : id)),
    );
    expect(text()).toBe(left);
  });
});

test("a message that came back beside another one, and arrived after all, isn't offered again", () => {
  write("First");
  const first = openAttempt(SCOPE)!.messageId;
  noteListed(first);
  write("Second");
  closeAttempt(first, false);
  // The second message is also under way when the window ends. After the restart it returns to the
  // empty text, while "First" keeps its place in `returned`, from where `settleArrived` must be
  // able to remove it by id.
  noteListed(openAttempt(SCOPE)!.messageId);
  openAgain();
  expect(composerContent(SCOPE).returned).toMatchObject([{ text: "First" }]);
  settleArrived("s", [first]);
  expect(composerContent(SCOPE)).toMatchObject({ text: "Second", returned: [] });
});

test("a new task's text goes with it into its conversation, also while it is being sent", () => {
  const draft = "conversation:draft:w";
  write("Begin", draft);
  const { messageId } = openAttempt(draft)!;
  // The attempt is still open during the move. `closeAttempt` is given no scope, so it has to find
  // the message by its id in the conversation it moved to. Afterwards neither scope may leave a
  // key behind.
  moveComposer(draft, SCOPE);
  expect([text(draft), text()]).toEqual(["", "Begin"]);
  closeAttempt(messageId, true);
  expect(text()).toBe("");
  expect(Object.keys(localStorage)).toEqual([]);
});

test("a message that is taken back costs nothing of what stands in the composer", () => {
  const back = { text: "Queued", attachments: [], contextRefs: [] };
  returnToComposer(SCOPE, back);
  expect(text()).toBe("Queued");
  write("Other words");
  returnToComposer(SCOPE, back);
  expect(composerContent(SCOPE)).toMatchObject({ text: "Other words", returned: [back] });
  const queued = { ...back, text: "Queued, too" };
  // Unlike `returnToComposer`, which leaves written words in place and puts the message beside
  // them, this puts the message into the text. What stood there goes to the front of `returned`,
  // ahead of "Queued".
  takeIntoComposer(SCOPE, queued);
  expect(composerContent(SCOPE)).toMatchObject({
    ...queued,
    returned: [{ text: "Other words" }, { text: "Queued" }],
  });
});

test("two messages that change places, also after a restart, take nothing of each other", () => {
  const replyTo = { messageId: "m", preview: "Shall I?" };
  changeComposer(SCOPE, { text: "Yes", replyTo });
  returnToComposer(SCOPE, { text: "Queued", attachments: [], contextRefs: [] });
  openAgain();
  restoreReturned(SCOPE);
  expect(composerContent(SCOPE)).toMatchObject({ text: "Queued", returned: [{ text: "Yes", replyTo }] });
  // Needs a check of its own, since `toMatchObject` ignores surplus properties. "Queued" has no
  // reply, and a swap that merely merged the two would leave it with the one of "Yes".
  expect(composerContent(SCOPE).replyTo).toBeUndefined();
});

test("words in a conversation whose workspace has gone are in the new task of the next one", async () => {
  const [gone, next] = ["gone", "next"].map(
    (id) => ({ id, name: id, type: "workspace", organization_id: "o" }) as SpaceRecord,
  );
  // The list already lacks the space that is still selected, so "next" is the only one that can
  // take over the words.
  useSpaceStore.setState({ spaces: [next!], selectedSpace: gone! });
  useChatStore.setState({ currentSessionId: "s" });
  write("half a sentence");
  await runResetActions("spaceGone", "gone");
  expect(text("conversation:draft:next")).toBe("half a sentence");
  expect(text()).toBe("");
});

test("who was chosen for the next message is still chosen after a look at an old one, and whom that one named is gone", () => {
  const expertOf = (name: string) => ({ id: name, name, skillKey: name });
  const planner = buildExpertSessionPresetBlock(expertOf("Lesson planner"));
  const old = { id: "m", role: "user", content: "Begin", content_blocks_json: [planner] } as StoredMessage;
  // The case without a choice matters as much as the one with "Lawyer": the planner named by the
  // old message must not linger where nobody was chosen before.
  for (const chosen of [undefined, expertOf("Lawyer")]) {
    changeComposer(SCOPE, { expert: chosen });
    rewriteInComposer(SCOPE, old);
    expect(composerContent(SCOPE)).toMatchObject({ text: "Begin", expert: { name: "Lesson planner" } });
    endRewrite(SCOPE, old);
    expect(composerContent(SCOPE)).toMatchObject({ text: "", returned: [] });
    expect(composerContent(SCOPE).expert).toEqual(chosen);
  }
});
