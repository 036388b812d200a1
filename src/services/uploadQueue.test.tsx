/*
 * Checks the upload queue both by calls to its store and through the panel that shows it. The
 * store is shared by the whole module, so it is emptied and closed before each test. Most tests
 * set a task's status by hand and read the outcome back; the last two click the panel's buttons
 * and then look at the store again.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { UploadFloatPanel } from "#src/ui/uploadPanel.tsx";
import { runAllResetActions } from "./resets.ts";
import { useUploadQueueStore } from "./uploadQueue.ts";

const queue = () => useUploadQueueStore.getState();
const add = (id: string) => queue().addTask({ id, fileName: `${id}.txt`, fileSize: 2048 });
const statusOf = (id: string) => queue().tasks.find((task) => task.id === id)?.status;

beforeEach(() => {
  queue().clearAll();
  // clearAll leaves isPanelOpen as it is, so the panel has to be closed separately.
  queue().setPanel(false);
});

test("a failed retry tells why, unless the task was cancelled meanwhile", async () => {
  add("a");
  add("b");
  // What is rejected here is no Error and has no message to show, so the task gets the fallback
  // text.
  queue().registerRetryCallback("a", () => Promise.reject("odd"));
  queue().registerRetryCallback("b", async () => {
    // Cancels while the retry is still running: the error thrown next must not turn the task into
    // a failed one.
    queue().cancelTask("b");
    throw new Error("aborted");
  });
  for (const id of ["a", "b"]) {
    queue().updateTask(id, { status: "failed", error: "offline" });
    await queue().retryTask(id);
  }
  expect(queue().tasks.map(({ status, error }) => [status, error])).toEqual([
    ["cancelled", undefined],
    ["failed", "上传失败"],
  ]);
});

test("cancelling a failed task leaves it failed, but no longer to be retried", () => {
  add("a");
  const cancel = vi.fn();
  queue().registerCancelCallback("a", cancel);
  queue().registerRetryCallback("a", () => undefined);
  // Failing already drops the cancel callback, which is why it is called 0 times below.
  queue().updateTask("a", { status: "failed" });
  queue().cancelTask("a");
  expect([statusOf("a"), queue().canRetryTask("a"), cancel.mock.calls.length]).toEqual(["failed", false, 0]);
});

test("the list that somebody closed opens again for a failure, not for each step of a file", () => {
  add("a");
  queue().setPanel(false);
  const isOpenAfter = (status: "uploading" | "failed" | "queued") => {
    queue().updateTask("a", { status });
    const { isPanelOpen } = queue();
    queue().setPanel(false);
    return isPanelOpen;
  };
  // The last step opens the list because the task goes from failed back to queued, which counts as
  // a new start.
  expect((["uploading", "uploading", "failed", "queued"] as const).map(isOpenAfter)).toEqual([
    false,
    false,
    true,
    true,
  ]);
});

test("a window doesn't close over uploads without a word", () => {
  // dispatchEvent returns false once a listener has called preventDefault on a cancelable event.
  const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  add("a");
  expect(mayClose()).toBe(false);
  queue().updateTask("a", { status: "failed" });
  expect(mayClose()).toBe(true);
});

test("progress counts what is under way and done; signing out empties the queue", async () => {
  for (const id of ["done", "half", "failed"]) add(id);
  queue().updateTask("done", { status: "completed", progress: 1 });
  queue().updateTask("half", { status: "uploading", progress: 0.5 });
  queue().updateTask("failed", { status: "failed", progress: 0.9 });
  // (1 + 0.5) / 2 = 0.75: the failed task's 0.9 is in neither the sum nor the count.
  expect(queue().getOverallProgress()).toBe(0.75);
  await runAllResetActions("logout");
  expect(queue().tasks).toEqual([]);
  expect(queue().getOverallProgress()).toBe(0);
});

test("the panel opens with a new task and loses it a second after it is done", () => {
  vi.useFakeTimers();
  try {
    render(<UploadFloatPanel />);
    expect(screen.queryByRole("button")).toBeNull();
    act(() => add("a"));
    act(() => queue().updateTask("a", { status: "uploading", progress: 0.25 }));
    expect(screen.getByText("25%")).toBeTruthy();
    fireEvent.click(screen.getByRole("button", { name: "取消上传" }));
    expect(statusOf("a")).toBe("cancelled");
    // The store sets no timer of its own; the removal depends on the mounted panel.
    act(() => vi.advanceTimersByTime(1_000));
    expect(queue().tasks).toEqual([]);
  } finally {
    vi.useRealTimers();
  }
});

test("those that failed are tried again or put away together", async () => {
  const retry = vi.fn();
  for (const id of ["a", "b"]) {
    add(id);
    queue().registerRetryCallback(id, retry);
    queue().updateTask(id, { status: "failed" });
  }
  render(<UploadFloatPanel />);
  fireEvent.click(screen.getByRole("button", { name: "全部重试" }));
  // The mock reports no progress, so both tasks stay queued as retryTask left them.
  expect([retry.mock.calls.length, statusOf("a"), statusOf("b")]).toEqual([2, "queued", "queued"]);
  act(() => ["a", "b"].forEach((id) => queue().updateTask(id, { status: "failed" })));
  fireEvent.click(screen.getByRole("button", { name: "关闭失败项" }));
  expect(queue().tasks).toEqual([]);
});
