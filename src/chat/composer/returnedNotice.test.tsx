/*
 * Drives the notice through the real composer state: messages are put back by its functions, then
 * the rendered rows are read and clicked. The tests use different scope keys, "x" and "y", so
 * neither sees the other's content.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { changeComposer, composerContent, returnToComposer } from "#src/chat/runtime/composerState.ts";
import { ReturnedNotice } from "./returnedNotice.tsx";

test("each message that came back beside others shows its words, and can be gone on with", () => {
  changeComposer("x", { text: "Now" });
  for (const text of ["First", "Second"]) returnToComposer("x", { text, attachments: [], contextRefs: [] });
  render(<ReturnedNotice scopeKey="x" />);
  expect(screen.getByText("Second")).toBeTruthy();
  // The latest stands first, so button 0 belongs to "Second" and button 1 to "First".
  fireEvent.click(screen.getAllByRole("button", { name: "恢复" })[1]!);
  expect(composerContent("x").text).toBe("First");
  // What was being written changes places with the restored message and is now in the notice.
  expect(screen.getByText("Now")).toBeTruthy();
  expect(screen.getByText("Second")).toBeTruthy();
});

test("a form that came back without words is known by its title", () => {
  const preset = {
    instanceId: "1",
    presetId: "p",
    form: { labelKey: "Poster" },
    state: {},
    activeAddonKeys: [],
  };
  changeComposer("y", { returned: [{ text: "", attachments: [], contextRefs: [], preset }] });
  render(<ReturnedNotice scopeKey="y" />);
  expect(screen.getByText("Poster")).toBeTruthy();
});
