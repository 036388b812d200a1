import type { DevicePermissions } from "#protocol/host/desktop.ts";
import type { Access } from "../contracts.ts";
import type { CallFacts } from "./decide.ts";

/** Tools may be limited one by one, or by what they do. */
const CAPABILITIES: Partial<Record<Access["kind"], string>> = {
  command: "shell",
  read: "file_read",
  write: "file_write",
  delete: "file_delete",
  fetch: "web",
};

const WORDS: Record<string, "ask" | "deny"> = {
  ask: "ask",
  confirm: "ask",
  deny: "deny",
  block: "deny",
  off: "deny",
  false: "deny",
};

/** What the agent's settings or this device forbid, or want confirmed each time. The stricter one counts. */
export function limitOf(
  tool: string,
  accesses: readonly Access[],
  switches: Record<string, unknown> = {},
  permissions: DevicePermissions | null = null,
): CallFacts["limit"] {
  const names = [tool, ...accesses.flatMap(({ kind }) => CAPABILITIES[kind] ?? [])];
  const limits = names.flatMap((name) => [
    { from: "agent" as const, name, action: WORDS[String(switches[name])] },
    { from: "device" as const, name, action: WORDS[String(permissions?.[name])] },
  ]);
  const find = (wanted: "ask" | "deny") => limits.find(({ action }) => action === wanted);
  const found = find("deny") ?? find("ask");
  return found?.action && { ...found, action: found.action };
}
