/*
 * Checks what becomes of a new folder once its uploads have ended, by running `importFolder`
 * against the upload queue's own store. The transfer of a file is replaced by a promise that the
 * test settles by file name, and the server by a function that writes down each request and
 * answers at once. Both tests start with `upload`, steer the single files, then wait for `end` and
 * look at the requests and toasts.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { apiService } from "#src/services/api.ts";
import { UploadCancelledError } from "#src/services/directUpload.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { toast } from "#src/ui/toast.tsx";
import { importFolder } from "./folderUploads.ts";

/** The files on their way, by name. */
const sent = new Map<string, PromiseWithResolvers<{ fileId: string }>>();

// Only `directUpload` is replaced. The other exports stay as they are, so the error of an aborted
// upload is the same class that the rest of the program imports.
vi.mock("#src/services/directUpload.ts", async (load) => ({
  ...(await load<object>()),
  directUpload: (_file: File, name: string, { signal }: { signal: AbortSignal }) => {
    const upload = Promise.withResolvers<{ fileId: string }>();
    signal.addEventListener("abort", () => upload.reject(new UploadCancelledError()));
    sent.set(name, upload);
    return upload.promise;
  },
}));

/**
 * How many things the server says went to the trash along with the folder.
 */
let trashed = 0;
let asked: string[] = [];

beforeEach(() => {
  sent.clear();
  asked = [];
  // A request without a method is noted as its bare path, others as "DELETE …" or "POST …", which
  // is what the tests filter by.
  vi.spyOn(apiService, "call").mockImplementation((async (path: string, options = {}) => {
    asked.push(`${(options as { method?: string }).method ?? ""} ${path}`.trim());
    return path.endsWith("/collections") ? { id: "folder" } : { trashed };
  }) as never);
  // The store outlives a test, and `taskOf` would otherwise find an earlier task of the same name.
  useUploadQueueStore.getState().clearAll();
});

const queue = () => useUploadQueueStore.getState();
const taskOf = (name: string) => queue().tasks.find(({ fileName }) => fileName === name)!.id;

async function upload(...names: string[]) {
  // A constructed file has an empty, read-only `webkitRelativePath`, so it is defined anew to make
  // "a.png" lie in the folder "Photos".
  const files = names.map((name) =>
    Object.defineProperty(new File(["x"], name), "webkitRelativePath", { value: `Photos/${name}` }),
  );
  const end = importFolder(files, { organizationId: "club", spaceId: null, collectionId: null } as never);
  await vi.waitFor(() => expect(sent.size).toBe(names.length));
  // Wrapped in an object, since an async function that returned the bare promise would wait for
  // the uploads to end before the test could settle them.
  return { end };
}

it("a folder stays with the one file that arrived at its second try, though all others failed", async () => {
  const warn = vi.spyOn(toast, "warning");
  const { end } = await upload("a.png", "b.png");
  sent.get("a.png")!.reject(new Error("cut off"));
  await vi.waitFor(() => expect(queue().getFailedCount()).toBe(1));
  // Takes away the first try, so that the wait below can only be met by the second.
  sent.delete("a.png");
  void queue().retryTask(taskOf("a.png"));
  await vi.waitFor(() => expect(sent.has("a.png")).toBe(true));
  sent.get("b.png")!.reject(new Error("cut off"));
  // Still one: b.png has failed now, while a.png is on its way again and no longer counts.
  await vi.waitFor(() => expect(queue().getFailedCount()).toBe(1));
  expect(warn).not.toHaveBeenCalled();
  sent.get("a.png")!.resolve({ fileId: "a" });
  await end;
  expect(warn).toHaveBeenCalledOnce();
  expect(asked.some((each) => each.startsWith("DELETE"))).toBe(false);
});

it.each([
  ["nothing came into it", 0, 0],
  ["somebody has put something else into it", 1, 1],
])(
  "a folder whose files were all cancelled goes without a complaint: %s",
  async (_case, others, restored) => {
    trashed = others;
    const complain = vi.spyOn(toast, "error");
    const { end } = await upload("a.png", "b.png");
    for (const name of ["a.png", "b.png"]) queue().cancelTask(taskOf(name));
    await end;
    // The folder is deleted in both cases; only a count above zero brings it back.
    expect(asked.filter((each) => each.startsWith("DELETE"))).toHaveLength(1);
    expect(asked.filter((each) => each.endsWith("/restore"))).toHaveLength(restored);
    expect(complain).not.toHaveBeenCalled();
  },
);
