/*
 * Checks that a rejected operation comes back as a failed envelope that keeps the error's own code
 * and message, with INTERNAL_ERROR for an error that carries no code.
 */
import { expect, it } from "vitest";
import { BackendRefusal } from "../requests/ownRequests.ts";
import { createAnswer } from "./answer.ts";

it.each([
  ["PACKAGE_DIFFERS", new BackendRefusal(502, "PACKAGE_DIFFERS", "It isn't the announced one.")],
  ["ENOSPC", Object.assign(new Error("no space left on device"), { code: "ENOSPC" })],
  ["INTERNAL_ERROR", new TypeError("x is undefined")],
])("a window hears why something failed: %s", async (code, error) => {
  const install = () => Promise.reject(error);
  const answer = createAnswer({ appCenter: { install } } as never, { write: () => undefined } as never);
  expect(await answer("appCenter:install", ["board"])).toMatchObject({
    ok: false,
    error: { code, message: error.message },
  });
});
