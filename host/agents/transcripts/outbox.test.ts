/*
 * Refuses the first message with a given status, then takes whatever comes, and checks which
 * messages arrive in the end. It shows where the outbox draws the line between a refusal that
 * passes and one that is final for that change.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { Log } from "../../core/log.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import { createOutbox } from "./outbox.ts";
import { openRecord } from "./record.ts";

const SESSION = { userId: "ada", organizationId: "o", sessionId: "s" };
const message = (id: string): StoredMessage => ({
  id,
  role: "user",
  created_at: "2026-01-01T00:00:00.000Z",
  content: id,
});

const folder = mkdtempSync(join(tmpdir(), "norvane-outbox-"));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it.each([
  ["is signed out for a moment", 401, true],
  ["is too slow for once", 408, true],
  ["asks too often", 429, true],
  ["meets a backend that has a fault of its own", 503, true],
  ["sends what can't be taken as it is", 422, false],
])("whoever %s has their message sent again: %s, %s", async (_what, status, isSentAgain) => {
  let refusal: number | null = status;
  const taken = new Array<unknown>();
  const call = async (_user: string, _path: string, { body }: { body: StoredMessage }) => {
    if (refusal) throw new BackendRefusal(refusal, "", "");
    taken.push(body.id);
    return { revision: taken.length };
  };
  const outbox = createOutbox({
    requests: { call } as unknown as Pick<OwnRequests, "call">,
    log: { write: vi.fn() } as unknown as Log,
    now: Date.now,
    onUnseen: vi.fn(),
  });
  const record = await openRecord(folder, SESSION);
  await record.put(message("a"));
  // Settles even when the message is refused, since `sendAll` catches the error.
  await outbox.send(record);
  refusal = null;
  await record.put(message("b"));
  // Goes through all that the record lacks, not just `b`. After a 503 `a` is still first in line;
  // after a 422 its change is among the refused ones and is passed over.
  await outbox.send(record);
  expect(taken).toEqual(isSentAgain ? ["a", "b"] : ["b"]);
  // Stops the retry that a passing refusal has set.
  await outbox.close();
});
