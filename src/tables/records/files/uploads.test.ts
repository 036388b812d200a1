import { expect, test, vi } from "vitest";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import { runResetActions } from "#src/services/resets.ts";
import { AttachmentApiService } from "./attachmentApi.ts";
import { useTableAttachmentUploadStore } from "./uploads.ts";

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

  begin.mockResolvedValue({
    task_id: "task",
    items: [{ upload_item_id: "item", name: "one.txt", part_size: 8, parts: [] }],
  });
  vi.spyOn(AttachmentApiService, "completeUpload").mockResolvedValue({
    name: "one.txt",
  } as AttachmentReference);
  await runResetActions("reconnected", "club");
  await vi.waitFor(() => expect(added).toEqual(["one.txt"]));
  expect(store().uploads).toEqual([]);
});
