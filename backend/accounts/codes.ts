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
/** Six digits are guessed in no time from a plain hash; this one needs the installation's key as well. */
const KEY = "verification-code";

interface CodeRow {
  hash: string;
  tries: number;
  sent_at: string;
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
  const forget = (purpose: CodePurpose, identifier: string) =>
    db.run`DELETE FROM verification_codes WHERE purpose = ${purpose} AND identifier = ${identifier}`;

  return {
    create(purpose: CodePurpose, identifier: string, challenge = ""): string {
      const last = find(purpose, identifier);
      const wait = last ? Date.parse(last.sent_at) + RESEND_AFTER - now() : 0;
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
    isWaiting: (purpose: CodePurpose, identifier: string) => find(purpose, identifier) !== undefined,

    /** Refuses everything but the right code, and counts the wrong ones: never within a transaction that may fail. */
    check(purpose: CodePurpose, identifier: string, code: string, challenge = "") {
      const row = find(purpose, identifier);
      if (!row) throw accountFailure("INVALID_CODE");
      if (Date.parse(row.sent_at) + CODE_LIFE_MINUTES * MINUTE <= now()) throw accountFailure("CODE_EXPIRED");
      if (row.tries >= MAX_TRIES) throw accountFailure("TOO_MANY_ATTEMPTS");
      if (!secrets.matches(KEY, boundText(purpose, identifier, challenge, code), row.hash)) {
        db.run`UPDATE verification_codes SET tries = tries + 1
          WHERE purpose = ${purpose} AND identifier = ${identifier}`;
        throw accountFailure("INVALID_CODE");
      }
    },

    /** A code that was checked works once. Spend it together with what it allows. */
    spend(purpose: CodePurpose, identifier: string) {
      if (!forget(purpose, identifier)) throw accountFailure("INVALID_CODE");
    },
  };
}
