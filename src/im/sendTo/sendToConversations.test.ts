/*
 * Runs sendToTargets twice against a stubbed store, the second time with the first results as
 * previous. The stub records each message and answers false throughout; a refusal differs from a
 * message that waits for the connection only by a failed entry in pending, which is where sendOnce
 * looks.
 */
import { afterEach, expect, test, vi } from "vitest";
import { messageOf } from "../model/testing.ts";
import { type MessageToSend, useIMStore } from "../useIMStore.ts";
import { type SendToIMTarget, sendToTargets } from "./sendToConversations.ts";

afterEach(() => vi.restoreAllMocks());

const card = { type: "document", resource_id: "d", name: "Plan" };
const ben: SendToIMTarget = { kind: "contact", id: "ben", label: "Ben" };
const launch: SendToIMTarget = { kind: "group", id: "launch", label: "Launch" };

test("who has everything gets nothing again, and a second try sends only what is missing, under the same id", async () => {
  const sent: MessageToSend[] = [];
  // Only notes have content, so this refuses the note to Launch and lets its card through. The
  // stub reads the variable at each call, so the second try can replace it.
  let refused = (message: MessageToSend) => message.convId === "launch" && message.content !== undefined;
  useIMStore.setState({
    createConversationAndActivate: async ({ memberIds }) => `with-${memberIds![0]}`,
    sendMessage: async (message) => {
      sent.push(message);
      const { convId, clientRequestId = "" } = message;
      if (refused(message))
        useIMStore.setState({
          pending: {
            [convId]: [
              messageOf(0, {
                conversation_id: convId,
                _failed: true,
                metadata: { message_ref: clientRequestId },
              }),
            ],
          },
        });
      // without a connection it goes later
      return false;
    },
  });
  const places = () => sent.map(({ convId, content }) => `${convId}: ${content ?? "card"}`);

  const first = await sendToTargets([ben, launch], { card }, " Look ", { organizationId: "o" });
  // The order matters: a target gets its card and then its note before the next one's turn, and "
  // Look " arrives trimmed.
  expect(places()).toEqual(["with-ben: card", "with-ben: Look", "launch: card", "launch: Look"]);
  expect(first.map(({ status }) => status)).toEqual(["success", "partial"]);

  // The last message sent is the refused note; its id is taken before the record is emptied.
  const note = sent.pop()!.clientRequestId;
  // Emptied in place, because the stub and places hold on to this same array.
  sent.length = 0;
  refused = () => false;
  const second = await sendToTargets([ben, launch], { card }, "Look", {
    organizationId: "o",
    previous: first,
  });
  // Ben was done and is skipped; Launch already had the card, so just the note goes out.
  expect(places()).toEqual(["launch: Look"]);
  expect(sent[0]!.clientRequestId).toBe(note);
  expect(second.map(({ status }) => status)).toEqual(["success", "success"]);
});
