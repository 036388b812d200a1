/*
 * Starts a backend twice with the same picture path, before and after the file exists, and asks
 * each time what support offers. Without the picture the answer is null and the path is printed,
 * but signing up still works.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { SYSTEM } from "#protocol/api/system.ts";
import { startTestBackend } from "../testing.ts";

const folder = mkdtempSync(join(tmpdir(), "norvane-support-"));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("who runs the backend offers support by a picture, and a wrong one keeps nobody from their work", async () => {
  // Keeps the expected complaint out of the test's output and records it for the check below.
  const printed = vi.spyOn(console, "error").mockReturnValue();
  const supportPicture = join(folder, "code.png");
  const ask = async () => {
    const backend = await startTestBackend(undefined, undefined, { supportPicture });
    const { token } = await backend.signUp();
    const { data } = await backend.request("GET", SYSTEM.SUPPORT, { token });
    await backend.close();
    return data;
  };
  expect(await ask()).toEqual({ picture: null });
  expect(printed.mock.calls.flat().join()).toContain(supportPicture);
  writeFileSync(supportPicture, "code");
  // The four letters written above return as base64; that they are no real picture doesn't matter.
  expect(await ask()).toEqual({ picture: "data:image/png;base64,Y29kZQ==" });
  printed.mockRestore();
});
