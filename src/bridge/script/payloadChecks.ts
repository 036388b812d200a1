/*
 * Looks up the rules of an operation by its name and throws an error that names the first one the
 * payload breaks. An entry pairs a test of the payload as a whole with an ordered list of rules,
 * each a predicate and its complaint. The test of the whole runs first, so the rules may read
 * members without guarding against null. An operation that has no entry passes unchecked.
 */
import { isRecord } from "../values.ts";

/**
 * What the agent engine takes. A wrong payload is refused here, where the stack still shows who sent it.
 * The first rule that fails names the fault.
 */
type Payload = Record<string, unknown>;
type Rule = [holds: (payload: Payload) => boolean, complaint: string];

const isObject = (value: unknown): value is Payload => typeof value === "object" && value !== null;
const isFilled = (value: unknown) => typeof value === "string" && value.length > 0;
/**
 * Stricter than isFilled: a single blank has length 1 and passes there, but trims to length 0 and
 * fails here.
 */
const isNotBlank = (value: unknown) => typeof value === "string" && value.trim().length > 0;
const isOptionalText = (value: unknown) => value === undefined || typeof value === "string";

const filled = (field: string): Rule => [
  (payload) => isFilled(payload[field]),
  `${field} must be a non-empty string`,
];
const optionalText = (field: string): Rule => [
  (payload) => isOptionalText(payload[field]),
  `${field} must be a string when provided`,
];
/** Rules for a member that may be missing. */
const whenPresent = (field: string, holds: (member: Payload) => boolean): Rule[0] => {
  // Only undefined counts as missing. A null member reaches the predicate, and destructuring null
  // throws a TypeError, so the isRecord rule of a member has to stand before the rules that look
  // inside it.
  return (payload) => payload[field] === undefined || holds(payload[field] as Payload);
};

const CHECKS: Record<string, { isPayload: (value: unknown) => boolean; rules: Rule[] }> = {
  executeModeSwitch: {
    isPayload: isObject,
    rules: [
      filled("sessionId"),
      filled("proposalId"),
      [
        ({ outcome }) => outcome === "approved" || outcome === "cancelled",
        "outcome must be approved or cancelled",
      ],
    ],
  },
  notifyModeSwitched: {
    isPayload: isObject,
    rules: [filled("sessionId"), filled("toMode"), optionalText("fromMode")],
  },
  notifyApprovalModeChanged: {
    isPayload: isObject,
    rules: [filled("sessionId"), filled("approvalMode")],
  },
  invalidateAgentConfigCache: {
    // This operation may come without a payload: null and undefined pass here, and checkPayload
    // then runs the rules on an empty object, where both optional texts count as absent.
    isPayload: (value) => value == null || isRecord(value),
    rules: [optionalText("agentId"), optionalText("workspaceId")],
  },
  upsertHostTurnState: {
    isPayload: isRecord,
    rules: [
      [whenPresent("agent", isRecord), "agent must be an object"],
      [whenPresent("agent", ({ id }) => isNotBlank(id)), "agent.id must be a non-empty string"],
      [
        whenPresent("agent", ({ detail }) => detail === undefined || isRecord(detail)),
        "agent.detail must be an object",
      ],
      [whenPresent("workspace", isRecord), "workspace must be an object"],
      [whenPresent("workspace", ({ id }) => isNotBlank(id)), "workspace.id must be a non-empty string"],
      [
        ({ agent, workspace }) => agent !== undefined || workspace !== undefined,
        "agent or workspace required",
      ],
    ],
  },
};

/** Throws when the operation has rules and the payload breaks one. */
export function checkPayload(operation: string, payload: unknown): void {
  const check = CHECKS[operation];
  if (!check) return;
  if (!check.isPayload(payload)) throw complaint(operation, "expected an object");
  // The search stops at the first broken rule, so the order in the table decides the message. With
  // a good sessionId and an empty proposalId the text is "Invalid executeModeSwitch payload:
  // proposalId must be a non-empty string", whatever the outcome is.
  const broken = check.rules.find(([holds]) => !holds((payload ?? {}) as Payload));
  if (broken) throw complaint(operation, broken[1]);
}

function complaint(operation: string, text: string): Error {
  return new Error(`Invalid ${operation} payload: ${text}`);
}
