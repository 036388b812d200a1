/*
 * Drives the `useSharedCollab` hook against a socket that never answers, with fake timers that
 * move only when a test advances them. The tests follow what the hook returns as options arrive,
 * the document changes, edits are typed and the connection is replaced, up to the point where it
 * gives way to the older saving.
 */
import { act, renderHook } from "@testing-library/react";
import { StrictMode } from "react";
import { expect, it, vi } from "vitest";
import type { CollabProviderOptions } from "./collab/state.ts";
import { optionsOf, withSilentServer } from "./collab/testing.ts";
import { useSharedCollab } from "./collabDocument.ts";
import { useConnectionStateStore } from "./connectionState.ts";

// Registers the hooks that fake the timers and the socket before each test and run the logout
// resets after it, so no connection is carried over into the next.
withSilentServer();

/**
 * In development, StrictMode mounts, unmounts and mounts effects again, so taking and releasing a
 * document is exercised twice.
 */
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
  // `optionsOf` builds a new object on each call; an equal one must not cost the view its
  // document.
  rerender(optionsOf("notes"));
  expect(result.current.ydoc).toBe(notes);

  // Collects the outcome of every render, since `result.current` would show the last one alone and
  // hide a render in which the new name still came with the old document.
  const shown = new Array<unknown>();
  renderHook(
    ({ name }) => {
      const { ydoc, provider } = useSharedCollab(optionsOf(name));
      shown.push([name, ydoc === notes && ydoc !== null, provider !== null]);
    },
    { initialProps: { name: "notes" } },
  ).rerender({ name: "diary" });
  // Without this line the next one could pass for the wrong reason: it proves that the second hook
  // did get the first view's document.
  expect(shown).toContainEqual(["notes", true, true]);
  expect(shown).not.toContainEqual(["diary", true, true]);
});

it("tells editors at once of unsaved edits, and of a connection that is a new one", () => {
  const { result } = view(optionsOf("notes"));
  const { ydoc } = result.current;
  expect(result.current).toMatchObject({ hasUnsyncedEdits: false, providerGeneration: 0 });
  act(() => ydoc!.getText("body").insert(0, "typed"));
  expect(result.current.hasUnsyncedEdits).toBe(true);
  // A reconnect keeps the document with its unsent text and raises the generation from 0 to 1,
  // which is how editors notice the new connection.
  act(() => result.current.manualReconnect());
  expect(result.current).toMatchObject({ ydoc, providerGeneration: 1 });
});

it("gives way to the older saving only when the backend answers and live editing does not", () => {
  const { result } = view(optionsOf("notes"));
  const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));
  const setPhase = (phase: "connected" | "disconnected") =>
    act(() => useConnectionStateStore.setState({ phase }));
  // Time before the phase is connected does not count, and the two stretches of 59 seconds do not
  // add up.
  pass(59_000);
  setPhase("connected");
  pass(59_000);
  setPhase("disconnected");
  // Two minutes without the backend must not bring on the older saving either, as that needs the
  // backend too.
  pass(120_000);
  expect(result.current.disconnectTimedOut).toBe(false);
  setPhase("connected");
  // A full minute while connected is enough, counted anew since the phase came back.
  pass(60_000);
  expect(result.current).toMatchObject({ disconnectTimedOut: true, syncMode: "legacy" });
});
