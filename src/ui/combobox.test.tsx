/*
 * Drives the select as a person would, through clicks and keys, and reads the result from the
 * roles on the page and the calls to `onSelect`. One run covers opening, searching in vain,
 * searching by label and picking.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { ComboboxSelect } from "./combobox.tsx";

/**
 * The first value is no part of its label, and two entries share a label, so only the value tells
 * them apart.
 */
const OPTIONS = [
  { value: "name", label: "Title" },
  { value: "title", label: "Owner" },
  { value: "other", label: "Owner" },
];

test("typing finds entries by their label alone, and Enter picks the one that is marked", async () => {
  const user = userEvent.setup();
  const onSelect = vi.fn();
  render(
    <ComboboxSelect
      value="gone"
      placeholder="Choose"
      options={OPTIONS}
      onSelect={onSelect}
      popoverWidth="20rem"
    />,
  );
  await user.click(screen.getByRole("combobox"));
  expect(screen.getAllByRole("option").map((option) => option.textContent)).toEqual([
    "Title",
    "Owner",
    "Owner",
  ]);
  expect(screen.getByRole("dialog").style.width).toBe("20rem");

  await user.keyboard("xyz");
  expect([screen.queryAllByRole("option"), screen.getByText("没有结果")]).toHaveLength(2);
  expect(screen.queryAllByRole("option")).toHaveLength(0);
  // "name" is a value here but in no label, so nothing may match.
  await user.keyboard("{Backspace>3/}name");
  expect(screen.queryAllByRole("option")).toHaveLength(0);
  // "own" leaves both owners; the arrow goes from the first to the second, whose value is "other".
  await user.keyboard("{Backspace>4/}own{ArrowDown}{Enter}");
  expect(onSelect).toHaveBeenCalledExactlyOnceWith("other");
  expect(screen.queryByRole("option")).toBeNull();
});
