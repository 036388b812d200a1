/*
 * Checks that Escape reaches `onClose` directly only while nothing is written; otherwise the
 * person must first confirm the loss.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { DialogTitle } from "#src/ui/dialog.tsx";
import { WritingDialog } from "./writingDialog.tsx";

test("Escape closes a dialog at once where nothing is written, and asks where it would cost words", async () => {
  const user = userEvent.setup();
  const onClose = vi.fn();
  const dialog = (isWritten: boolean) => (
    <WritingDialog onClose={onClose} isWritten={isWritten} aria-describedby={undefined}>
      <DialogTitle>Complete task</DialogTitle>
    </WritingDialog>
  );
  const { rerender } = render(dialog(true));
  await user.keyboard("{Escape}");
  expect(onClose).not.toHaveBeenCalled();
  await user.click(screen.getByRole("button", { name: "放弃更改" }));
  expect(onClose).toHaveBeenCalledOnce();

  // The same dialog stays mounted, as `onClose` is a mock that removes nothing, so its count goes
  // on from one to two.
  rerender(dialog(false));
  await user.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledTimes(2);
});
