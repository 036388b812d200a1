/*
 * Drives the save through a fake host bridge on the window and a stubbed link click, so that each
 * outcome shows in the result and in whether a download began.
 */
import { expect, test, vi } from "vitest";
import { saveBlobWithDialog } from "./saveBlob.ts";

test("a file is saved where the user says, or nowhere, or else downloaded", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const download = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
  const writeBinaryFile = vi.fn(async (_path: string, _content: string | Uint8Array) => ({ success: true }));
  const showSaveDialog = vi.fn<() => Promise<string | null>>();
  const save = (path: string | null) => {
    window.Norvane = {
      showSaveDialog: showSaveDialog.mockResolvedValue(path),
      fileSystem: { writeBinaryFile },
    };
    return saveBlobWithDialog(new Blob(["é"]), "Q1/Q2: a.csv");
  };
  await expect(save("/home/a.csv")).resolves.toEqual({ status: "saved", path: "/home/a.csv" });
  expect(writeBinaryFile).toHaveBeenCalledWith("/home/a.csv", new TextEncoder().encode("é"));
  // Slash and colon each become an underscore while the blank stays.
  expect(showSaveDialog).toHaveBeenCalledWith(expect.objectContaining({ defaultPath: "Q1_Q2_ a.csv" }));
  await expect(save(null)).resolves.toEqual({ status: "cancelled" });
  expect(download).not.toHaveBeenCalled();

  // The host reports this failure without throwing, and it must still end in a download; the two
  // saves before it clicked no link.
  writeBinaryFile.mockResolvedValueOnce({ success: false });
  await expect(save("/full/a.csv")).resolves.toEqual({ status: "fallback" });
  expect(download).toHaveBeenCalledTimes(1);
});
