/*
 * Follows one approval each in two sessions through the notification list, where the newest stands
 * first and target.id is the session.
 */
import { expect, test } from "vitest";
import type { ApprovalRequest } from "#protocol/agent/interactions.ts";
import { useNotificationStore } from "#src/notifications/useNotificationStore.ts";
import { closeApproval, openApproval } from "./sessionQuestions.ts";

test("nobody is told any longer of an agent that has its answer", () => {
  const request = (batch_id: string) => ({ batch_id, action_requests: [] }) as unknown as ApprovalRequest;
  const told = () => useNotificationStore.getState().notifications.map(({ target }) => target.id);
  openApproval("a", request("first"));
  openApproval("b", request("other"));
  expect(told()).toEqual(["b", "a"]);
  // A batch id other than the open one must leave the notification, since that request still
  // waits.
  closeApproval("a", "an earlier one");
  expect(told()).toEqual(["b", "a"]);
  closeApproval("a", "first");
  expect(told()).toEqual(["b"]);
});
