/*
 * Sends requests in memory to small Hono apps that hand their errors to `answerFailure`. The
 * routes read a body within a limit or throw on purpose. What counts is the status, the code in
 * the envelope and whether the log was written.
 */
import { DatabaseSync } from "node:sqlite";
import { Hono } from "hono";
import { expect, test, vi } from "vitest";
import { z } from "zod";
import { answer, answerFailure, readBody } from "./http.ts";

test("a route says how much it takes", async () => {
  const app = new Hono();
  app.onError(answerFailure);
  const text = z.object({ text: z.string() });
  app.post("/usual", async (c) => answer(c, (await readBody(c, text)).text.length));
  app.post("/import", async (c) => answer(c, (await readBody(c, text, 8_000_000)).text.length));

  const body = JSON.stringify({ text: "x".repeat(3_000_000) });
  // The body has 3,000,011 bytes, between the usual 2,097,152 and the 8,000,000 of the import.
  // With the header its length is known beforehand; without it the bytes are counted while they
  // are read.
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

test("a full disk is told as one", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const db = new DatabaseSync(":memory:");
  // Three pages of 4096 bytes can't hold a text of 20,000, so the insert fails as on a full disk.
  db.exec("CREATE TABLE notes (text TEXT); PRAGMA max_page_count = 3;");
  const app = new Hono();
  app.onError(answerFailure);
  app.post("/database", () => db.exec(`INSERT INTO notes VALUES ('${"x".repeat(20_000)}')`) as never);
  app.post("/file", () => {
    throw Object.assign(new Error("write failed"), { code: "ENOSPC" });
  });
  for (const path of ["/database", "/file"])
    expect(await (await app.request(path, { method: "POST" })).json()).toMatchObject({ code: "DISK_FULL" });
});

test("the log names what went wrong, and not every window that closed", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const app = new Hono();
  app.onError(answerFailure);
  app.get("/:code", (c) => {
    throw Object.assign(new Error("broken off"), { code: c.req.param("code") });
  });
  // Silence needs both, the reset connection and the aborted request; either one alone is logged.
  for (const [code, signal, times] of [
    ["ECONNRESET", AbortSignal.abort(), 0],
    ["ECONNRESET", undefined, 1],
    ["EIO", AbortSignal.abort(), 1],
  ] as const) {
    log.mockClear();
    await app.request(`/${code}`, signal && { signal });
    expect(log).toHaveBeenCalledTimes(times);
  }
});
