/*
 * Checks how questions about unsaved work are queued, shared and answered, and what becomes of the
 * work afterwards. Requests wait as promises while the test plays the person, through
 * `saveListedResources` or `resolveDirtyExitConfirm`. The answer therefore has to come before a
 * request is awaited, or the test would hang. The queue belongs to the module, which is why a
 * logout is run before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { getMessageController } from "#src/ui/toast.tsx";
import {
  type DirtyExitRequest,
  dirtyExitConfirmStore,
  requestDirtyExitConfirm,
  resolveDirtyExitConfirm,
  saveListedResources,
  settleUnsavedWork,
} from "./dirtyExitConfirm.ts";
import { closeSpace, discardWithSpace } from "./spaceDeletion.ts";
import { listUnsavedResources, reportUnsaved, type UnsavedResource } from "./unsavedResources.ts";

const work = (id: string, save = async () => {}): UnsavedResource => ({
  type: "note",
  id,
  title: id,
  spaceId: "home",
  status: "dirty",
  save,
});
const ask = (resources: UnsavedResource[], reason: DirtyExitRequest["reason"] = "window-close") =>
  requestDirtyExitConfirm({ resources, reason });
/**
 * Reads the question on the screen, not those waiting behind it.
 */
const listed = () => dirtyExitConfirmStore.getState().resources.map(({ id }) => id);

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  await runAllResetActions("logout");
});

test("a request shares the answer to a question that names all it would lose", async () => {
  const both = ask([work("a"), work("b")]);
  // `b` is among what the open question names, so this asker joins it despite another reason, and
  // later gets only the result for `b`.
  const one = ask([work("b")], "space-delete");
  await saveListedResources();

  const result = (id: string) => ({ tabKey: `note:${id}`, isSaved: true });
  expect(await both).toEqual({ choice: "save", saveResults: [result("a"), result("b")] });
  expect(await one).toEqual({ choice: "save", saveResults: [result("b")] });
  expect(dirtyExitConfirmStore.getState().open).toBe(false);
});

test("discarding one space's work discards nothing else: a request for more is asked afterwards", async () => {
  const deletion = ask([work("a")], "space-delete");
  // The open question doesn't name `b`, so this request waits in the queue instead of joining.
  const closing = ask([work("a"), work("b")]);
  expect(listed()).toEqual(["a"]);
  resolveDirtyExitConfirm("discard");

  expect(await deletion).toEqual({ choice: "discard" });
  // Discarding passes on no saved results, so `a` stays listed in the question that follows.
  expect([dirtyExitConfirmStore.getState().reason, listed()]).toEqual(["window-close", ["a", "b"]]);
  resolveDirtyExitConfirm("cancel");
  expect(await closing).toEqual({ choice: "cancel" });
});

test("what one answer has saved isn't asked about again, and each resource has one result", async () => {
  const save = vi.fn(async () => {});
  const broken = work("b", () => Promise.reject(new Error("disk full")));
  // The same resource twice becomes one entry, keyed by `note:a`, so it is saved once and has one
  // result.
  const deletion = ask([work("a", save), work("a", save)], "space-delete");
  const closing = ask([work("a", save), broken]);
  await saveListedResources();
  expect((await deletion).saveResults).toEqual([{ tabKey: "note:a", isSaved: true }]);

  // The first answer saved `a`, which leaves the waiting question with `b` alone; the result for
  // `a` is kept and put before that for `b` in the final answer.
  expect(listed()).toEqual(["b"]);
  await saveListedResources();
  expect(await closing).toEqual({
    choice: "save",
    saveResults: [
      { tabKey: "note:a", isSaved: true },
      { tabKey: "note:b", isSaved: false },
    ],
  });
  expect(save).toHaveBeenCalledOnce();
});

test("with nothing to lose nobody is asked, and the end of the account answers whoever waits", async () => {
  expect(await ask([])).toEqual({ choice: "discard" });
  // Neither request covers the other, so these are two questions, and the reset has to cancel the
  // waiting one as well as the one shown.
  const waiting = [ask([work("a")]), ask([work("b")])];
  await runResetActions("reset", "logout");
  expect(await Promise.all(waiting)).toEqual([{ choice: "cancel" }, { choice: "cancel" }]);
});

test("a space that goes has its unsaved work saved, unless the person discarded it with the space", async () => {
  const save = vi.fn(async () => {});
  reportUnsaved(work("a", save));
  await expect(discardWithSpace("home", () => Promise.reject(new Error("offline")))).rejects.toThrow();
  // The deletion failed, so the work must still be listed as unsaved.
  expect(listUnsavedResources()).toHaveLength(1);
  await closeSpace("home");
  expect([save.mock.calls.length, listUnsavedResources()]).toEqual([1, []]);

  reportUnsaved(work("a", save));
  await discardWithSpace("home", () => closeSpace("home"));
  // The mock's count runs on from the first half: still 1 means that closing the space inside
  // `discardWithSpace` saved nothing.
  expect([save.mock.calls.length, listUnsavedResources()]).toEqual([1, []]);
});

test("a file that can't be saved is named, with where it says why", async () => {
  // The type `file` selects the message that names what stays; a failed `note` at sign-out would
  // get the general one with a count.
  const file = { ...work("notes.md", () => Promise.reject(new Error("changed"))), type: "file" };
  const leaving = settleUnsavedWork({ resources: [file], reason: "sign-out" });
  await saveListedResources();
  // The person chose to save, but a failed save turns the answer into `cancel`, so that leaving
  // stops.
  expect(await leaving).toBe("cancel");
  const [notice] = getMessageController().getVisibleItems();
  expect(notice).toMatchObject({
    content: expect.stringContaining("notes.md"),
    description: "打开它就能看到原因。",
  });
});
