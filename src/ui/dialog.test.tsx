/*
 * Plays a user against rendered dialogs to pin down where keys and focus may go. One test sets
 * dialogs into separate panes and checks that each blocks its own pane alone. The others follow
 * Escape through nested dialogs, a confirmation that turns up while somebody is writing, and a key
 * still held down from opening one. Steps within a test build on each other, since focus and open
 * state carry over from key to key.
 */
import { act, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { type ReactNode, useRef, useState } from "react";
import { expect, test, vi } from "vitest";
import { IconButton } from "./button.tsx";
import { ConfirmDialog } from "./confirmDialog.tsx";
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from "./dialog.tsx";
import { OverlayContainerProvider } from "./overlayContainer.tsx";

/**
 * The button stands outside the provider but inside the box, so it plays the pane's own content:
 * an `inert` on it or above it shows that a dialog blocks this pane.
 */
function Pane({ name, children }: { name: string; children?: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  return (
    <div ref={box}>
      <button>{name}</button>
      <OverlayContainerProvider containerRef={box}>{children}</OverlayContainerProvider>
    </div>
  );
}

const dialogIn = (name: string) => (
  <Dialog defaultOpen>
    <DialogContent>
      <DialogTitle>{name}</DialogTitle>
      <input aria-label={`Text in ${name}`} />
    </DialogContent>
  </Dialog>
);

test("a dialog covers its own pane; work in another neither reaches nor closes it", async () => {
  const user = userEvent.setup();
  render(
    <>
      <Pane name="Left">{dialogIn("Export")}</Pane>
      <Pane name="Right">{dialogIn("Import")}</Pane>
      <Pane name="Free" />
    </>,
  );
  // Queries anew at each call, but throws when no dialog is left, so it suits only steps where at
  // least one stays open.
  const open = () => screen.getAllByRole("dialog").map((dialog) => dialog.textContent);
  await user.type(screen.getByLabelText("Text in Export"), "typed");
  expect(screen.getByText("Left").closest("[inert]")).not.toBeNull();
  const free = screen.getByText("Free");
  expect([free.closest("[inert]"), free.closest("[aria-hidden]")]).toEqual([null, null]);

  // The click takes the focus out of both dialogs, so the Escape after it belongs to neither and
  // both must remain.
  await user.click(free);
  await user.keyboard("{Escape}");
  expect(open()).toHaveLength(2);

  // Escape means the dialog that has the focus, though the other one is newer
  screen.getByLabelText("Text in Export").focus();
  await user.keyboard("{Escape}");
  expect(open()).toEqual([expect.stringContaining("Import")]);
  expect(screen.getByText("Left").closest("[inert]")).toBeNull();
});

test("Escape leaves one dialog after the other, also where a button with a tooltip has the focus back", async () => {
  const user = userEvent.setup();
  render(
    <Dialog defaultOpen>
      <DialogContent>
        <DialogTitle>Outer</DialogTitle>
        <Dialog>
          <DialogTrigger>
            <IconButton label="More">…</IconButton>
          </DialogTrigger>
          <DialogContent>
            <DialogTitle>Inner</DialogTitle>
          </DialogContent>
        </Dialog>
      </DialogContent>
    </Dialog>,
  );
  await user.click(screen.getByRole("button", { name: "More" }));
  await user.keyboard("{Escape}");
  expect(screen.queryByText("Inner")).toBeNull();
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "More" }));
  // The focus is back on the trigger, and this Escape must still reach the outer dialog instead of
  // being used up by the button's tooltip.
  await user.keyboard("{Escape}");
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("a question that nobody pressed for waits until they pause in writing, and takes no key before it was read", async () => {
  const user = userEvent.setup();
  const [save, onOpenChange] = [vi.fn(), vi.fn()];
  // Both drawings have the same shape, so the textarea keeps its text and focus when `open`
  // changes.
  const window = (open: boolean) => (
    <>
      <textarea aria-label="Message" />
      <ConfirmDialog open={open} onOpenChange={onOpenChange} title="Save it?" onConfirm={save} />
    </>
  );
  const { rerender } = render(window(false));
  const message = screen.getByLabelText<HTMLTextAreaElement>("Message");
  await user.type(message, "one");
  // The question comes in the middle of writing: no dialog yet, and the next keys still land in
  // the message.
  rerender(window(true));
  expect(screen.queryByRole("dialog")).toBeNull();
  await user.keyboard(" two");
  expect(message.value).toBe("one two");

  await screen.findByRole("dialog");
  // Keys typed on just as the dialog appears: none of them may confirm or cancel.
  await user.keyboard(" {Enter}{Escape}");
  // still nothing that the next blank would press
  await act(() => new Promise((resolve) => setTimeout(resolve, 600)));
  // Blank and Enter still press nothing after the wait; the Escape further down is the first key
  // that counts.
  await user.keyboard(" {Enter}");
  expect([save, onOpenChange].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  await user.keyboard("{Escape}");
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false);
});

test("the key that opens a dialog doesn't answer it, too, while it is held down", async () => {
  const user = userEvent.setup();
  const save = vi.fn();
  function Question() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <button onClick={() => setOpen(true)}>Save…</button>
        <ConfirmDialog
          open={isOpen}
          onOpenChange={setOpen}
          title="Save it?"
          confirmText="Save"
          onConfirm={save}
        />
      </>
    );
  }
  render(<Question />);
  screen.getByText("Save…").focus();
  // Nine keydowns, then one release: the first opens the dialog, and the repeats must not press
  // Save, though the focus ends up there.
  await user.keyboard("{Enter>9/}");
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "Save" }));
  expect(save).not.toHaveBeenCalled();
  await user.keyboard("{Enter}");
  expect(save).toHaveBeenCalledOnce();
});
