/*
 * Checks how a draft with words, card and files becomes messages, and what is left in the field
 * when a part fails, is taken out or is refused. The writing state and the drafts are the real
 * ones; the upload and the store's sendMessage and editMessage are replaced, so each test sets how
 * they end and reads what was sent. Most tests fill conversation "c" with changeWriting, run
 * sendWriting or submitEdit, and compare both the sent messages and the remaining state.
 */
import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { ApiError } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import { imDrafts } from "../model/drafts.ts";
import { conversationOf, messageOf } from "../model/testing.ts";
import { useIMStore } from "../useIMStore.ts";
import { overallProgress, removePendingFile, sendWriting, submitEdit } from "./sendWriting.ts";
import { changeWriting, leaveWriting, useWriting, writingIn } from "./writing.ts";

/**
 * The mock below is moved above the imports when the test runs, so the function it uses has to be
 * created up there too.
 */
const uploads = vi.hoisted(() => vi.fn());
// Only the upload is replaced. The rest of the module stays real, as the test of a removed file
// needs its error class.
vi.mock("#src/services/directUpload.ts", async (load) => ({
  ...(await load<object>()),
  uploadIMAttachment: uploads,
}));

const sendMessage = vi.fn(async () => true);
/**
 * The id is also the file's name, and the upload below answers with the name as file_id, so the
 * sent metadata tells which file it was.
 */
const file = (id: string, type = "text/plain") => ({
  id,
  file: new File(["x"], id, { type }),
  isImage: type.startsWith("image/"),
});
/**
 * The messages handed to sendMessage, in the order of the calls.
 */
const sent = () => sendMessage.mock.calls.map(([message]: unknown[]) => message);

beforeEach(() => {
  vi.spyOn(toast, "error");
  vi.spyOn(console, "error").mockReturnValue();
  uploads.mockImplementation(async ({ name }: File) => ({ file_id: name, access_url: "/a", cdn_url: "/c" }));
  useIMStore.setState({ conversations: [conversationOf()], sendMessage });
});
// The tests share conversation "c", so state in modules or in localStorage would otherwise reach
// the next one.
afterEach(async () => {
  await runAllResetActions("logout");
  localStorage.clear();
  vi.clearAllMocks();
});

test("words go once: with the card, else with the first file, else alone", async () => {
  const replyTo = messageOf(3);
  const mentions = { mentioned_user_ids: ["ben"] };
  const card = { type: "table", resource_id: "t", name: "Prices" };
  // What a message has once an earlier one took the words and the reply.
  const none = { content: "", replyTo: null };

  // The spaces around the words are there to show that they are trimmed before sending.
  changeWriting("c", { content: " See here ", replyTo, files: [file("a.png", "image/png"), file("b")] });
  await sendWriting("c", mentions);
  expect(sent()).toEqual([
    {
      convId: "c",
      content: "See here",
      replyTo,
      messageType: MESSAGE_TYPE.IMAGE,
      metadata: { ...mentions, file_id: "a.png" },
    },
    { convId: "c", ...none, messageType: MESSAGE_TYPE.FILE, metadata: { file_id: "b" } },
  ]);
  expect(writingIn("c")).toMatchObject({ ...none, files: [], isHeld: false, progress: null });

  // Forgets the calls of the part before, so that sent() starts empty again.
  sendMessage.mockClear();
  changeWriting("c", { content: "Prices", card, files: [file("b")] });
  await sendWriting("c", mentions);
  expect(sent()).toEqual([
    expect.objectContaining({
      content: "Prices",
      messageType: MESSAGE_TYPE.CARD,
      metadata: { ...mentions, card },
    }),
    expect.objectContaining({ ...none, metadata: { file_id: "b" } }),
  ]);

  sendMessage.mockClear();
  // Only spaces and nothing beside them: no message goes out.
  changeWriting("c", { content: "  " });
  await sendWriting("c", {});
  expect(sent()).toEqual([]);
});

test("an agent that is asked about several files hears of it with the last", async () => {
  const asked = { mentioned_agent_ids: ["pellor"] };
  changeWriting("c", { content: "Compare", files: [file("a"), file("b")] });
  await sendWriting("c", asked);
  expect(sent()).toMatchObject([
    { content: "", metadata: { file_id: "a" } },
    { content: "Compare", metadata: { ...asked, file_id: "b" } },
  ]);
  // The comparison above ignores properties it doesn't name, so the absence of the agent from the
  // first message needs a check of its own.
  expect(sent()[0]).not.toHaveProperty("metadata.mentioned_agent_ids");
});

test("a file that fails waits with those behind it, and the words with them", async () => {
  // Only the first upload fails; the second attempt below gets the usual answer again.
  uploads.mockRejectedValueOnce(new Error("no room"));
  changeWriting("c", { content: "All three", files: [file("a"), file("b")] });
  await sendWriting("c", {});
  // The upload of "b" would succeed, but it isn't sent ahead of "a", which keeps the order and the
  // words together.
  expect(sent()).toEqual([]);
  expect(writingIn("c")).toMatchObject({
    content: "All three",
    isHeld: false,
    files: [
      { id: "a", hasFailed: true, isSending: false },
      { id: "b", isSending: false },
    ],
  });
  // Sending again takes up the failed file as well, and the words go with it as the first.
  await sendWriting("c", {});
  expect(sent()).toMatchObject([{ content: "All three", metadata: { file_id: "a" } }, { content: "" }]);
});

test("what somebody writes while files are on their way stays, and goes by itself", async () => {
  // Two promises that the test settles itself, so it can type and send between the end of one
  // upload and the next.
  const [first, last] = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
  uploads.mockReturnValueOnce(first.promise).mockReturnValueOnce(last.promise);
  changeWriting("c", { content: "First", files: [file("a"), file("b")] });
  const sending = sendWriting("c", {});
  // they type on in the field where the words still wait
  changeWriting("c", { content: "First and" });
  first.resolve({ file_id: "a" });
  await vi.waitFor(() => expect(sent()).toHaveLength(1));
  // "First" has gone with file "a", so only what was typed behind it remains of "First and".
  expect(writingIn("c").content).toBe(" and");
  changeWriting("c", { content: "Second" });
  // File "b" is still on its way here. This sending takes the new words alone and doesn't send the
  // file a second time.
  await sendWriting("c", {});
  changeWriting("c", { content: "Third" });
  last.resolve({ file_id: "b" });
  await sending;
  expect(sent()).toMatchObject([{ content: "First" }, { content: "Second" }, { content: "" }]);
  // The end of the first sending must not clear words that were written after it began.
  expect(writingIn("c").content).toBe("Third");
});

test("what somebody writes on stands below words whose file has failed", async () => {
  const upload = Promise.withResolvers<object>();
  uploads.mockReturnValueOnce(upload.promise);
  changeWriting("c", { content: "Here is the plan", files: [file("a")] });
  const sending = sendWriting("c", {});
  // Typed straight on behind the waiting words, with no space, to show that the line break below
  // comes from the failure.
  changeWriting("c", { content: "Here is the planAnd the menu?" });
  upload.reject(new Error("offline"));
  await sending;
  expect(writingIn("c").content).toBe("Here is the plan\nAnd the menu?");
});

test("without its file the words stay in the field", async () => {
  uploads.mockImplementationOnce(
    (_file, _conversation, _show, signal: AbortSignal) =>
      new Promise((_, reject) => {
        // Plays an upload that ends only when it is cancelled: taking the file out aborts the
        // signal, and the promise rejects with the error for a cancelled upload.
        signal.addEventListener("abort", async () => {
          const { UploadCancelledError } = await import("#src/services/directUpload.ts");
          reject(new UploadCancelledError());
        });
      }),
  );
  changeWriting("c", { content: "Look", files: [file("a")] });
  const sending = sendWriting("c", {});
  // The words are held while the file that will carry them is being uploaded.
  expect(writingIn("c").isHeld).toBe(true);
  removePendingFile("c", "a");
  await sending;
  expect(sent()).toEqual([]);
  expect(writingIn("c")).toMatchObject({ content: "Look", isHeld: false, files: [] });
});

test("a refused change keeps its words, and the draft beside it waits", async () => {
  // Refused the first time and accepted from then on, so the same edit can be submitted twice.
  const editMessage = vi.fn().mockRejectedValueOnce(new Error("too late")).mockResolvedValue(undefined);
  useIMStore.setState({ editMessage });
  const editing = { message: messageOf(1), content: "Better" };
  changeWriting("c", { content: "A draft", editing });
  await submitEdit("c", {});
  // After the refusal the edit is still open with its words, and the field is free for another
  // attempt.
  expect(writingIn("c")).toMatchObject({ editing, isHeld: false });
  await submitEdit("c", { mentioned_user_ids: ["ben"] });
  // The mentions say nothing of mention_all, yet the change carries it as false.
  const changes = { content: "Better", mentioned_user_ids: ["ben"], mention_all: false };
  expect(editMessage).toHaveBeenLastCalledWith(editing.message, changes);
  expect(writingIn("c")).toMatchObject({ content: "A draft", editing: null });

  // somebody has recalled the message: its new words are kept
  editMessage.mockRejectedValueOnce(new ApiError("gone", 404));
  // A 404 is treated unlike the refusal above: the edit ends, and its words go on a new line below
  // the draft.
  changeWriting("c", { editing });
  await submitEdit("c", {});
  expect(writingIn("c")).toMatchObject({ content: "A draft\nBetter", editing: null, isHeld: false });
});

test("what is half-written is there again after a reload", () => {
  changeWriting("c", { content: "Half a sen" });
  // Leaving the conversation stands in for the reload; the words have to be there when it is read
  // again.
  leaveWriting("c");
  expect(writingIn("c").content).toBe("Half a sen");
  // An emptied field leaves no empty draft behind: the stored one is gone altogether.
  changeWriting("c", { content: "" });
  expect(imDrafts.read("c")).toBeNull();
});

test("words that the person writes in another window show in this one", () => {
  const seen = renderHook(() => useWriting("c")).result;
  imDrafts.keep("c", { content: "From there" });
  // Found by its ending, so that the test doesn't depend on how the rest of the key is built.
  const key = Object.keys(localStorage).find((name) => name.endsWith(":c"))!;
  // Browsers send this event only to the other windows, never to the one that wrote, so the test
  // sends it by hand.
  act(() => void dispatchEvent(new StorageEvent("storage", { key, newValue: localStorage.getItem(key) })));
  expect(seen.current.content).toBe("From there");
});

test("progress counts all files of a sending", () => {
  // One file is done and half of the next, out of four: (1 + 0.5) / 4 is 37.5 percent.
  expect(overallProgress(1, 0.5, 4)).toBe(37.5);
});
