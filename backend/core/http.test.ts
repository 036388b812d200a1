import { Hono } from "hono";
import { expect, test } from "vitest";
import { z } from "zod";
import { answer, answerFailure, readBody } from "./http.ts";

test("a route says how much it takes", async () => {
  const app = new Hono();
  app.onError(answerFailure);
  const text = z.object({ text: z.string() });
  app.post("/usual", async (c) => answer(c, (await readBody(c, text)).text.length));
  app.post("/import", async (c) => answer(c, (await readBody(c, text, 8_000_000)).text.length));

  const body = JSON.stringify({ text: "x".repeat(3_000_000) });
  const known = { headers: { "content-length": String(body.length) } };
  for (const [path, headers, status] of [
    ["/usual", known, 413],
    ["/usual", {}, 413],
    ["/import", known, 200],
    ["/import", {}, 200],
  ] as const) {
    expect((await app.request(path, { method: "POST", body, ...headers })).status).toBe(status);
  }
});
