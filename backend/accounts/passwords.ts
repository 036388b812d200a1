import { randomBytes, scrypt } from "node:crypto";
import { equalInConstantTime } from "../core/secrets.ts";

const MAX_LENGTH = 200;
const BLOCK_SIZE = 8;
const KEY_LENGTH = 32;
/** 64 MB of memory and about a quarter of a second for each guess. */
const DEFAULT_COST = 2 ** 16;
/** How many passwords are checked at once: more would only take more memory. */
const MAX_PARALLEL = 2;

/** Hashes passwords and compares with hashes, on other threads than the one that answers requests. */
export function createPasswords(cost = DEFAULT_COST) {
  const turns = new Array<() => void>();
  let running = 0;

  const derive = async (password: string, salt: Buffer, workFactor: number) => {
    if (running >= MAX_PARALLEL) await new Promise<void>((resolve) => turns.push(resolve));
    else running += 1;
    try {
      return await scryptAsync(password, salt, workFactor);
    } finally {
      const next = turns.shift();
      if (next) next();
      else running -= 1;
    }
  };

  return {
    async hash(password: string): Promise<string> {
      const salt = randomBytes(16);
      const key = await derive(password, salt, cost);
      return ["scrypt", cost, salt.toString("base64url"), key.toString("base64url")].join("$");
    },

    /** Takes as long for an account that does not exist or has no password. */
    async matches(password: string, stored: string | null | undefined): Promise<boolean> {
      const [, workFactor = cost, salt = "", expected = ""] = stored?.split("$") ?? [];
      const key = await derive(password, Buffer.from(salt, "base64url"), Number(workFactor));
      return equalInConstantTime(expected, key.toString("base64url"));
    },
  };
}

/** The rules that the forms show while a password is typed. */
export function isAcceptablePassword(password: string): boolean {
  if (password.length < 8 || password.length > MAX_LENGTH) return false;
  if (/[\s\u3400-\u4DBF\u4E00-\u9FFF\uF900-\uFAFF]/u.test(password)) return false;
  const classes = [/[A-Z]/, /[a-z]/, /[0-9]/, /[^\p{L}\p{N}\s]/u];
  return classes.filter((one) => one.test(password)).length >= 3;
}

function scryptAsync(password: string, salt: Buffer, cost: number): Promise<Buffer> {
  const options = { N: cost, r: BLOCK_SIZE, p: 1, maxmem: 256 * BLOCK_SIZE * cost };
  return new Promise((resolve, reject) =>
    scrypt(password, salt, KEY_LENGTH, options, (error, key) => (error ? reject(error) : resolve(key))),
  );
}
