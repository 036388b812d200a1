import { useState } from "react";
import { useTranslation } from "react-i18next";
import { normalizeRuntimeToolCapabilities } from "#protocol/agent/capabilities.ts";
import { getCapabilityOverride, withCapabilityOverride } from "#protocol/agent/config.ts";
import { isRecord } from "#src/bridge/values.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { TitledCard } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";

const CAPABILITIES = ["shell", "file_read", "file_write", "file_delete", "web"] as const;
const PERMISSIONS = ["allow", "confirm", "block"] as const;
type Permission = (typeof PERMISSIONS)[number];

const PLACE = ["device", "device_permissions"] as const;

/**
 * What this agent may do at all, wherever it works. It only narrows: what workspace, organisation and conversation say
 * holds besides.
 */
export function PermissionsCard({ agent, mayChange }: AgentCardProps) {
  const { t } = useTranslation("settings");
  const [saving, setSaving] = useState<string>();
  const stored = getCapabilityOverride(agent.agent_config, ...PLACE, {});
  const permissions: Record<string, unknown> = isRecord(stored) ? stored : {};
  const named: readonly string[] = CAPABILITIES;
  // what somebody has limited by its own name, such as one tool of a connector
  const others = normalizeRuntimeToolCapabilities(
    Object.keys(permissions).filter((name) => !named.includes(name) && permissions[name] !== "allow"),
  );

  const save = async (name: string, permission: Permission) => {
    setSaving(name);
    const { [name]: _, ...rest } = permissions;
    const next = permission === "allow" ? rest : { ...rest, [name]: permission };
    const { capabilities } = withCapabilityOverride(agent.agent_config, ...PLACE, next);
    try {
      await useAgentStore.getState().updateAgent(agent.id, { agent_config: { capabilities } });
    } catch (error) {
      toastFailure(error, t("myAgents.permissionFailed", "更改失败，请重试"));
    } finally {
      setSaving(undefined);
    }
  };
  const labels: Record<Permission, string> = {
    allow: t("myAgents.permission.allow", "按工作空间设置"),
    confirm: t("myAgents.permission.confirm", "每次询问"),
    block: t("myAgents.permission.block", "从不"),
  };
  const rows = [
    ...CAPABILITIES.map((name) => ({ name, label: t(`myAgents.capability.${name}`) })),
    ...others.map(({ name }) => ({ name, label: name })),
  ];
  return (
    <TitledCard title={t("myAgents.permissionsTitle", "可以做什么")}>
      <ul className="py-1.5">
        {rows.map(({ name, label }) => {
          const value = PERMISSIONS.find((one) => one === permissions[name]) ?? "allow";
          return (
            <li key={name} className="flex min-h-8 items-center gap-2 pr-2 pl-4">
              <span className="min-w-0 flex-1 truncate" title={label}>
                {label}
              </span>
              {mayChange ? (
                <Select
                  quiet
                  size="small"
                  align="end"
                  aria-label={label}
                  value={value}
                  disabled={saving === name}
                  onValueChange={(next) => void save(name, next)}
                  options={PERMISSIONS.map((one) => ({ value: one, label: labels[one] }))}
                  className="text-muted"
                />
              ) : (
                <span className="pr-2 text-sm text-muted">{labels[value]}</span>
              )}
            </li>
          );
        })}
      </ul>
    </TitledCard>
  );
}
