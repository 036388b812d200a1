import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  randomBytes,
  timingSafeEqual,
} from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * This installation's own key, and what is derived from it: signatures of tokens and addresses, hashes of codes too
 * short to be safe without a key, and other people's secrets, which lie encrypted in the database.
 */
export function loadSecrets(folder: string) {
  const key = loadKey(join(folder, "signing-key"));

  /** Each purpose has a key of its own, so that a signature made for one thing says nothing about another. */
  const keyFor = (purpose: string) => createHmac("sha256", key).update(purpose).digest();
  const sign = (purpose: string, text: string) =>
    createHmac("sha256", keyFor(purpose)).update(text).digest("base64url");

  return {
    sign,
    matches: (purpose: string, text: string, signature: string) =>
      equalInConstantTime(sign(purpose, text), signature),

    /** Encrypts what must be read again one day, such as a key for another service. */
    encrypt(purpose: string, text: string): string {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", keyFor(purpose), nonce);
      const hidden = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), hidden]).toString("base64url");
    },

    /** Null when it was encrypted for something else, or by an installation whose key is lost. */
    decrypt(purpose: string, encrypted: string): string | null {
      const bytes = Buffer.from(encrypted, "base64url");
      const tagEnd = NONCE_BYTES + TAG_BYTES;
      try {
        const decipher = createDecipheriv("aes-256-gcm", keyFor(purpose), bytes.subarray(0, NONCE_BYTES));
        decipher.setAuthTag(bytes.subarray(NONCE_BYTES, tagEnd));
        return decipher.update(bytes.subarray(tagEnd), undefined, "utf8") + decipher.final("utf8");
      } catch {
        return null;
      }
    },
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

/** A random text of 43 characters out of A-Z, a-z, 0-9, "_" and "-". */
export const randomToken = () => randomBytes(32).toString("base64url");

/** Enough for random tokens, which nobody can guess; passwords and codes need more. */
export const hashOfToken = (token: string) => createHash("sha256").update(token).digest("base64url");

export function equalInConstantTime(expected: string, given: string): boolean {
  const [a, b] = [Buffer.from(expected), Buffer.from(given)];
  return a.length === b.length && timingSafeEqual(a, b);
}
