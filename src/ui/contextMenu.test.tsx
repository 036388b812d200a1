/*
 * Opens the context menu by a press on a button and follows the focus and the closing from there,
 * by mouse events and by keys. The shared opener keeps the open state, and each test hands it
 * entries or wraps it in a dialog. Opening has a fixed order: focus the button, press it, then let
 * a turn pass before the next input. The last test leaves the opener out and looks only at where
 * overlays are drawn.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { type ReactNode, useRef, useState } from "react";
import { expect, test, vi } from "vitest";
import { ContextMenu, ContextMenuItem, type ContextMenuProps } from "./contextMenu.tsx";
import { Dialog, DialogContent, DialogTitle } from "./dialog.tsx";
import { ContextMenuEntries } from "./menuEntries.tsx";
import { OverlayContainerProvider } from "./overlayContainer.tsx";

/**
 * It opens on mouse down, not on click, so the press that opens the menu is itself one that could
 * count as a press outside.
 */
function Opener({ children, ...props }: Partial<ContextMenuProps>) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button onMouseDown={() => setOpen(true)}>Open</button>
      <ContextMenu open={open} onClose={() => setOpen(false)} anchorPosition={{ x: 10, y: 10 }} {...props}>
        {children ?? <ContextMenuItem label="Rename" />}
      </ContextMenu>
    </>
  );
}

/**
 * Timers due within 5 ms run inside `act`, so their state updates are applied before the test goes
 * on.
 */
const nextTurn = () => act(() => new Promise((resolve) => setTimeout(resolve, 5)));

async function openMenu() {
  // `fireEvent` sends the event without moving the focus. The menu remembers the focused element
  // as it opens, so without this line it would have no opener to go back to.
  screen.getByText("Open").focus();
  fireEvent.mouseDown(screen.getByText("Open"));
  await nextTurn();
}

test("the press that opens the menu leaves it open; the next one outside closes it, one in a submenu does not", async () => {
  render(
    <>
      <Opener />
      <div className="context-menu context-menu--submenu">Submenu</div>
    </>,
  );
  await openMenu();
  // This element is no descendant of the menu; its class alone marks it as part of one.
  fireEvent.mouseDown(screen.getByText("Submenu"));
  fireEvent.mouseDown(screen.getByText("Rename"));
  expect(screen.getByRole("menu")).toBeTruthy();
  fireEvent.mouseDown(document.body);
  expect(screen.queryByRole("menu")).toBeNull();
});

test("the keyboard reaches every enabled entry, runs it and gives the focus back", async () => {
  const user = userEvent.setup();
  const [rename, copy] = [vi.fn(), vi.fn()];
  render(
    <Opener>
      <ContextMenuItem label="Rename" onClick={rename} closeOnClick={false} />
      <ContextMenuItem label="Share" disabled onClick={() => expect.unreachable()} />
      <ContextMenuItem label="Copy" onClick={copy} />
    </Opener>,
  );
  await openMenu();
  // With the focus on the menu itself, ArrowDown takes the first enabled entry, Rename.
  // `closeOnClick={false}` keeps the menu there for the next keys.
  await user.keyboard("{ArrowDown}{Enter}");
  expect(rename).toHaveBeenCalledTimes(1);
  fireEvent.click(screen.getByText("Share"));
  // From Rename the arrow skips Share, which the selector for enabled entries leaves out, and the
  // space runs Copy.
  await user.keyboard("{ArrowDown} ");
  expect(copy).toHaveBeenCalledTimes(1);
  expect(screen.queryByRole("menu")).toBeNull();
  expect(document.activeElement).toBe(screen.getByText("Open"));
});

test("a submenu opens by the arrow, goes back by the other, and a choice in it closes all", async () => {
  const user = userEvent.setup();
  const move = vi.fn();
  render(
    <Opener>
      <ContextMenuEntries
        entries={[
          "separator",
          false,
          "separator",
          { label: "Rename" },
          { label: "Move to", entries: [{ label: "Team", onSelect: move }, { label: "Archive" }] },
          false,
          "separator",
        ]}
      />
    </Opener>,
  );
  await openMenu();
  // Once the false entries are dropped, the separators stand only before the first entry or after
  // the last, where they divide nothing.
  expect(screen.queryByRole("separator")).toBeNull();
  // End goes to "Move to", the last entry. The arrow opens its submenu, which focuses its first
  // entry because a key was used last.
  await user.keyboard("{End}{ArrowRight}");
  expect(document.activeElement?.textContent).toBe("Team");
  await user.keyboard("{ArrowLeft}");
  expect(document.activeElement?.textContent).toBe("Move to");
  // Enter opens the submenu, Escape closes that one alone and returns to "Move to", the second
  // Enter opens it again and the third picks Team.
  await user.keyboard("{Enter}{Escape}{Enter}{Enter}");
  expect(move).toHaveBeenCalledOnce();
  expect(screen.queryByRole("menu")).toBeNull();
  expect(document.activeElement).toBe(screen.getByText("Open"));
});

test("Escape closes the menu alone, not the dialog around it", async () => {
  const user = userEvent.setup();
  render(
    <Dialog defaultOpen>
      <DialogContent>
        <DialogTitle>Files</DialogTitle>
        <Opener />
      </DialogContent>
    </Dialog>,
  );
  await openMenu();
  await user.keyboard("{Escape}");
  expect(screen.queryByRole("menu")).toBeNull();
  expect(screen.getByRole("dialog")).toBeTruthy();
  // With the menu gone, the same key now reaches the dialog.
  await user.keyboard("{Escape}");
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("overlays open inside their pane, also when they are open from the start; a dialog can be told not to", () => {
  function Pane({ children }: { children: ReactNode }) {
    // The ref is still null while the children first render, so overlays open from the start
    // cannot simply read it then.
    const ref = useRef<HTMLDivElement>(null);
    return (
      <div ref={ref} data-testid="pane">
        <OverlayContainerProvider containerRef={ref}>{children}</OverlayContainerProvider>
      </div>
    );
  }
  // Leaving `container` out and passing null differ: the first takes the pane, the second goes
  // outside it. Hence the prop is spread in only when it is null.
  const dialog = (container?: null) => (
    <Dialog defaultOpen modal={false}>
      <DialogContent
        {...(container === null && { container })}
        onInteractOutside={(event) => event.preventDefault()}
      >
        <DialogTitle>{container === null ? "Everywhere" : "Here"}</DialogTitle>
      </DialogContent>
    </Dialog>
  );
  render(
    <Pane>
      {dialog()}
      {dialog(null)}
      <ContextMenu open onClose={() => {}} anchorPosition={{ x: 1, y: 1 }}>
        <ContextMenuItem label="Rename" />
      </ContextMenu>
    </Pane>,
  );
  const pane = screen.getByTestId("pane");
  const isInPane = (text: string) => pane.contains(screen.getByText(text));
  expect([isInPane("Here"), isInPane("Everywhere"), isInPane("Rename")]).toEqual([true, false, true]);
});
