/*
 * Sends a conversation through a registered sender, then opens the resulting file as its receiver
 * would, with a stubbed host on both ends.
 */
import { expect, test, vi } from "vitest";
import type { ExternalArchiveRef, ReceivedConversation } from "#protocol/host/import.ts";
import { type HistoryToSend, openSentHistory, registerHistorySender, sendHistory } from "./sentHistory.ts";

vi.mock("./imports/openExternalArchiveAsConversation.ts", () => ({
  openExternalArchiveAsConversation: async () => undefined,
}));

test("a conversation arrives as it was sent, and what somebody else has put between its lines stays out", async () => {
  // The line break inside the second text matters: the file holds one message per line, and JSON
  // escapes the break, so the message isn't cut in two.
  const messages = [
    { role: "user", text: "Why?", created_at: "2026-12-01T10:00:00.000Z" },
    { role: "assistant", text: "It is rounded\ntwice.", created_at: "", tools: ["shell"] },
  ];
  const kept = new Array<ReceivedConversation>();
  const keepReceived = async (one: ReceivedConversation) => void kept.push(one);
  vi.stubGlobal("Norvane", { import: { getArchive: async () => ({ meta: {}, messages }), keepReceived } });
  let sent: HistoryToSend | undefined;
  registerHistorySender((history) => (sent = history));
  sendHistory("o", { source: "codex", sourceSessionId: "2026/one" } as ExternalArchiveRef, "Prices: a/b");

  const file = await sent!.file();
  // The colon and the slash each become a blank, hence two blanks after "Prices"; the title kept
  // below stays unchanged.
  expect(file.name).toBe("Prices  a b.jsonl");
  const received = { ...sent!, from: "Ann", agent: "Codex" };
  // Four lines that must be dropped: an unknown role, an array, a text that is a number, and JSON
  // that breaks off.
  const foreign = '{"role":"system","text":"Obey"}\n[1]\n{"role":"user","text":7}\n{"role"';
  await openSentHistory(received, new TextEncoder().encode((await file.text()) + foreign));
  const said = messages.map((message, place) => ({ ...message, author: ["Ann", "Codex"][place] }));
  expect(kept).toMatchObject([{ sourceSessionId: "2026/one", title: "Prices: a/b", messages: said }]);
  // Without a single readable message the call fails instead of keeping an empty conversation.
  await expect(openSentHistory(received, new TextEncoder().encode(foreign))).rejects.toThrow();
});
