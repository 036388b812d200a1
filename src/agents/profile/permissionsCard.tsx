import { useTranslation } from "react-i18next";
import { normalizeRuntimeToolCapabilities } from "#protocol/agent/capabilities.ts";
import { getToolDisplayName } from "#src/chat/runtime/toolCards.tsx";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { AgentPermission, permissionsOf } from "#src/spaces/agentPermission.tsx";
import { TitledCard } from "#src/ui/page.tsx";

const CAPABILITIES = ["shell", "file_read", "file_write", "file_delete", "web"] as const;

/**
 * What this agent may do at all, wherever it works. It only narrows: what workspace, organisation and conversation say
 * holds besides.
 */
export function PermissionsCard({ agent, mayChange }: AgentCardProps) {
  const { t } = useTranslation("settings");
  const permissions = permissionsOf(agent);
  const named: readonly string[] = CAPABILITIES;
  // what somebody has limited by its own name, such as one tool of a connector
  const others = normalizeRuntimeToolCapabilities(
    Object.keys(permissions).filter((name) => !named.includes(name) && permissions[name] !== "allow"),
  );
  const rows = [
    ...CAPABILITIES.map((name) => ({ name, label: t(`myAgents.capability.${name}`) })),
    ...others.map(({ name }) => ({ name, label: getToolDisplayName(name) })),
  ];
  return (
    <TitledCard title={t("myAgents.permissionsTitle", "可以做什么")}>
      <ul className="py-1.5">
        {rows.map(({ name, label }) => (
          <li key={name} className="flex min-h-8 items-center gap-2 pr-2 pl-4">
            <span className="min-w-0 flex-1 py-1 leading-tight break-words">{label}</span>
            <AgentPermission agent={agent} name={name} label={label} mayChange={mayChange} />
          </li>
        ))}
      </ul>
    </TitledCard>
  );
}
