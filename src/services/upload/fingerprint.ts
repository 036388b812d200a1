import { throwIfAborted } from "./abort.ts";
import { HASH_PIECE_BYTES, WHOLE_HASH_LIMIT } from "./constants.ts";

/**
 * SHA-256 of the whole file in lower-case hexadecimal. Never of samples: two files that differ in the middle would
 * then pass for one, and the user would get the other file's content.
 */
export async function computeUploadFileHash(file: Blob, signal?: AbortSignal): Promise<string> {
  const digest =
    file.size <= WHOLE_HASH_LIMIT && globalThis.crypto?.subtle
      ? new Uint8Array(await crypto.subtle.digest("SHA-256", await file.arrayBuffer()))
      : await hashInPieces(file, signal);
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

async function hashInPieces(file: Blob, signal?: AbortSignal): Promise<Uint8Array> {
  const { sha256 } = await import("@noble/hashes/sha2.js");
  const hash = sha256.create();
  for (let at = 0; at < file.size; at += HASH_PIECE_BYTES) {
    throwIfAborted(signal);
    hash.update(new Uint8Array(await file.slice(at, at + HASH_PIECE_BYTES).arrayBuffer()));
  }
  return hash.digest();
}
