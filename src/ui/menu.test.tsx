/*
 * Drives the menu and the popover through the same button with a simulated keyboard and mouse, and
 * checks where the focus goes and what the button and the roles tell assistive technology.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { IconButton } from "./button.tsx";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "./menu.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "./popover.tsx";

const more = <IconButton label="More">…</IconButton>;
const menu = (
  <Menu>
    <MenuTrigger>{more}</MenuTrigger>
    <MenuContent>
      <MenuItem>Rename</MenuItem>
    </MenuContent>
  </Menu>
);
const popover = (
  <Popover>
    <PopoverTrigger>{more}</PopoverTrigger>
    <PopoverContent>
      <button>Rename</button>
    </PopoverContent>
  </Popover>
);

test.each([
  ["a menu", menu, "{Enter}", "menuitem"],
  ["a menu", menu, "{ArrowDown}", "menuitem"],
  ["a popover", popover, "{Enter}", "button"],
])(
  "%s opens at the first key, with the keyboard in it, and gives it back",
  async (_what, overlay, key, role) => {
    const user = userEvent.setup();
    render(overlay);
    // Looked up before the opening, so that the last check compares the focus with this very
    // element.
    const button = screen.getByRole("button", { name: "More" });
    await user.tab();
    // MenuContent draws nothing until its opener is awake, so this first key must both bring up
    // the menu and open it.
    await user.keyboard(key);
    expect(document.activeElement).toBe(screen.getByRole(role, { name: "Rename" }));
    expect(button.getAttribute("aria-expanded")).toBe("true");
    await user.keyboard("{Escape}");
    expect([document.activeElement, button.getAttribute("aria-expanded")]).toEqual([button, "false"]);
  },
);

test("the button closes the popover that it has opened", async () => {
  const user = userEvent.setup();
  render(popover);
  // Looks the button up anew at each press, so the second press also needs it to be found by role
  // while the popover is open.
  const press = () => user.click(screen.getByRole("button", { name: "More" }));
  await press();
  expect(screen.getByRole("dialog", { name: "More" })).toBeTruthy();
  await press();
  expect(screen.queryByRole("dialog")).toBeNull();
});
