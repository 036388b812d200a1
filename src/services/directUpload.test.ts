/*
 * Runs directUpload against a storage faked behind window.Norvane, so that hashing, presigning,
 * transfer and confirmation work together and only the host's answers are made up. Every test gets
 * a fresh fake and bends it where needed, through confirmStatus or another implementation of put.
 * The fake learns a hash only from a confirmation it accepts, so an upload has to get through
 * presign, put and confirm before the same content can be an instant hit.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { beforeEach, expect, test, vi } from "vitest";
import { type ConfirmUploadRequest, type PresignRequest, STORAGE } from "#protocol/api/storage.ts";
import type { MaybeNorvane } from "#protocol/host/bridge.ts";
import { getMessageController } from "#src/ui/toast.tsx";
import { computeUploadFileHash, directUpload, UploadCancelledError } from "./directUpload.ts";

vi.mock("./upload/constants.ts", async (original) => ({
  ...(await original<object>()),
  RETRY_DELAY_MS: 1,
  WHOLE_HASH_LIMIT: 200_000,
}));

type Put = NonNullable<NonNullable<MaybeNorvane["oss"]>["putPresignedObject"]>;

/** A storage behind the bridge: knows contents by their hash, as soon as they are confirmed. */
function fakeStorage() {
  const known = new Set<string>();
  const confirmations: ConfirmUploadRequest[] = [];
  const storage = {
    refuse: undefined as
      | ((request: PresignRequest) => { status: number; code?: string } | undefined)
      | undefined,
    confirmStatus: 200,
    confirmations,
    put: vi.fn<Put>(async (_request, onProgress) => {
      // Only half of the transfer is ever reported here, so the closing 1 that the first test
      // expects has to come from the upload code.
      onProgress?.({ loaded: 1, total: 2 });
      return { status: 200 };
    }),
    cancel: vi.fn(async () => ({ success: true })),
  };
  const fileOf = ({ file_name, file_size }: PresignRequest) => ({
    file_id: `id-${file_name}`,
    file_name,
    file_key: file_name,
    file_size,
    access_url: "",
    cdn_url: "",
  });
  const answer = (status: number, data: unknown, code?: string) => ({
    status,
    headers: {},
    data: { success: status < 400, data, code, message: code },
  });
  window.Norvane = {
    apiRequest: async ({ url, body }: { url: string; body?: string }) => {
      const request = JSON.parse(body ?? "{}") as ConfirmUploadRequest;
      if (url.endsWith(STORAGE.PRESIGN)) {
        const refusal = storage.refuse?.(request);
        if (refusal) return answer(refusal.status, null, refusal.code);
        // The algorithm counts as well: a confirmation without a hash puts the fallback value into
        // the set, and a later request without a hash would otherwise match it.
        const isKnown = request.hash_algorithm === "sha256" && known.has(request.file_hash ?? "");
        return answer(200, {
          presigned_url: "http://storage/put",
          object_key: `key-${request.file_name}`,
          content_type: "text/signed",
          expires_in: 60,
          instant: isKnown ? fileOf(request) : undefined,
        });
      }
      // Whatever is not a presign request counts as a confirmation. It is recorded before the
      // status is looked at, so refused ones are listed too, while the hash becomes known only
      // with 200.
      confirmations.push(request);
      if (storage.confirmStatus === 200) known.add(request.file_hash ?? "");
      return answer(storage.confirmStatus, fileOf(request));
    },
    oss: { putPresignedObject: storage.put, cancelPresignedObject: storage.cancel },
  } as unknown as MaybeNorvane;
  return storage;
}

let storage: ReturnType<typeof fakeStorage>;
beforeEach(() => {
  storage = fakeStorage();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  getMessageController().reset();
});

const SIZE = 300_000;
/**
 * Two files with different single letters in the middle have the same size, 150,000 + 1 + 150,000
 * = 300,001 bytes, and the same beginning, end, name and type.
 */
function fileWith(middle: string) {
  return new File(["a".repeat(SIZE / 2), middle, "a".repeat(SIZE / 2)], "a.txt", { type: "text/plain" });
}

test("only the very same content is an instant hit, however alike two large files are", async () => {
  const progress: number[] = [];
  await directUpload(fileWith("x"), "first", { onProgress: (share) => progress.push(share) });
  expect(progress).toEqual([0.5, 1]);
  expect(storage.put.mock.calls[0]![0]).toMatchObject({
    contentType: "text/signed",
    presignedUrl: "http://storage/put",
  });

  await directUpload(fileWith("y"), "second");
  expect(storage.put).toHaveBeenCalledTimes(2);
  // The first upload's confirmation made this hash known, so presign answers with the file itself:
  // the counts of transfers and confirmations stay at two.
  expect((await directUpload(fileWith("x"), "third")).fileId).toBe("id-third");
  expect(storage.put).toHaveBeenCalledTimes(2);
  expect(storage.confirmations).toHaveLength(2);
});

test("a file hashed in pieces has the hash of the whole", async () => {
  const file = fileWith("middle");
  const whole = await crypto.subtle.digest("SHA-256", await file.arrayBuffer());
  expect(await computeUploadFileHash(file)).toBe(bytesToHex(new Uint8Array(whole)));
});

test("a lost confirmation is made up for, without a second transfer", async () => {
  storage.confirmStatus = 503;
  await expect(directUpload(fileWith("x"), "lost")).rejects.toThrow();
  storage.confirmStatus = 200;
  // The content's hash is still pending, so directUpload first confirms the object left from
  // "lost". By the time it asks to presign, the storage knows the hash and answers with an instant
  // hit.
  await directUpload(fileWith("x"), "again");
  expect(storage.put).toHaveBeenCalledOnce();
  expect(storage.confirmations.at(-1)).toMatchObject({ object_key: "key-lost", file_name: "lost" });
  expect(localStorage.getItem("norvane:pending-uploads")).toBeNull();
});

test("cancelling during the transfer stops the host and is no failure", async () => {
  const abort = new AbortController();
  // This transfer never settles, so only the signal can end the upload.
  storage.put.mockImplementation(() => new Promise(() => undefined));
  const upload = directUpload(fileWith("x"), "a", { signal: abort.signal });
  // Hashing and presigning come first; an abort before the transfer has begun would give the host
  // nothing to cancel.
  await vi.waitFor(() => expect(storage.put).toHaveBeenCalled());
  abort.abort();
  await expect(upload).rejects.toThrow(UploadCancelledError);
  expect(storage.cancel).toHaveBeenCalledWith(storage.put.mock.calls[0]![0].uploadId);
});

test("the storage's refusal is shown, cut to a readable length", async () => {
  storage.put.mockResolvedValue({ status: 400, bodyText: "x".repeat(900) });
  // The end of the pattern matters: exactly 500 of the 900 characters may follow the status.
  await expect(directUpload(fileWith("x"), "a")).rejects.toThrow(/HTTP 400: x{500}$/);
  expect(storage.put).toHaveBeenCalledOnce();
});

test("a file that was moved since it was chosen is not taken for a network that is down", async () => {
  const file = new File(["a"], "a.txt");
  // Stands in for a file whose content can no longer be read: each slice fails with the browser's
  // NotFoundError.
  file.slice = () =>
    Object.assign(new Blob(), { arrayBuffer: () => Promise.reject(new DOMException("", "NotFoundError")) });
  await expect(directUpload(file, "moved")).rejects.toThrow("无法再读取此文件");
  expect(storage.put).not.toHaveBeenCalled();
});
