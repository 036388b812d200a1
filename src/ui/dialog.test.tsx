import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { type ReactNode, useRef } from "react";
import { expect, test } from "vitest";
import { IconButton } from "./button.tsx";
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from "./dialog.tsx";
import { OverlayContainerProvider } from "./overlayContainer.tsx";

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
  const open = () => screen.getAllByRole("dialog").map((dialog) => dialog.textContent);
  await user.type(screen.getByLabelText("Text in Export"), "typed");
  expect(screen.getByText("Left").closest("[inert]")).not.toBeNull();
  const free = screen.getByText("Free");
  expect([free.closest("[inert]"), free.closest("[aria-hidden]")]).toEqual([null, null]);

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
  await user.keyboard("{Escape}");
  expect(screen.queryByRole("dialog")).toBeNull();
});
