/*
 * Renders the stack with growing and shrinking lists. All steps use one mounted component, so the
 * place it remembers carries over from each to the next.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { ChatNoticeStack } from "./chatNoticeStack.tsx";

test("of many notices the newest shows, and the others are a press away", () => {
  const stack = (...names: string[]) => (
    <ChatNoticeStack
      notices={names.map((name) => (
        <p key={name}>{name}</p>
      ))}
    />
  );
  const shown = () => ["a", "b", "c", "d"].filter((name) => screen.queryByText(name));
  const { rerender } = render(stack("a", "b"));
  expect(shown()).toEqual(["a", "b"]);
  rerender(stack("a", "b", "c"));
  expect(shown()).toEqual(["c"]);
  fireEvent.click(screen.getByRole("button", { name: "上一条通知" }));
  expect(shown()).toEqual(["b"]);
  rerender(stack("a", "b", "c", "d"));
  expect(shown()).toEqual(["d"]);
  // Place four of four was open; the smaller of 4 and 3 is now place three, so c shows.
  rerender(stack("a", "b", "c"));
  expect(shown()).toEqual(["c"]);
  rerender(stack("a"));
  expect(shown()).toEqual(["a"]);
});
