/*
 * Runs imports against the upload queue and the tab store, with an editor registered for a file
 * ending of each test's own. Two tests replace the server call, and two hold the editor back on a
 * promise so that something can happen while an import is under way. The tests then wait for tabs
 * to appear, as importFiles returns before the imports have ended.
 */
import { expect, test, vi } from "vitest";
import { CONTEXT_ITEM } from "#protocol/api/resource.ts";
import { registerFileEditor } from "#src/opening/editorCopies.ts";
import { apiService } from "#src/services/api.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { importFiles } from "./importFiles.ts";

test("what somebody cancels is not imported, or goes to the trash when it was under way", async () => {
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ changed: 1, failed: [] });
  const { promise: read, resolve: finishReading } = Promise.withResolvers<void>();
  const importFile = vi.fn(async (file: File) => {
    await read;
    return { id: `made-of-${file.name}`, title: file.name };
  });
  registerFileEditor({ type: "kivdoc", label: () => "", endings: ["odd"], maxBytes: 100, importFile });

  const files = ["first.odd", "second.odd", "third.odd"].map((name) => new File(["words"], name));
  importFiles(files, { organizationId: "o", spaceId: "s", collectionId: null }, "scope");
  const queue = () => useUploadQueueStore.getState();
  const idOf = (name: string) => queue().tasks.find(({ fileName }) => fileName === name)!.id;
  // Once the editor has been called, the first file is under way and the second still waits, so
  // the two cancellations below meet different cases.
  await vi.waitFor(() => expect(importFile).toHaveBeenCalledOnce());
  queue().cancelTask(idOf("first.odd"));
  queue().cancelTask(idOf("second.odd"));
  finishReading();

  const tabs = () => useSpaceContextTabsStore.getState().scopes["scope"]?.order ?? [];
  // The third file is last in the queue, so its tab shows that the turns of the other two are over
  // and the checks below see the final calls.
  await vi.waitFor(() => expect(tabs()).toEqual(["kivdoc:made-of-third.odd"]));
  expect(importFile.mock.calls.map(([{ name }]) => name)).toEqual(["first.odd", "third.odd"]);
  expect(call).toHaveBeenCalledExactlyOnceWith(CONTEXT_ITEM.TRASH, {
    body: { item_ids: ["made-of-first.odd"] },
  });
});

test("whoever has turned to something else stays there when a file has come in", async () => {
  const { promise: read, resolve: finishReading } = Promise.withResolvers<void>();
  const importFile = async ({ name }: File) => {
    await read;
    return { id: name, title: name };
  };
  registerFileEditor({ type: "kivdata", label: () => "", endings: ["slow"], maxBytes: 100, importFile });
  const { openResourceTab, getActiveKey } = useSpaceContextTabsStore.getState();
  importFiles(
    [new File(["1"], "a.slow")],
    { organizationId: "o", spaceId: "s", collectionId: null },
    "drive",
  );
  // This tab opens while the import is still held back, so the person has moved on by the time the
  // file is ready.
  openResourceTab("drive", { type: "kivdoc", id: "letter" });
  finishReading();

  const tabs = () => useSpaceContextTabsStore.getState().scopes["drive"]?.order;
  await vi.waitFor(() => expect(tabs()).toEqual(["kivdoc:letter", "kivdata:a.slow"]));
  expect(getActiveKey("drive")).toBe("kivdoc:letter");
});

test("a file whose folder was deleted meanwhile opens all the same", async () => {
  // The import awaits the move into the folder before it opens a tab, so a refusal that got
  // through would keep the tab from coming.
  vi.spyOn(apiService, "call").mockRejectedValue(new Error("no such folder"));
  const importFile = ({ name }: File) => Promise.resolve({ id: name, title: name });
  registerFileEditor({ type: "kivdata", label: () => "", endings: ["late"], maxBytes: 100, importFile });
  importFiles(
    [new File(["1"], "a.late")],
    { organizationId: "o", spaceId: null, collectionId: "gone" },
    "library",
  );

  const tabs = () => useSpaceContextTabsStore.getState().scopes["library"]?.order;
  await vi.waitFor(() => expect(tabs()).toEqual(["kivdata:a.late"]));
});
