/*
 * Checks what Enter in the search field of PickDialog picks, both with a list that has answered
 * and with one still loading. The open helper draws the dialog and returns the pick spy with a
 * change function, which redraws the same dialog with new props as a late answer would.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { PickDialog } from "./pickDialog.tsx";

/**
 * The name doubles as the id, so the ids given to onPick can be compared with names.
 */
const row = (name: string) => ({ id: name, icon: null, name, about: "" });

function open(given: { search: string; isLoading?: boolean; found?: readonly string[] }) {
  const onPick = vi.fn();
  // Both draws share one onPick, so calls from before and after a change are counted together.
  const draw = ({ search, isLoading = false, found = ["Ann"] }: typeof given) => (
    <PickDialog
      open
      onClose={vi.fn()}
      title="Send a card"
      search={search}
      onSearch={vi.fn()}
      searchLabel="Find"
      rows={found.map(row)}
      isLoading={isLoading}
      emptyText="Nobody"
      isBusy={false}
      onPick={onPick}
    />
  );
  const { rerender } = render(draw(given));
  return { onPick, change: (next: typeof given) => rerender(draw(next)) };
}

test.each([
  { search: "", picks: 0 },
  { search: "Carla", picks: 1 },
])("Enter takes the first row where something was typed: $search", async ({ search, picks }) => {
  const { onPick } = open({ search });
  await userEvent.type(screen.getByLabelText("Find"), "{Enter}");
  expect(onPick).toHaveBeenCalledTimes(picks);
});

// Two rows need an exact name: "carla" takes Carla beside Carlann, but neither Carla B nor Carla
// C. A lone Carlann isn't taken either once the words have changed to "carlan", nor is Carla after
// Tab has left the field.
test.each([
  { answer: { search: "carla", found: ["Carla"] }, picked: ["Carla"] },
  { answer: { search: "carla", found: ["Carla", "Carlann"] }, picked: ["Carla"] },
  // who is meant can only be seen
  { answer: { search: "carla", found: ["Carla B", "Carla C"] }, picked: [] },
  { answer: { search: "carlan", found: ["Carlann"] }, picked: [] },
  { answer: { search: "carla", found: ["Carla"] }, meanwhile: "{Tab}", picked: [] },
])("Enter before the list has answered takes whom the words name: $then", async (given) => {
  // Ann is already in the list while it loads, so a pick made too early would show in the next
  // check.
  const { onPick, change } = open({ search: "carla", isLoading: true });
  await userEvent.type(screen.getByLabelText("Find"), `{Enter}${given.meanwhile ?? ""}`);
  expect(onPick).not.toHaveBeenCalled();
  change(given.answer);
  expect(onPick.mock.calls.flat()).toEqual(given.picked);
});
