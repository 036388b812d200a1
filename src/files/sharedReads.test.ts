/*
 * Checks who shares a read, who ends it, and what is remembered afterwards. Each test makes its
 * own reads, so nothing carries over, and mocks count how often the source is really asked.
 */
import { expect, test, vi } from "vitest";
import { createSharedReads, RefusedFile } from "./sharedReads.ts";

const bytes = (...values: number[]) => new Uint8Array(values);
const kept = (key: string, signal?: AbortSignal) => ({ key, isKept: true, signal });

test("a file is read once for everybody, and each gets bytes of their own", async () => {
  const reads = createSharedReads(100);
  const read = vi.fn(async () => bytes(1, 2));
  const [one, other] = await Promise.all([reads.read(kept("a"), read), reads.read(kept("a"), read)]);
  // Changes one answer in place: if both held the same array, `other` would begin with 9 too.
  one[0] = 9;
  expect(other).toEqual(bytes(1, 2));
  expect(await reads.read(kept("a"), read)).toEqual(bytes(1, 2));
  expect(read).toHaveBeenCalledOnce();
  reads.forget();
  await reads.read(kept("a"), read);
  expect(read).toHaveBeenCalledTimes(2);
});

test("a read goes on for who still waits, and ends with the last one", async () => {
  const reads = createSharedReads(100);
  const [first, second] = [new AbortController(), new AbortController()];
  let given: AbortSignal | undefined;
  const answer = Promise.withResolvers<Uint8Array<ArrayBuffer>>();
  const read = vi.fn((signal: AbortSignal) => {
    given = signal;
    return answer.promise;
  });
  const one = reads.read(kept("a", first.signal), read);
  const other = reads.read(kept("a", second.signal), read);
  first.abort();
  await expect(one).rejects.toThrow();
  // One of two has left, so `waiting` is 1 and the shared signal must stay quiet.
  expect(given?.aborted).toBe(false);
  second.abort();
  await expect(other).rejects.toThrow();
  expect(given?.aborted).toBe(true);
  // A signal that has already ended is turned away before `read` is called, so the count stays at
  // 1.
  await expect(reads.read(kept("a", second.signal), read)).rejects.toThrow();
  expect(read).toHaveBeenCalledOnce();
});

test("the oldest files go first, and what was refused is asked for again after a while", async () => {
  let time = 0;
  const reads = createSharedReads(5, () => time);
  const read = vi.fn(async () => bytes(1, 2));
  // Each file has 2 bytes and 5 fit, so a third pushes one out. "a", "b" and "c" are read; "c"
  // drops "b", because "a" was used again since. The last "b" is therefore the fourth read.
  for (const key of ["a", "b", "a", "c", "a", "b"]) await reads.read(kept(key), read);
  expect(read).toHaveBeenCalledTimes(4);

  const refuse = vi.fn(async () => Promise.reject(new RefusedFile("404")));
  for (const _ of [1, 2]) await expect(reads.read(kept("x"), refuse)).rejects.toThrow("404");
  expect(refuse).toHaveBeenCalledOnce();
  // The refusal at time 0 counts until 10,000, so now the source is asked again.
  time = 10_001;
  expect(await reads.read(kept("x"), read)).toEqual(bytes(1, 2));
});
