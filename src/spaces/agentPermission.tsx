import { useState } from "react";
import { useTranslation } from "react-i18next";
import { getCapabilityOverride, withCapabilityOverride } from "#protocol/agent/config.ts";
import { isRecord } from "#src/bridge/values.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Select } from "#src/ui/select.tsx";
import { type Agent, useAgentStore } from "./useAgentStore.ts";

const PERMISSIONS = ["allow", "confirm", "block"] as const;
type Permission = (typeof PERMISSIONS)[number];

const PLACE = ["device", "device_permissions"] as const;

/** What an agent may do, by the names of abilities and tools. */
export function permissionsOf({ agent_config }: Agent): Record<string, unknown> {
  // agents from elsewhere may have them beside their overrides
  const found = [getCapabilityOverride(agent_config, ...PLACE, null), agent_config?.["device_permissions"]];
  return found.find(isRecord) ?? {};
}

const changes = keyedQueue();

/** All of an agent's permissions are stored together: each change begins from what the last one has left. */
export const savePermission = ({ id }: Agent, name: string, permission: Permission): Promise<void> =>
  changes(id, async () => {
    const { agents, updateAgent } = useAgentStore.getState();
    const agent = agents[id]!;
    const { [name]: _, ...rest } = permissionsOf(agent);
    const next = permission === "allow" ? rest : { ...rest, [name]: permission };
    const { capabilities } = withCapabilityOverride(agent.agent_config, ...PLACE, next);
    await updateAgent(id, { agent_config: { capabilities } });
  });

interface AgentPermissionProps {
  agent: Agent;
  /** The name of an ability, or of a tool as agents call it. */
  name: string;
  label: string;
  mayChange: boolean;
}

/** Whether an agent may do something. It only narrows what workspace, organisation and conversation say. */
export function AgentPermission({ agent, name, label, mayChange }: AgentPermissionProps) {
  const { t } = useTranslation("settings");
  const [isSaving, setIsSaving] = useState(false);
  const stored = permissionsOf(agent)[name];
  const value = PERMISSIONS.find((one) => one === stored) ?? "allow";
  const labels: Record<Permission, string> = {
    allow: t("myAgents.permission.allow", "按工作空间设置"),
    confirm: t("myAgents.permission.confirm", "每次询问"),
    block: t("myAgents.permission.block", "从不"),
  };
  const save = async (next: Permission) => {
    setIsSaving(true);
    try {
      await savePermission(agent, name, next);
    } catch (error) {
      toastFailure(error, t("myAgents.permissionFailed", "更改失败，请重试"));
    } finally {
      setIsSaving(false);
    }
  };
  if (!mayChange) return <span className="pr-2 text-sm text-muted">{labels[value]}</span>;
  return (
    <Select
      quiet
      size="small"
      align="end"
      aria-label={label}
      value={value}
      disabled={isSaving}
      onValueChange={(next) => void save(next)}
      options={PERMISSIONS.map((one) => ({ value: one, label: labels[one] }))}
      className="text-muted"
    />
  );
}
