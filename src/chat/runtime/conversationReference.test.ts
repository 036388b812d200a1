/*
 * Writes references to conversations as text and reads them back, also from shorter blocks written
 * by hand. The cases cover text around a block, several blocks in one message, missing or unusable
 * lines, and times in different zones.
 */
import { expect, test } from "vitest";
import {
  buildConversationReference,
  extractConversationReference,
  formatReferenceTimestamp,
  parseConversationReference,
} from "./conversationReference.ts";

/**
 * Chosen to be hard to read back: a title with spaces around it, a preview with a line that looks
 * like a title, and a name that has parentheses of its own before those of the id.
 */
const INPUT = {
  threadId: "4f1c",
  title: " Rates ",
  preview: "First line\n标题： not a title\nlast line",
  organizationId: "org-1",
  organizationName: "Acme (Berlin)",
  spaceId: "space-1",
  spaceName: "Billing service",
  messageCount: 12,
  lastMessageAt: "2027-01-01T16:20:00Z",
  timeZone: "Asia/Kolkata",
};

// 16:20 UTC is 21:50 in Kolkata, five and a half hours ahead. The words before and after the block
// are trimmed and joined by one blank line.
test("a reference is read as it was written, whatever stands around it and in it", () => {
  const block = buildConversationReference(INPUT);
  expect(parseConversationReference(`abc\n\n${block}\ndef`)).toEqual({
    rawBlock: block,
    remainderText: "abc\n\ndef",
    reference: {
      title: "Rates",
      sessionId: "4f1c",
      spaceId: "space-1",
      organizationId: "org-1",
      messageCount: 12,
      lastActivityLabel: "2027-01-01 21:50 (UTC+5:30)",
      preview: INPUT.preview,
    },
  });
  expect(buildConversationReference({ ...INPUT, threadId: " " })).toBe("");
});

test("of several references none is left in the words", () => {
  const [first, second] = ["4f1c", "77aa"].map((threadId) =>
    buildConversationReference({ ...INPUT, threadId }),
  );
  const { words, blocks } = extractConversationReference({
    content: `${first}\n\n${second}\n\nCompare them`,
  });
  expect(words).toBe("Compare them");
  expect(blocks).toMatchObject([{ session_id: "4f1c" }, { session_id: "77aa" }]);
});

// An organisation alone doesn't say which conversation is meant, so the parser gives null and
// `parsed?.reference` is undefined.
test.each([
  ["a session alone", "会话：  4f1c", { sessionId: "4f1c" }],
  [
    "the older name of a workspace",
    "会话：  4f1c\n空间：  space-1",
    { sessionId: "4f1c", spaceId: "space-1" },
  ],
  ["a count that is none", "标题：  Rates\n消息数：  many", { title: "Rates" }],
  ["nothing that names a conversation", "组织：  org-1", undefined],
])("a block with %s", (_what, lines, reference) => {
  const parsed = parseConversationReference(`<conversation_reference>\n${lines}\n</conversation_reference>`);
  expect(parsed?.reference).toEqual(reference);
});

// New York is still on the previous day at 02:30 UTC. An unknown zone falls back to UTC, and a
// value that is no date comes back unchanged.
test.each([
  ["2027-01-01T23:30:00Z", "UTC", "2027-01-01 23:30 (UTC+0)"],
  ["2027-01-01T02:30:00Z", "America/New_York", "2026-12-31 21:30 (UTC-5)"],
  ["2027-01-01T02:30:00Z", "Nowhere/Else", "2027-01-01 02:30 (UTC+0)"],
  ["yesterday", "UTC", "yesterday"],
])("%s in %s reads %s", (value, timeZone, text) => {
  expect(formatReferenceTimestamp(value, timeZone)).toBe(text);
});
