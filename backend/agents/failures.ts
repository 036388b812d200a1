/*
 * Defines the agent failures with status and texts; {token} stands for a value given when
 * throwing.
 */
import { failuresOf } from "../core/failure.ts";

export const agentFailure = failuresOf({
  DEFAULT_AGENT: {
    status: 409,
    zh: "组织自带的 Agent 不能停用或删除",
    en: "The organization’s own agent can’t be removed.",
  },
  AGENT_NAME_RESERVED_TOKEN: {
    status: 400,
    zh: "名字不能包含保留占位符 {token}",
    en: "The name can’t contain the reserved word {token}.",
  },
});
