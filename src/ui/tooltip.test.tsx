/*
 * Checks what a tooltip tells a screen reader and which ways of reaching a control open it. The
 * tests use real timers and simulated pointer and key input, so the hover delay really passes.
 */
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { IconButton } from "./button.tsx";
import { Tooltip, TooltipProvider } from "./tooltip.tsx";

test("a tooltip describes its control to a screen reader where it says more than its name", async () => {
  const user = userEvent.setup();
  render(
    <TooltipProvider>
      <Tooltip content="/home/ada/shop">
        <button>Shop</button>
      </Tooltip>
      <IconButton label="Search" shortcut="F3">
        …
      </IconButton>
    </TooltipProvider>,
  );
  // Expecting the words themselves also rules out `aria-describedby`, which would give an id here.
  const descriptions = () =>
    screen
      .getAllByRole("button")
      .map((button) => button.getAttribute("aria-description") ?? button.getAttribute("aria-describedby"));
  // from the start: what changes once somebody has come is said again
  expect(descriptions()).toEqual(["/home/ada/shop", "F3"]);
  await user.tab();
  await user.tab();
  expect(screen.getByRole("tooltip").textContent).toBe("Search F3");
  expect(descriptions()).toEqual(["/home/ada/shop", "F3"]);
});

test("a control explains itself to whoever rests on it or reaches it by keys, not to who passes or presses it", async () => {
  const user = userEvent.setup();
  render(
    <TooltipProvider>
      <IconButton label="Rename">…</IconButton>
      <IconButton label="Delete">…</IconButton>
    </TooltipProvider>,
  );
  const [rename, remove] = screen.getAllByRole("button");
  const shown = () => screen.queryByRole("tooltip")?.textContent;
  // Longer than the 500 ms hover delay, so a tooltip that was going to open would have done so.
  const rest = () => new Promise((rested) => setTimeout(rested, 600));

  await user.hover(rename!);
  // Leaves the first button before its delay is over, so only the second may open.
  await user.hover(remove!);
  expect(shown()).toBeUndefined();
  await waitFor(() => expect(shown()).toBe("Delete"));
  // said as the button's name already
  expect(remove!.hasAttribute("aria-describedby")).toBe(false);
  await user.click(remove!);
  await waitFor(() => expect(shown()).toBeUndefined());
  await user.unhover(remove!);
  // The press closed the tooltip; waiting here shows that none opens late after the pointer has
  // gone.
  await rest();
  expect(shown()).toBeUndefined();

  // The click left the focus on the second button. Tab counts as moving, so the focus opens the
  // tooltip without the hover delay.
  await user.tab({ shift: true });
  expect(document.activeElement).toBe(rename);
  expect(shown()).toBe("Rename");
  await user.keyboard("{Escape}");
  expect(shown()).toBeUndefined();
});
