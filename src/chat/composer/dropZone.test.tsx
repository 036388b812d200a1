/*
 * Checks what a drop leaves in the composer's state and what the person is told. The cases share
 * one helper that fills imitation drag data, renders the zone, fires the drop and unmounts again.
 * The state lives outside the component, so it can be read after the unmount, and the cases count
 * on the reset after each test to start empty. Where a stored file is looked up, a spy stands in
 * for the server call.
 */
import { cleanup, createEvent, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MessageAttachment } from "#protocol/agent/messages.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { CONTEXT_DRAG_TYPE, MAX_ATTACHMENTS } from "#src/chat/runtime/constants.ts";
import {
  writeAttachmentDragData,
  writeContextDragData,
  writeSelectionDragData,
} from "#src/chat/runtime/dragData.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import { ComposerDropZone } from "./dropZone.tsx";

const SCOPE = "conversation:s";
const REF = { id: "file:f", type: "file", resourceId: "f", label: "Prices", spaceName: "Shop" };
/**
 * Its url is the outdated one; the test of sending again expects the address from the server's
 * answer in its place.
 */
const SENT: MessageAttachment = {
  type: "image",
  filename: "corner.png",
  mime_type: "image/png",
  size: 3,
  file_id: "stored",
  url: "https://expired",
};

/**
 * Asks for setData alone, so the real writers and a hand-made one fit equally.
 */
type Write = (transfer: Pick<DataTransfer, "setData">) => void;

function drop(write: Write) {
  const data = new Map<string, string>();
  write({ setData: (type, value) => void data.set(type, value) });
  // Mimics the browser's DataTransfer, whose getData gives an empty string for a type that isn't
  // there.
  const dataTransfer = { types: [...data.keys()], getData: (type: string) => data.get(type) ?? "" };
  render(
    <ComposerDropZone scopeKey={SCOPE} sessionId="s" spaceId="w">
      here
    </ComposerDropZone>,
  );
  // Created by hand instead of through `fireEvent.drop`, so the event can be returned and its
  // defaultPrevented examined.
  const event = createEvent.drop(screen.getByText("here"), { dataTransfer });
  fireEvent(screen.getByText("here"), event);
  // Unmounts within the helper, or a second drop in the same test would find two elements with the
  // text "here".
  cleanup();
  return event;
}

beforeEach(() => {
  // Silences the toast and counts its calls, which is how the cases tell a refusal from a drop
  // that was taken.
  vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  runAllResetActions("logout");
  vi.restoreAllMocks();
});

test("a tab becomes a reference, once only", () => {
  drop((transfer) => writeContextDragData(transfer, REF));
  drop((transfer) => writeContextDragData(transfer, REF));
  expect(composerContent(SCOPE).contextRefs).toEqual([REF]);
  expect(toast.warning).not.toHaveBeenCalled();
});

test("of several things in the library all but folders go along", async () => {
  const stored = { file_id: "stored", file_size: 3, access_url: "https://fresh", cdn_url: "" };
  vi.spyOn(apiService, "call").mockResolvedValue(stored);
  const file = { name: "corner.png", file_id: "stored", mime_type: "image/png", size: 3 };
  drop((transfer) => writeSelectionDragData(transfer, { refs: [REF], files: [file], hasFolders: true }));
  // Checked without waiting: the attachment has to be listed as soon as the drop has been handled,
  // before the server's answer.
  expect(composerContent(SCOPE)).toMatchObject({
    contextRefs: [REF],
    attachments: [{ filename: "corner.png" }],
  });
  // One warning, for the folder; the reference and the file beside it were still taken.
  expect(toast.warning).toHaveBeenCalledOnce();
});

test("a message's file goes along again, with the address that it has now", async () => {
  const stored = { file_id: "stored", file_size: 3, access_url: "https://fresh", cdn_url: "" };
  vi.spyOn(apiService, "call").mockResolvedValue(stored);
  drop((transfer) => writeAttachmentDragData(transfer, SENT));
  expect(composerContent(SCOPE).attachments).toMatchObject([{ status: "uploading" }]);
  // The second drop must come after the first has settled, so that it meets a finished attachment.
  await vi.waitFor(() => expect(composerContent(SCOPE).attachments[0]!.status).toBe("ready"));
  drop((transfer) => writeAttachmentDragData(transfer, SENT));
  // For arrays toMatchObject also compares the length, so a second entry for the same file would
  // fail here.
  expect(composerContent(SCOPE).attachments).toMatchObject([
    { fileId: "stored", filename: "corner.png", type: "image", remoteUrl: "https://fresh" },
  ]);
});

/**
 * Goes around the writers to put in text that they would never produce, such as a lone brace.
 */
const raw =
  (data: string): Write =>
  (transfer) =>
    transfer.setData(CONTEXT_DRAG_TYPE, data);

test.each<[string, Write, string]>([
  ["a tab that no agent can be pointed to", (transfer) => writeContextDragData(transfer, undefined), "标签"],
  ["what can't be read", raw("{"), "无效"],
  ["a reference that no message carries", raw(JSON.stringify({ ...REF, type: "window" })), "无效"],
  ["a file that is gone", (transfer) => writeAttachmentDragData(transfer, SENT), "corner.png"],
])("%s is refused in words", async (_what, write, words) => {
  // Matters for the last row alone; the other three are refused while their data is parsed, before
  // a call.
  vi.spyOn(apiService, "call").mockRejectedValue(new Error("404"));
  expect(drop(write).defaultPrevented).toBe(true);
  // The file that is gone is refused only once the rejected call has come back, hence the wait.
  await vi.waitFor(() =>
    expect(toast.warning).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(words)),
  );
  expect(composerContent(SCOPE)).toMatchObject({ contextRefs: [], attachments: [] });
});

test("a full composer says so", () => {
  // Fills the composer to its limit. No file id equals "stored", so the refusal can't come from a
  // duplicate.
  const attachments = Array.from({ length: MAX_ATTACHMENTS }, (_, place) => ({
    id: `${place}`,
    fileId: `${place}`,
    filename: "a",
    mimeType: "text/plain",
    size: 1,
    status: "ready" as const,
  }));
  changeComposer(SCOPE, { attachments });
  drop((transfer) => writeAttachmentDragData(transfer, SENT));
  expect(toast.warning).toHaveBeenCalledOnce();
  expect(composerContent(SCOPE).attachments).toEqual(attachments);
});

test("dragged text is left to the field", () => {
  // Plain text is no type that the zone takes, so the browser's own handling must stay in force.
  expect(drop((transfer) => transfer.setData("text/plain", "words")).defaultPrevented).toBe(false);
});
