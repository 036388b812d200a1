import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { guardExit } from "#src/shell/exitGuard.ts";
import { reportSaved, reportUnsaved, type UnsavedResource } from "#src/shell/unsavedResources.ts";
import { ToastHost } from "#src/ui/toast.tsx";
import { TabDirtyIndicator } from "../canvas/tabDirtyIndicator.tsx";
import { DirtyExitConfirmHost } from "./dirtyExitConfirmHost.tsx";

/** An editor with one note, whose disk may be full. */
const disk = { isFull: false };
const note: UnsavedResource = {
  type: "note",
  id: "1",
  title: "Angebot.md",
  spaceId: null,
  status: "dirty",
  async save() {
    if (disk.isFull) {
      reportUnsaved({ ...note, status: "error" });
      throw new Error("disk full");
    }
    reportSaved(note);
  },
};

let endGuard: () => void;
beforeEach(() => {
  endGuard = guardExit();
  disk.isFull = false;
  vi.spyOn(window, "close").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  render(
    <>
      <TabDirtyIndicator tab={{ tabKey: "note:1", type: "note", id: "1" }} isActive={false} />
      <DirtyExitConfirmHost />
      <ToastHost />
    </>,
  );
});
afterEach(() => {
  endGuard();
  act(() => reportSaved(note));
});

/** Whether the browser lets the window go without a question. */
const leave = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("a window closes over unsaved work only once it is saved", async () => {
  expect(leave()).toBe(true);
  act(() => reportUnsaved(note));
  expect(screen.getByRole("img", { name: "有未保存改动" })).toBeTruthy();

  disk.isFull = true;
  expect(leave()).toBe(false);
  expect(await screen.findByText("Angebot.md")).toBeTruthy();
  await press("保存并继续");
  expect(await screen.findByText("文档保存全部失败")).toBeTruthy();
  expect(window.close).not.toHaveBeenCalled();
  expect(screen.getByRole("img", { name: "保存失败" })).toBeTruthy();

  disk.isFull = false;
  expect(leave()).toBe(false);
  await press("保存并继续");
  await waitFor(() => expect(window.close).toHaveBeenCalledOnce());
  expect([leave(), screen.queryByRole("img")]).toEqual([true, null]);
});

test("whoever stays keeps the work, and whoever discards it is not held back again", async () => {
  act(() => reportUnsaved(note));
  leave();
  await press("取消关闭");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect([leave(), vi.mocked(window.close).mock.calls.length]).toEqual([false, 0]);
  await press("放弃改动");
  await waitFor(() => expect(window.close).toHaveBeenCalledOnce());
  expect(leave()).toBe(true);
});
