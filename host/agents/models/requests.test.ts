/*
 * Checks that noted model requests can be read by a second instance over the same folder, cut to
 * the newest ten and with byte arrays replaced by a short text.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { Log } from "../../core/log.ts";
import { createModelRequests } from "./requests.ts";

it("keeps the last requests over a restart, without the bytes of their pictures", async () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-requests-"));
  const log = { write: vi.fn() } as unknown as Log;
  const session = { userId: "u", organizationId: "o", sessionId: "s" };
  const requests = createModelRequests(folder, log);
  for (let number = 1; number <= 12; number++)
    requests.note(session, undefined, {
      model: `${number}`,
      tools: [],
      messages: [{ role: "user", content: [{ data: Buffer.alloc(5) }] }],
    });
  // Noting doesn't wait for its write. This read queues behind the twelve writes to the same file,
  // so the second instance, with queues of its own, finds them done.
  await requests.read(session);
  const kept = await createModelRequests(folder, log).read(session);
  expect(kept.map(({ model }) => model)).toEqual(["3", "4", "5", "6", "7", "8", "9", "10", "11", "12"]);
  expect(kept[0]!.messages[0]!.content).toEqual([{ data: "[5 bytes]" }]);
  expect(await requests.read(session, "child")).toEqual([]);
  rmSync(folder, { recursive: true });
});
