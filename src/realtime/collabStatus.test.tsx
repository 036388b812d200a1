/*
 * Renders the two components that tell a user about the connection: the indicator that offers to
 * reconnect and the overlay of a closed document. Both are checked through their roles and
 * accessible names, as a screen reader would meet them.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it, vi } from "vitest";
import { closeMessage } from "./collab/serverMessage.ts";
import { CollabCloseCode } from "./collabCloseCodes.ts";
import { CollabStatusIndicator, ForceCloseOverlay } from "./collabStatus.tsx";

// Each row gives the status, the connection status and the button's label, null where there must
// be no button. The first row shows that a stuck connection is reported even if the document
// counts as synced; the last, that a force-closed one offers no reconnect here.
it.each([
  ["synced", "stuck-connecting", "Connection issue, retrying… — Click to reconnect"],
  ["disconnected", "reconnecting", "Offline — Click to reconnect"],
  ["connecting", "connecting", "Connecting… — Click to reconnect"],
  ["syncing", "connected", null],
  ["synced", "connected", null],
  ["force-closed", "failed", null],
] as const)("with %s and %s offers %j", async (status, connectionStatus, name) => {
  const onReconnect = vi.fn();
  render(<CollabStatusIndicator {...{ status, connectionStatus, onReconnect }} compact />);
  // Querying all buttons gives an empty list where there is none, so one assertion serves both
  // kinds of row and also catches a second button.
  expect(screen.queryAllByRole("button").map((button) => button.getAttribute("aria-label"))).toEqual(
    name ? [name] : [],
  );
  if (!name) return;
  await userEvent.click(screen.getByRole("button"));
  expect(onReconnect).toHaveBeenCalledOnce();
});

it("says why a document was closed and whether edits are waiting, and reloads where that helps", () => {
  const { rerender } = render(
    <ForceCloseOverlay
      message={closeMessage(CollabCloseCode.AUTH_FAILED)}
      onReload={vi.fn()}
      hasUnsavedEdits
    />,
  );
  // The pattern fixes the order too: the reason first, then the note on waiting edits, then the
  // button.
  expect(screen.getByRole("alertdialog", { name: "Disconnected" }).textContent).toMatch(
    /🔒.*please sign in again.*saved locally.*Reload/,
  );
  // Now without `hasUnsavedEdits`, so the text must say that everything is saved.
  rerender(
    <ForceCloseOverlay message={closeMessage(CollabCloseCode.DOCUMENT_TOO_LARGE)} onReload={vi.fn()} />,
  );
  expect(screen.getByRole("alertdialog").textContent).toContain("All your data has been saved.");
  // The reload handler is passed here as well, yet no button appears: the close code decides that.
  expect(screen.queryByRole("button")).toBeNull();
});
