import type { ApprovalScope } from "#protocol/agent/decisionReason.ts";
import { type ApprovalDecision, MAX_REASON_LENGTH } from "#protocol/agent/interactions.ts";
import type { ApprovalActionRequest } from "#src/chat/runtime/types.ts";

/** What the person has chosen for one action so far. */
export interface Choice {
  outcome?: "approve" | "reject";
  scope?: ApprovalScope;
  reason?: string;
  addFolder?: boolean;
}

/** Choices by the action's `request_id`. Nothing is chosen in advance. */
export type Choices = Readonly<Record<string, Choice>>;

type Asked = Pick<ApprovalActionRequest, "request_id">;

export const areAllDecided = (actions: readonly Asked[], choices: Choices): boolean =>
  actions.every(({ request_id: id }) => choices[id]?.outcome);

export function decideAll(actions: readonly Asked[], choices: Choices, outcome: Choice["outcome"]): Choices {
  return Object.fromEntries(actions.map(({ request_id: id }) => [id, { ...choices[id], outcome }]));
}

/** A no that was said already stays one. */
export const allowRest = (actions: readonly Asked[], choices: Choices): Choices =>
  Object.fromEntries(
    actions.map(({ request_id: id }) => [
      id,
      { ...choices[id], outcome: choices[id]?.outcome ?? ("approve" as const) },
    ]),
  );

/** All reasons that the person has written, as one text. */
export const reasonsIn = (choices: Choices): string =>
  Object.values(choices)
    .flatMap(({ reason }) => reason?.trim() || [])
    .join("\n\n");

/** An action without a choice is rejected. What belongs to the other outcome stays out. */
export function decisionsOf(actions: readonly Asked[], choices: Choices): ApprovalDecision[] {
  return actions.map(({ request_id: requestId }) => {
    const { outcome, scope = "once", reason = "", addFolder } = choices[requestId] ?? {};
    if (outcome === "approve") return { requestId, outcome, scope, ...(addFolder && { addFolder }) };
    const said = reason.trim().slice(0, MAX_REASON_LENGTH);
    return { requestId, outcome: "reject", scope: "once", ...(said && { reason: said }) };
  });
}
