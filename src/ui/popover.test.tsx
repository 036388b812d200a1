import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { ColorPicker } from "./colorPicker.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "./popover.tsx";

test.each([
  ["takes", "presses elsewhere", ["#00ff00"]],
  ["drops", "presses Escape", []],
])("a field in a popover %s what was written there when its person %s", async (_what, how, taken) => {
  const onChange = vi.fn();
  const user = userEvent.setup();
  render(
    <>
      <ColorPicker aria-label="Ink" color="#ff0000" onChange={onChange} />
      <button type="button">Save</button>
    </>,
  );
  await user.click(screen.getByRole("button", { name: /Ink/ }));
  const field = screen.getAllByRole("textbox").at(-1)!;
  await user.clear(field);
  await user.type(field, "0f0");
  if (how === "presses Escape") await user.keyboard("{Escape}");
  else await user.click(screen.getByRole("button", { name: "Save" }));
  await vi.waitFor(() => expect(screen.queryByRole("dialog")).toBe(null));
  expect(onChange.mock.calls.flat()).toEqual(taken);
});

test("its owner may draw what opens only while it is open", async () => {
  function Owner() {
    const [isOpen, setOpen] = useState(false);
    return (
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger>
          <button type="button">Team</button>
        </PopoverTrigger>
        {isOpen && <PopoverContent>Critic</PopoverContent>}
      </Popover>
    );
  }
  const user = userEvent.setup();
  render(<Owner />);
  for (const isThere of [true, false, true]) {
    await user.click(screen.getByRole("button", { name: "Team" }));
    expect(screen.queryByText("Critic") !== null).toBe(isThere);
  }
});
