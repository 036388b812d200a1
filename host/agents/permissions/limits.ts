import { isRecord } from "#protocol/values.ts";
import type { AgentProfile } from "../agentRecords.ts";
import type { Access } from "../contracts.ts";
import type { CallFacts } from "./decide.ts";

/** Tools may be limited one by one, or by what they do. */
const CAPABILITIES: Partial<Record<Access["kind"], string>> = {
  command: "shell",
  read: "file_read",
  write: "file_write",
  delete: "file_delete",
  fetch: "web",
  search: "web",
  connection: "web",
};

const WORDS: Record<string, "ask" | "deny"> = {
  ask: "ask",
  confirm: "ask",
  deny: "deny",
  block: "deny",
  off: "deny",
  false: "deny",
};

/**
 * The limits of the agent that works, whichever the person has chosen for their next task, and of those who handed it
 * the work.
 */
export interface AgentLimits {
  operationSwitches?: Record<string, unknown> | undefined;
  devicePermissions?: Record<string, unknown> | undefined;
}

/** What an agent's record says of its limits; those for this device win over the agent's own. */
export function limitsIn({ agent_config }: AgentProfile): AgentLimits {
  const at = (...path: string[]) =>
    path.reduce<unknown>((value, name) => (isRecord(value) ? value[name] : undefined), agent_config);
  const records = (value: unknown) => (isRecord(value) ? value : undefined);
  return {
    operationSwitches: records(at("shell", "operation_switches")),
    devicePermissions:
      records(at("capabilities", "overrides", "device", "device_permissions")) ??
      records(at("device_permissions")),
  };
}

/** What the agent's settings or this device forbid, or want confirmed each time. The stricter one counts. */
export function limitOf(
  tool: string,
  accesses: readonly { kind: string; callName?: string }[],
  agents: readonly AgentLimits[],
): CallFacts["limit"] {
  const names = [
    tool,
    // tools of connectors may be called by way of another one
    ...accesses.flatMap(({ kind, callName }) => callName ?? CAPABILITIES[kind as Access["kind"]] ?? []),
  ];
  const limits = names.flatMap((name) =>
    agents.flatMap(({ operationSwitches, devicePermissions }) => [
      { from: "agent" as const, name, action: WORDS[String(operationSwitches?.[name])] },
      { from: "device" as const, name, action: WORDS[String(devicePermissions?.[name])] },
    ]),
  );
  const find = (wanted: "ask" | "deny") => limits.find(({ action }) => action === wanted);
  const found = find("deny") ?? find("ask");
  return found?.action && { ...found, action: found.action };
}

/** Whether agents may change files. Where they may not, their commands change none either, whatever they are called. */
export const mayChangeFiles = (agents: readonly AgentLimits[]): boolean =>
  limitOf("", [{ kind: "write" }], agents)?.action !== "deny";
