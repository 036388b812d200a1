/*
 * Runs the re-upload on a deck store filled with four pictures and a fake upload that takes only
 * the first, then checks the counts, the files sent and what the deck holds afterwards.
 */
import { expect, test, vi } from "vitest";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { createDeck } from "../store/deck.ts";
import { reuploadOfflineImages } from "./reuploadOfflineImages.ts";

test("pictures that stand in a deck with their bytes are uploaded one by one; what fails stays for the next time", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { store } = createDeck();
  const picture = (id: string, src: string) => ({ id, type: "image", src, offlinePendingUpload: true });
  const data = (text: string) => `data:image/webp;base64,${btoa(text)}`;
  // "c" is pending, but its header lacks "base64", so making its file throws before the upload is
  // called; "d" has no bytes to send. Hence a total of 3 with only two files sent.
  const elements = [
    picture("a", data("first")),
    picture("b", data("second")),
    picture("c", "data:image/png,plain"),
    picture("d", "https://example.org/there.png"),
  ];
  store.getState().setPresentation(projectToPresentation({ pages: [{ id: "p", elements }] }));
  const sent: [string, string, string][] = [];
  const upload = async (file: File) => {
    const text = await file.text();
    // The name holds the current time, so its digits are masked to compare it.
    sent.push([file.name.replace(/\d+/, "…"), file.type, text]);
    return text === "first" ? "norvane-file://asset/f" : undefined;
  };
  const onUploaded = vi.fn();
  expect(await reuploadOfflineImages(upload, onUploaded, store)).toEqual({ success: 1, total: 3 });
  expect(sent).toEqual([
    ["reupload-….webp", "image/webp", "first"],
    ["reupload-….webp", "image/webp", "second"],
  ]);
  expect(onUploaded).toHaveBeenCalledOnce();
  const [first, second] = store.getState().presentation!.pages[0]!.elements;
  expect(first).toMatchObject({ src: "norvane-file://asset/f" });
  expect(first).not.toHaveProperty("offlinePendingUpload");
  expect(second).toMatchObject({ src: data("second"), offlinePendingUpload: true });
  // Putting the new address in changes the deck, which must be saved again.
  expect(store.getState().saveStatus).toBe("unsaved");
});
