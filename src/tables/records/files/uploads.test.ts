/*
 * Runs the real upload store and the real queue store against a mocked attachment API, and checks
 * what reaches `onUploaded` and what stays listed. The stores live as long as the module and some
 * checks expect exact lists, so a test has to end with no upload left over.
 */
import { expect, test, vi } from "vitest";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import { runResetActions } from "#src/services/resets.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { AttachmentApiService } from "./attachmentApi.ts";
import { useTableAttachmentUploadStore, withFile } from "./uploads.ts";

test("files stand as they were chosen, also when the last is here first", async () => {
  const store = useTableAttachmentUploadStore.getState;
  // Without parts, an upload goes straight from creating its task to completing it. The file's
  // name serves as the task's id, so `completeUpload` can tell which file it is asked about.
  vi.spyOn(AttachmentApiService, "createUploadTask").mockImplementation(async ({ files: [file] }) => ({
    task_id: file!.name,
    items: [{ upload_item_id: "item", name: file!.name, part_size: 8, parts: [] }],
  }));
  // Holds back the completion of the first file, so the two chosen after it arrive before it.
  const large = Promise.withResolvers<void>();
  vi.spyOn(AttachmentApiService, "completeUpload").mockImplementation(async (name) => {
    if (name === "large") await large.promise;
    return { name, reference_id: name } as AttachmentReference;
  });
  let files: AttachmentReference[] = [];
  store().startUpload({
    tableId: "t",
    fieldId: "f",
    recordId: "r",
    files: ["large", "one", "two"].map((name) => new File([name], name)),
    // When "large" arrives, `later` is ["one", "two"], so it goes in at index 0 and not at the
    // end.
    onUploaded: (added, later) => (files = withFile(files, added, later)),
  });
  await vi.waitFor(() => expect(files.map(({ name }) => name)).toEqual(["one", "two"]));
  large.resolve();
  await vi.waitFor(() => expect(files.map(({ name }) => name)).toEqual(["large", "one", "two"]));
});

test("a file that found no connection goes into its cell once there is one", async () => {
  const store = useTableAttachmentUploadStore.getState;
  const begin = vi.spyOn(AttachmentApiService, "createUploadTask").mockRejectedValue(new Error("no answer"));
  const added: string[] = [];
  store().startUpload({
    tableId: "t",
    fieldId: "f",
    recordId: "r",
    files: [new File(["one"], "one.txt")],
    onUploaded: ({ name }) => added.push(name),
  });
  await vi.waitFor(() => expect(store().uploads.map(({ status }) => status)).toEqual(["error"]));
  // `dispatchEvent` returns false once a listener has cancelled the event, so false means that the
  // page would ask before it closes.
  const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(mayClose()).toBe(false);

  begin.mockResolvedValue({
    task_id: "task",
    items: [{ upload_item_id: "item", name: "one.txt", part_size: 8, parts: [] }],
  });
  vi.spyOn(AttachmentApiService, "completeUpload").mockResolvedValue({
    name: "one.txt",
  } as AttachmentReference);
  // The retry starts in here, so both API mocks must already succeed.
  await runResetActions("reconnected", "club");
  await vi.waitFor(() => expect(added).toEqual(["one.txt"]));
  expect(store().uploads).toEqual([]);
  expect(mayClose()).toBe(true);
});

test("a failed file that somebody takes out of the window's list isn't sent any more", async () => {
  const store = useTableAttachmentUploadStore.getState;
  vi.spyOn(AttachmentApiService, "createUploadTask").mockRejectedValue(new Error("no answer"));
  const files = [new File(["one"], "one.txt")];
  store().startUpload({ tableId: "t", fieldId: "f", recordId: "r", files, onUploaded: () => undefined });
  await vi.waitFor(() => expect(store().uploads.map(({ status }) => status)).toEqual(["error"]));
  // Store subscribers run synchronously, so the upload is gone by the next line without any
  // waiting.
  useUploadQueueStore.getState().removeTask(store().uploads[0]!.id);
  expect(store().uploads).toEqual([]);
});
