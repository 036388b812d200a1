/*
 * Builds one zod schema for the reasons behind the gate's decisions and derives the static type
 * from it, so the two can't drift apart. Each variant is made by a small helper that joins a
 * literal `type` to its fields; parsing picks the variant by `type` and then checks that variant's
 * fields. Field shapes that several variants need are shared constants, and some closed sets of
 * words come from `decisionReason.ts`. That module takes back only a type, which is erased, so the
 * two form no import cycle at run time.
 */
import { z } from "zod";
import { APPROVAL_SCOPES, MEMO_SPECIFICITIES, PLAN_DENY_CODES, SWITCH_ACTIONS } from "./decisionReason.ts";

/**
 * Why the host's gate allowed, asked about or denied what an agent wants to do. The gate's own decisions are of
 * this type, and the pages read it from approval requests, so no reason can leave that they don't know.
 */
const text = z.string();
const none = {};
const path = { path: text };
const matched = { pattern_name: text, matched_text: text };
const byPattern = { path: text, matched_pattern: text };
const zoned = { path: text, kind: z.enum(["path", "cwd"]) };
/**
 * `category` is held to no list here, so any string passes and a reader has to cope with words it
 * doesn't know.
 */
const sensitive = { path: text, category: text };

/**
 * Used for remembered yes and no alike, so a change here alters both variants. `createdAt` is
 * checked only for being a string, not for being a date.
 */
const memo = {
  key: text,
  createdAt: text,
  specificity: z.enum(MEMO_SPECIFICITIES),
  scope_description: text.optional(),
};

/**
 * Each `type` may stand here once, as zod refuses a duplicate discriminator value. A
 * "deny_read_path" with `path` but no `matched_pattern` fails, even though other variants need
 * only a `path`.
 */
export const decisionReasonSchema = z.discriminatedUnion("type", [
  reason("plan_guard", { deny_code: z.enum(PLAN_DENY_CODES), details: z.unknown() }),
  reason("hardline_block", matched),
  reason("hardline_confirm", matched),
  reason("skill_not_approved", { skill_id: text }),
  reason("skill_trust_downgrade", { skill_id: text, from_preset: text, to_preset: text }),
  reason("operation_switch", { switch_key: text, switch_action: z.enum(SWITCH_ACTIONS) }),
  reason("deny_read_path", byPattern),
  reason("deny_write_path", byPattern),
  reason("sandbox_readonly", { path: text, grant_path: text }),
  reason("bash_too_complex", { node: text }),
  reason("bash_parse_unavailable", none),
  reason("memoized_always", { previous_reason: z.unknown().optional() }),
  reason("memoized_thread", { previous_reason: z.unknown().optional() }),
  reason("classifier_low_confidence", { confidence: z.number() }),
  reason("classifier_decided", { confidence: z.number(), llm_reason: text }),
  reason("user_interactive", { scope: z.enum(APPROVAL_SCOPES), rejection_message: text.optional() }),
  reason("unknown_tool", none),
  reason("fallback_preset", { preset: text }),
  reason("rule_high_risk_allowlist_miss", {
    preset_name: text,
    risk_signal: z.enum(["allowlist_miss", "high_risk_category"]),
    matched_text: text.optional(),
  }),
  reason("hardline_command", { pattern: text }),
  reason("hardline_path", { pattern: text }),
  reason("sensitive_out_deny", sensitive),
  reason("sensitive_in_ask", sensitive),
  reason("memo_allow", memo),
  reason("memo_deny", memo),
  reason("yolo_allow", none),
  reason("auto_allow", none),
  reason("full_access_allow", none),
  reason("policy_risk_ask", { pattern: text.optional(), category: text.optional() }),
  reason("workspace_in", zoned),
  reason("workspace_out", zoned),
  reason("platform_artifact_allow", path),
  reason("platform_gate_deferred", { surface: text }),
  reason("destructive_in_workspace_ask", path),
  reason("object_default_allow", none),
  reason("object_write_ask", none),
  reason("mcp_default_ask", { server: text.optional() }),
  reason("device_default_ask", { device_action: text.optional() }),
  reason("device_observe_allow", none),
  reason("plan_blocked", { mode: text }),
  reason("fallback_ask", none),
  reason("asked_by_others", none),
]);

export type DecisionReason = z.infer<typeof decisionReasonSchema>;

/**
 * The type parameters keep the literal name and the exact fields; with a plain string for `type`,
 * a check of it would no longer narrow a `DecisionReason`.
 */
function reason<Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) {
  // The fields are spread last, so one called `type` would replace the literal that tells the
  // variants apart.
  return z.object({ type: z.literal(type), ...fields });
}
