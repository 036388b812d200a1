import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { revealConversation, revealTabScope, toggleSide, useRoomStore, useTaskViewMode } from "./viewMode.ts";

const TASK = "conversation:s1";
const DESKTOP = "desktop:o1:me";

beforeEach(() => {
  useRoomStore.setState(useRoomStore.getInitialState());
  useUIStore.setState({ chatSidePanelCollapsed: false });
});

function show(scopeKey: string) {
  const { result } = renderHook(() => useTaskViewMode(scopeKey));
  return (change: () => void) => {
    act(change);
    return result.current;
  };
}

test("a task shows or hides its files, a desktop its conversation", () => {
  const task = show(TASK);
  expect(task(() => revealTabScope(TASK))).toBe("chat-focus");
  expect(task(() => toggleSide(TASK, "chat-focus"))).toBe("split");
  expect(task(() => toggleSide(TASK, "split"))).toBe("chat-focus");
  expect(task(() => revealTabScope(TASK))).toBe("split");

  const desktop = show(DESKTOP);
  expect(desktop(() => toggleSide(DESKTOP, "split"))).toBe("app-focus");
  expect(useUIStore.getState().chatSidePanelCollapsed).toBe(true);
  expect(desktop(() => revealConversation(DESKTOP))).toBe("split");
});

test("a narrow window shows what the person turned to last, and a wide one both again", () => {
  const task = show(TASK);
  task(() => revealTabScope(TASK));
  expect(task(() => useRoomStore.setState({ isNarrow: true }))).toBe("app-focus");
  expect(task(() => revealConversation(TASK))).toBe("chat-focus");
  expect(task(() => toggleSide(TASK, "chat-focus"))).toBe("app-focus");
  expect(task(() => useRoomStore.setState({ isNarrow: false }))).toBe("split");
});
