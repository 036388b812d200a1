import type { createPasswords } from "../accounts/passwords.ts";
import type { Backend } from "../core/backend.ts";
import { createLimiter } from "../core/limiter.ts";
import { MINUTE } from "../core/time.ts";

const TRIES = { count: 10, within: 10 * MINUTE };
const MOST_REMEMBERED = 1000;

/** An address that anybody may have. */
export interface LockedLink {
  id: string;
  /** A mark of the password; null for an open link. */
  password_hash: string | null;
}

/**
 * Whether somebody knows the password of a link. Lets few tries pass. Checking one takes long on purpose, so a right one
 * that comes with every request is remembered.
 */
export function createLinkLock(
  { secrets, now }: Pick<Backend, "secrets" | "now">,
  passwords: ReturnType<typeof createPasswords>,
) {
  const limiter = createLimiter(TRIES.count, TRIES.within, now);
  const known = new Set<string>();

  return async ({ id, password_hash }: LockedLink, password: string): Promise<boolean> => {
    if (password_hash === null) return true;
    const mark = secrets.sign("link-password", [id, password_hash, password].join("\n"));
    if (known.has(mark)) return true;
    limiter.take(id);
    if (!(await passwords.matches(password, password_hash))) return false;
    limiter.clear(id);
    if (known.size >= MOST_REMEMBERED) known.clear();
    known.add(mark);
    return true;
  };
}
