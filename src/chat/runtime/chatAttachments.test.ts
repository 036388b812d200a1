/*
 * Tests uploads across the composer's changes, with directUpload replaced so that each test
 * decides when and how an upload ends. The tests share one composer scope, and the later ones set
 * its text and attachments anew before they begin.
 */
import { expect, test, vi } from "vitest";
import { apiService } from "#src/services/api.ts";
import { directUpload, type UploadedFile } from "#src/services/directUpload.ts";
import { runResetActions } from "#src/services/resets.ts";
import { addFiles, addStoredFile } from "./chatAttachments.ts";
import { changeComposer, composerContent, restoreReturned, returnToComposer } from "./composerState.ts";

// The rest of the module stays real: the code under test needs its UploadCancelledError class for
// an instanceof check.
vi.mock("#src/services/directUpload.ts", async (original) => ({
  ...(await original<object>()),
  directUpload: vi.fn(),
}));

const SCOPE = "conversation:s";
const STORED = { fileId: "stored", fileName: "prices.csv", fileSize: 3 } as UploadedFile;
const PRICES = new File(["1,2"], "prices.csv", { type: "text/csv" });

test("an upload that notices only after a reconnection that it was cut off tries again", async () => {
  const first = Promise.withResolvers<UploadedFile>();
  // The first attempt hangs until the test rejects it; the second one succeeds.
  vi.mocked(directUpload).mockReturnValueOnce(first.promise).mockResolvedValueOnce(STORED);
  addFiles(SCOPE, [PRICES]);
  // The attachment is still "uploading" here, not "error", so the reset action itself retries
  // nothing. The failure that follows has to notice the reconnection.
  await runResetActions("reconnected", "o", ["chat-attachments"]);
  first.reject(new Error("socket hang up"));
  await vi.waitFor(() =>
    expect(composerContent(SCOPE).attachments).toMatchObject([{ status: "ready", fileId: "stored" }]),
  );
});

/** Whether the browser asks whoever closes the window now. */
const holdsWindow = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("a file arrives also while its message waits beside another one", async () => {
  const upload = Promise.withResolvers<UploadedFile>();
  vi.mocked(directUpload).mockReturnValueOnce(upload.promise);
  changeComposer(SCOPE, { text: "Look", attachments: [] });
  addFiles(SCOPE, [PRICES]);
  // "Look" stands in the composer, so this message waits beside it. Restoring then swaps the two,
  // and "Look" waits with its file still on the way.
  returnToComposer(SCOPE, { text: "An earlier one", attachments: [], contextRefs: [] });
  restoreReturned(SCOPE);
  // The file has no fileId yet, and being in a returned message doesn't release the window.
  expect(holdsWindow()).toBe(true);
  upload.resolve(STORED);
  await vi.waitFor(() => expect(composerContent(SCOPE).returned[0]?.attachments[0]?.status).toBe("ready"));
  expect(holdsWindow()).toBe(false);
});

test("a stored file that is gone by now doesn't go along, and whoever adds it hears so", async () => {
  changeComposer(SCOPE, { text: "", attachments: [] });
  vi.spyOn(apiService, "call").mockRejectedValueOnce(new Error("gone"));
  const file = { file_id: "gone", name: "old.csv", mime_type: "text/csv", size: 3 };
  // The attachment stands in the composer while the storage is asked, and has to be taken out
  // again after the refusal.
  expect(await addStoredFile(SCOPE, file)).toBe(false);
  expect(composerContent(SCOPE).attachments).toEqual([]);
});
