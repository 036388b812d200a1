import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const KEY_BYTES = 32;

/**
 * This installation's own key, and what is derived from it: signatures of tokens and addresses, and hashes of
 * codes too short to be safe without a key.
 */
export function loadSecrets(folder: string) {
  const key = loadKey(join(folder, "signing-key"));

  /** Each purpose has a key of its own, so that a signature made for one thing says nothing about another. */
  const sign = (purpose: string, text: string) =>
    createHmac("sha256", createHmac("sha256", key).update(purpose).digest()).update(text).digest("base64url");

  return {
    sign,
    matches: (purpose: string, text: string, signature: string) =>
      equalInConstantTime(sign(purpose, text), signature),
  };
}

export type Secrets = ReturnType<typeof loadSecrets>;

/** A full disk or a power cut can leave the file empty, and what an empty key signs, anybody can sign. */
function loadKey(path: string): Buffer {
  const stored = existsSync(path) ? readFileSync(path) : undefined;
  if (stored?.length === KEY_BYTES) return stored;
  const key = randomBytes(KEY_BYTES);
  writeFileSync(path, key, { mode: 0o600 });
  return key;
}

/** 43 characters of A-Z, a-z, 0-9, "_" and "-". */
export const randomToken = () => randomBytes(32).toString("base64url");

/** Enough for random tokens, which nobody can guess; passwords and codes need more. */
export const hashOfToken = (token: string) => createHash("sha256").update(token).digest("base64url");

export function equalInConstantTime(expected: string, given: string): boolean {
  const [a, b] = [Buffer.from(expected), Buffer.from(given)];
  return a.length === b.length && timingSafeEqual(a, b);
}
