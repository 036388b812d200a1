import { finished } from "node:stream/promises";
import type { HttpBindings } from "@hono/node-server";
import type { MiddlewareHandler } from "hono";

/**
 * A refusal waits until the request has come in whole. Many programs read nothing before they have sent everything: if
 * the connection closed under them, they would never learn the reason.
 */
export const hearOut: MiddlewareHandler<{ Bindings: Partial<HttpBindings> | undefined }> = async (
  c,
  next,
) => {
  await next();
  const incoming = c.env?.incoming;
  if (c.res.status < 400 || !incoming || incoming.complete) return;
  // whoever began to read would otherwise hold up the rest
  incoming.removeAllListeners("data").resume();
  await finished(incoming, { writable: false }).catch(() => undefined);
};
