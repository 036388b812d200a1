import { act, renderHook } from "@testing-library/react";
import { StrictMode } from "react";
import { expect, it, vi } from "vitest";
import type { CollabProviderOptions } from "./collab/state.ts";
import { optionsOf, withSilentServer } from "./collab/testing.ts";
import { useSharedCollab } from "./collabDocument.ts";
import { useConnectionStateStore } from "./connectionState.ts";

withSilentServer();

const view = (initialProps: CollabProviderOptions | null) =>
  renderHook((props: CollabProviderOptions | null) => useSharedCollab(props), {
    initialProps,
    wrapper: StrictMode,
  });

it("waits for its options, and never shows one document under another's name", () => {
  const { result, rerender } = view(null);
  expect(result.current).toMatchObject({
    status: "initial",
    ydoc: null,
    syncModeReason: "collab_unavailable",
  });

  rerender(optionsOf("notes"));
  const notes = result.current.ydoc;
  expect(result.current).toMatchObject({ status: "connecting", syncMode: "collab", canEdit: true });
  rerender(optionsOf("notes"));
  expect(result.current.ydoc).toBe(notes);

  const shown = new Array<unknown>();
  renderHook(
    ({ name }) => {
      const { ydoc, provider } = useSharedCollab(optionsOf(name));
      shown.push([name, ydoc === notes && ydoc !== null, provider !== null]);
    },
    { initialProps: { name: "notes" } },
  ).rerender({ name: "diary" });
  expect(shown).toContainEqual(["notes", true, true]);
  expect(shown).not.toContainEqual(["diary", true, true]);
});

it("gives way to the older saving only when the backend answers and live editing does not", () => {
  const { result } = view(optionsOf("notes"));
  const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));
  const setPhase = (phase: "connected" | "disconnected") =>
    act(() => useConnectionStateStore.setState({ phase }));
  pass(59_000);
  setPhase("connected");
  pass(59_000);
  setPhase("disconnected");
  pass(120_000);
  expect(result.current.disconnectTimedOut).toBe(false);
  setPhase("connected");
  pass(60_000);
  expect(result.current).toMatchObject({ disconnectTimedOut: true, syncMode: "legacy" });
});
