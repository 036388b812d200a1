/*
 * Drives the reveal with a faked clock, so that a picture comes only when a test moves the time
 * on. Two tests run the hook alone, one through picture frames and one through the fallback timer.
 * The third runs it inside the view that entryViewOf gives for text blocks.
 */
import { act, render, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { entryViewOf } from "#src/chat/runtime/entryViews.ts";
import "./plainViews.tsx";
import { useStreamingTextReveal } from "./textReveal.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

interface Props {
  text: string;
  isStreaming: boolean;
  frozen?: boolean;
}

const nextFrame = () => act(() => vi.advanceTimersToNextFrame());

test("a burst of words is shown over a few pictures, to its end", () => {
  const { result, rerender } = renderHook(
    ({ text, isStreaming, frozen = false }: Props) => useStreamingTextReveal(text, isStreaming, frozen),
    { initialProps: { text: "Hello", isStreaming: true } as Props },
  );
  expect(result.current).toBe("Hello");
  const text = `Hello${"x".repeat(99)}😀`;
  rerender({ text, isStreaming: true });
  expect(result.current).toBe("Hello");
  nextFrame();
  // The text is 5 + 99 + 2 = 106 units long, as the emoji takes two. 101 of them are waiting, 12%
  // of that is 12.12, and so 12 join the 5.
  expect(result.current).toHaveLength(5 + 12);

  rerender({ text, isStreaming: true, frozen: true });
  nextFrame();
  expect(result.current).toHaveLength(5 + 12);

  // the answer is complete, and goes on to its end
  rerender({ text, isStreaming: false });
  const lengths = new Set<number>();
  for (let frame = 0; frame < 60; frame++) {
    nextFrame();
    lengths.add(result.current.length);
  }
  expect(result.current).toBe(text);
  // Near the end one unit comes per frame, so the hook's count does reach 105, between the two
  // halves of the emoji. It then shows both halves, and this length isn't seen.
  expect(lengths).not.toContain(text.length - 1);

  // A text shorter than what is already shown isn't behind, so it appears at once, without a
  // frame.
  rerender({ text: "Anew", isStreaming: true });
  expect(result.current).toBe("Anew");
});

test("a window that nobody sees holds back no words", () => {
  // This stub never calls back, so the 500 ms timer alone can bring the text.
  vi.stubGlobal("requestAnimationFrame", () => 0);
  const { result, rerender } = renderHook(({ text }) => useStreamingTextReveal(text, true), {
    initialProps: { text: "" },
  });
  rerender({ text: "All of the answer" });
  expect(result.current).toBe("");
  act(() => vi.advanceTimersByTime(500));
  expect(result.current).toBe("All of the answer");
  vi.unstubAllGlobals();
});

test("words stand whole as soon as a step stands below them", () => {
  const View = entryViewOf("text")!;
  const draw = (text: string, isFollowed: boolean) => (
    <View
      entry={{ block_id: "b", block: { type: "text", text }, finalized: isFollowed } as never}
      sessionId="s"
      messageId="m"
      tabScopeKey={null}
      result={undefined}
      isLive
      isInFocus={false}
      isFollowed={isFollowed}
    />
  );
  const { container, rerender } = render(draw("I", false));
  rerender(draw("I look into the file.", false));
  expect(container.textContent).toBe("I");
  // No frame passes between these renders: being followed is enough to show the rest.
  rerender(draw("I look into the file.", true));
  expect(container.textContent).toBe("I look into the file.");
});
