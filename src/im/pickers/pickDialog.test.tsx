import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { PickDialog } from "./pickDialog.tsx";

test.each([
  { search: "", isLoading: false, picks: 0 },
  { search: "Carla", isLoading: true, picks: 0 },
  { search: "Carla", isLoading: false, picks: 1 },
])("Enter takes the first row only where it answers what was typed: $search $isLoading", async (given) => {
  const onPick = vi.fn();
  render(
    <PickDialog
      {...given}
      open
      onClose={vi.fn()}
      title="Send a card"
      onSearch={vi.fn()}
      searchLabel="Find"
      rows={[{ id: "ann", icon: null, name: "Ann", about: "" }]}
      emptyText="Nobody"
      isBusy={false}
      onPick={onPick}
    />,
  );
  await userEvent.type(screen.getByLabelText("Find"), "{Enter}");
  expect(onPick).toHaveBeenCalledTimes(given.picks);
});
