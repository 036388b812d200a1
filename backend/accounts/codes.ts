import { randomInt } from "node:crypto";
import type { Database } from "../core/database.ts";
import { rateLimited } from "../core/failure.ts";
import { createLimiter } from "../core/limiter.ts";
import type { Secrets } from "../core/secrets.ts";
import { HOUR, MINUTE, SECOND, isoTime } from "../core/time.ts";
import { accountFailure } from "./failures.ts";

export type CodePurpose = "login" | "register" | "reset";

export const CODE_LIFE_MINUTES = 5;
/** The forms count these seconds down before they offer to send another one. */
const RESEND_AFTER = 60 * SECOND;
const MAX_PER_HOUR = 10;
const MAX_TRIES = 5;
/** The answer to a sign-in can get lost: the window that asked for the code may send it again for so long. */
const REPEATABLE_FOR = MINUTE;
/** Six digits are guessed in no time from a plain hash; this one needs the installation's key as well. */
const KEY = "verification-code";

interface CodeRow {
  hash: string;
  tries: number;
  sent_at: string;
  spent_at: string | null;
}

/**
 * Verification codes. A code only works for the identifier, purpose and challenge that it was made for; a new
 * one replaces the last.
 */
export function createCodes(db: Database, secrets: Secrets, now: () => number) {
  const hourly = createLimiter(MAX_PER_HOUR, HOUR, now);
  const boundText = (...parts: [CodePurpose, identifier: string, challenge: string, code: string]) =>
    parts.join("\n");
  const find = (purpose: CodePurpose, identifier: string) =>
    db.get<CodeRow>`SELECT * FROM verification_codes WHERE purpose = ${purpose} AND identifier = ${identifier}`;
  /** A spent code counts only for the window that asked for it, which the challenge tells from all others. */
  const findUsable = (purpose: CodePurpose, identifier: string, challenge: string): CodeRow => {
    const row = find(purpose, identifier);
    const { spent_at = null } = row ?? {};
    const isOver = spent_at && (!challenge || Date.parse(spent_at) + REPEATABLE_FOR <= now());
    if (!row || isOver) throw accountFailure("INVALID_CODE");
    return row;
  };

  return {
    create(purpose: CodePurpose, identifier: string, challenge = ""): string {
      const last = find(purpose, identifier);
      const wait = last && !last.spent_at ? Date.parse(last.sent_at) + RESEND_AFTER - now() : 0;
      // a longer one means that the clock was set back
      if (wait > 0 && wait <= RESEND_AFTER) throw rateLimited(Math.ceil(wait / SECOND));
      hourly.take(identifier);

      const code = String(randomInt(1_000_000)).padStart(6, "0");
      const hash = secrets.sign(KEY, boundText(purpose, identifier, challenge, code));
      db.run`INSERT OR REPLACE INTO verification_codes (purpose, identifier, hash, tries, sent_at) VALUES
        (${purpose}, ${identifier}, ${hash}, 0, ${isoTime(now())})`;
      return code;
    },

    /** Whether one was sent that nobody has used. */
    isWaiting: (purpose: CodePurpose, identifier: string) => find(purpose, identifier)?.spent_at === null,

    /** Refuses everything but the right code, and counts the wrong ones: never within a transaction that may fail. */
    check(purpose: CodePurpose, identifier: string, code: string, challenge = "") {
      const row = findUsable(purpose, identifier, challenge);
      if (Date.parse(row.sent_at) + CODE_LIFE_MINUTES * MINUTE <= now()) throw accountFailure("CODE_EXPIRED");
      if (row.tries >= MAX_TRIES) throw accountFailure("TOO_MANY_ATTEMPTS");
      if (!secrets.matches(KEY, boundText(purpose, identifier, challenge, code), row.hash)) {
        db.run`UPDATE verification_codes SET tries = tries + 1
          WHERE purpose = ${purpose} AND identifier = ${identifier}`;
        throw accountFailure("INVALID_CODE");
      }
    },

    /** A code that was checked works once. Spend it together with what it allows. */
    spend(purpose: CodePurpose, identifier: string, challenge = "") {
      findUsable(purpose, identifier, challenge);
      db.run`UPDATE verification_codes SET spent_at = coalesce(spent_at, ${isoTime(now())})
        WHERE purpose = ${purpose} AND identifier = ${identifier}`;
    },
  };
}
