import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { IconButton } from "./button.tsx";
import { TooltipProvider } from "./tooltip.tsx";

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
  const rest = () => new Promise((rested) => setTimeout(rested, 600));

  await user.hover(rename!);
  await user.hover(remove!);
  expect(shown()).toBeUndefined();
  await waitFor(() => expect(shown()).toBe("Delete"));
  expect(screen.getByRole("button", { description: "Delete" })).toBe(remove);
  await user.click(remove!);
  await waitFor(() => expect(shown()).toBeUndefined());
  await user.unhover(remove!);
  await rest();
  expect(shown()).toBeUndefined();

  await user.tab({ shift: true });
  expect(document.activeElement).toBe(rename);
  expect(shown()).toBe("Rename");
  await user.keyboard("{Escape}");
  expect(shown()).toBeUndefined();
});
