import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { revealConversation, revealTabScope, toggleSide, useRoomStore, useTaskViewMode } from "./viewMode.ts";

const TASK = "conversation:s1";

beforeEach(() => {
  useRoomStore.setState(useRoomStore.getInitialState());
  useUIStore.setState({ chatPosition: "middle" });
});

function show(scopeKey: string) {
  const { result } = renderHook(() => useTaskViewMode(scopeKey));
  return (change: () => void) => {
    act(change);
    return result.current;
  };
}

test("a task shows or hides what stands to the right", () => {
  const task = show(TASK);
  expect(task(() => revealTabScope(TASK))).toBe("chat-focus");
  expect(task(() => toggleSide(TASK, "chat-focus"))).toBe("split");
  expect(task(() => toggleSide(TASK, "split"))).toBe("chat-focus");
  expect(task(() => revealTabScope(TASK))).toBe("split");

  // what stands to the right gives way
  useUIStore.setState({ chatPosition: "right" });
  expect(task(() => toggleSide(TASK, "split"))).toBe("app-focus");
  expect(task(() => toggleSide(TASK, "app-focus"))).toBe("split");
});

test("a narrow window shows what the person turned to last, and a wide one both again", () => {
  const task = show(TASK);
  task(() => revealTabScope(TASK));
  expect(task(() => useRoomStore.setState({ isNarrow: true }))).toBe("app-focus");
  expect(task(() => revealConversation(TASK))).toBe("chat-focus");
  expect(task(() => toggleSide(TASK, "chat-focus"))).toBe("app-focus");
  expect(task(() => useRoomStore.setState({ isNarrow: false }))).toBe("split");
});
