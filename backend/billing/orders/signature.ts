import { createHmac } from "node:crypto";
import { equalInConstantTime } from "../../core/secrets.ts";
import { MINUTE, SECOND } from "../../core/time.ts";

const GOOD_FOR = 5 * MINUTE;

/**
 * The headers by which both sides sign what they send, with a secret that they share, as "Standard Webhooks" has it.
 */
export function signed(secret: string, id: string, now: number, body: string): Record<string, string> {
  const timestamp = String(Math.floor(now / SECOND));
  return {
    "webhook-id": id,
    "webhook-timestamp": timestamp,
    "webhook-signature": `v1,${signatureOf(secret, id, timestamp, body)}`,
  };
}

/** Several signatures stand there while a secret is being replaced. */
export function isSigned(
  secret: string,
  headers: Readonly<Record<string, string | string[] | undefined>>,
  now: number,
  body: string,
): boolean {
  const [id, timestamp, signatures] = [
    headers["webhook-id"],
    headers["webhook-timestamp"],
    headers["webhook-signature"],
  ].map(String);
  if (!/^\d{1,12}$/.test(timestamp!) || Math.abs(Number(timestamp) * SECOND - now) > GOOD_FOR) return false;
  const expected = `v1,${signatureOf(secret, id!, timestamp!, body)}`;
  return signatures!.split(" ").some((one) => equalInConstantTime(expected, one));
}

function signatureOf(secret: string, id: string, timestamp: string, body: string): string {
  const key = Buffer.from(secret.replace(/^whsec_/, ""), "base64");
  return createHmac("sha256", key).update(`${id}.${timestamp}.${body}`).digest("base64");
}
