/*
 * Checks that a registered part of the window keeps its page state while another part shows, and
 * that history steps through the places inside it. A small store holds a folder name, and the
 * registration exposes it as a place that can be read, watched, tested and returned to. The tests
 * share this store and the navigation store, so each one sets the tab it starts from or relies on
 * what came before.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { Library } from "lucide-react";
import { useState } from "react";
import { create } from "zustand";
import { expect, test, vi } from "vitest";
import { registerDomain } from "#src/shell/domains.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { OpenedDomains } from "./layout/openedDomains.tsx";
import { followPlaces, stepThroughPlaces } from "./places.ts";

const useFolder = create(() => ({ folder: "plans" }));

registerDomain({
  id: "library",
  order: 1,
  icon: Library,
  label: "sidebar:rail.domains.tasks",
  Page: preloadable(async () => ({ default: Shelf })),
  place: {
    current: () => useFolder.getState().folder,
    subscribe: useFolder.subscribe,
    isThere: (folder) => folder !== "deleted",
    goTo: (folder) => useFolder.setState({ folder: String(folder) }),
  },
});

function Shelf({ isInSight }: { isInSight: boolean }) {
  // Local state is the probe: a page mounted anew would say 0 again.
  const [taken, setTaken] = useState(0);
  const words = `${isInSight ? "in sight" : "away"}, ${taken} taken`;
  return <button onClick={() => setTaken(taken + 1)}>{words}</button>;
}

function Frame() {
  return <OpenedDomains currentTab={useMainNavStore((state) => state.currentTab)} />;
}

/**
 * The async act lets the page's pending load settle before the test goes on.
 */
const show = (tab: string) => act(async () => useMainNavStore.getState().setCurrentTab(tab));

test("a domain loads with its first opening and is found again as it was left", async () => {
  render(<Frame />);
  expect(screen.queryByRole("button")).toBeNull();
  await show("library");
  fireEvent.click(await screen.findByText("in sight, 0 taken"));
  await show("agent");
  // The page is still mounted while away, with its count, and is told so through isInSight.
  expect(screen.getByText("away, 1 taken")).toBeTruthy();
  await show("library");
  expect(screen.getByText("in sight, 1 taken")).toBeTruthy();
});

test("the way back leads through a domain's own places, past those that have gone", async () => {
  vi.useFakeTimers();
  const settle = () => vi.advanceTimersByTime(1_000);
  useMainNavStore.setState({ currentTab: "library" });
  followPlaces();
  settle();
  // Both folders stay long enough to be recorded, so going back from "letters" must skip
  // "deleted", which isThere refuses, and reach "plans".
  for (const folder of ["deleted", "letters"]) {
    useFolder.setState({ folder });
    settle();
  }
  useMainNavStore.setState({ currentTab: "me" });
  settle();

  stepThroughPlaces(-1);
  expect([useMainNavStore.getState().currentTab, useFolder.getState().folder]).toEqual([
    "library",
    "letters",
  ]);
  stepThroughPlaces(-1);
  expect(useFolder.getState().folder).toBe("plans");
  vi.useRealTimers();
});

test("a window that loads anew shows the same part as before", () => {
  vi.useFakeTimers();
  followPlaces();
  useMainNavStore.setState({ currentTab: "library" });
  vi.advanceTimersByTime(1_000);
  // No time passes after this change, so the second followPlaces brings back "library", the last
  // part that had settled.
  useMainNavStore.setState({ currentTab: "agent" });
  followPlaces();
  expect(useMainNavStore.getState().currentTab).toBe("library");
  vi.useRealTimers();
});
