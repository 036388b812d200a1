/*
 * Drives the confirm dialog through a small page with an opener button, mostly by keyboard, and
 * checks what is on screen and where the focus lands. Promises that the tests settle by hand hold
 * a confirmation open for as long as needed. Other tests replace the computed styles, so that a
 * closing dialog is still mounted when the next step reaches it. Closing by the cancel button is
 * followed by a check of the focus, which depends on the variant and the two focus props.
 */
import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { ConfirmDialog, type ConfirmDialogProps } from "./confirmDialog.tsx";

/**
 * The props are spread last, so a case can replace any default here, even `open`.
 */
function Page(props: Partial<ConfirmDialogProps> & Pick<ConfirmDialogProps, "onConfirm">) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button onClick={() => setOpen(true)}>Open</button>
      <ConfirmDialog open={open} onOpenChange={setOpen} confirmText="Go" cancelText="Back" {...props} />
    </>
  );
}

const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });

test("the dialog waits for what was confirmed, stays when it fails, and closes when it succeeds", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  // `onConfirm` reads this variable when it is called, so the promise assigned later serves the
  // second confirmation.
  let answer = Promise.withResolvers<void>();
  const user = userEvent.setup();
  render(<Page onConfirm={() => answer.promise} />);
  await user.click(button("Open"));
  await user.keyboard("{Enter}");

  expect([button("Back").disabled, button("处理中…").disabled]).toEqual([true, true]);
  // While `isBusy` is set, the dialog drops a request to close, so Escape changes nothing.
  await user.keyboard("{Escape}");
  expect(screen.getByRole("dialog")).toBeTruthy();

  const failure = new Error("no connection");
  // Rejecting inside `act` lets the catch branch run and the buttons be enabled before the checks;
  // only an enabled button can take the focus back.
  await act(async () => answer.reject(failure));
  expect(log).toHaveBeenCalledWith("操作失败:", failure);
  expect([button("Back").disabled, document.activeElement]).toEqual([false, button("Go")]);

  answer = Promise.withResolvers<void>();
  // No click is needed first: the failure left the focus on the confirm button.
  await user.keyboard("{Enter}");
  await act(async () => answer.resolve());
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  await waitFor(() => expect(document.activeElement).toBe(button("Open")));
});

/** Has dialogs keep their place until their motion has ended, as in a browser. */
function showMotion() {
  // Every call gets this same object, so writing to `animationName` later changes what the next
  // reader sees.
  const styles = { animationName: "pop", display: "block" };
  const looks = vi.spyOn(window, "getComputedStyle").mockReturnValue(styles as CSSStyleDeclaration);
  return { styles, end: () => looks.mockRestore() };
}

test("who presses twice confirms once, though the dialog is still fading away", async () => {
  const { styles, end } = showMotion();
  const onConfirm = vi.fn();
  const dialog = (open: boolean) => (
    <ConfirmDialog open={open} onOpenChange={vi.fn()} confirmText="Go" onConfirm={onConfirm} />
  );
  const { rerender } = render(dialog(true));
  const go = screen.getByText("Go");
  styles.animationName = "unpop";
  rerender(dialog(false));
  // Were the button already gone, the click below would prove nothing.
  expect(go.isConnected).toBe(true);
  await act(async () => go.click());
  expect(onConfirm).not.toHaveBeenCalled();
  end();
});

test("opened again while it fades away, it still gives the keyboard back to its opener", async () => {
  const { styles, end } = showMotion();
  render(<Page onConfirm={() => {}} />);
  const press = (name: string) => act(async () => screen.getByText(name).click());
  // A scripted `click()` does not move the focus, so the opener must be given it beforehand.
  screen.getByText("Open").focus();
  await press("Open");
  styles.animationName = "unpop";
  await press("Back");
  styles.animationName = "pop";
  await press("Open");
  end();
  await press("Back");
  await waitFor(() => expect(document.activeElement).toBe(button("Open")));
});

test.each<[string, Partial<ConfirmDialogProps>, string | undefined]>([
  ["goes back to the opener", {}, "Open"],
  ["stays away from what may be deleted", { variant: "destructive" }, undefined],
  ["goes back on request", { variant: "destructive", restoreFocusOnClose: true }, "Open"],
  [
    "goes where the caller says",
    { onRestoreFocus: () => button("Other").focus(), variant: "destructive" },
    "Other",
  ],
])("after closing, the focus %s", async (_, props, expected) => {
  const user = userEvent.setup();
  render(
    <>
      <Page onConfirm={() => {}} {...props} />
      <button>Other</button>
    </>,
  );
  await user.click(button("Open"));
  await user.click(button("Back"));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // A focus move may come after the dialog has gone; without this pause the case that expects none
  // could pass too early.
  await act(() => new Promise((resolve) => setTimeout(resolve, 10)));
  expect(document.activeElement).toBe(expected ? button(expected) : document.body);
});
