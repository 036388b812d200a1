import type { Context } from "hono";

/** The thread has written the whole answer. */
export const passOn = (c: Context, answer: Uint8Array) =>
  c.body(answer as Uint8Array<ArrayBuffer>, 200, { "Content-Type": "application/json" });
