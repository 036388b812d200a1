import { queryClient } from "#src/services/queryClient.ts";

/** The keys of what was asked. A shorter key stands for all longer ones that begin with it. */
export const skillQueryKeys = {
  all: ["skills"],
  device: (organizationId: string) => ["skills", "device", organizationId],
  list: (organizationId: string, agentId: string | null) => ["skills", "list", organizationId, agentId],
  configs: (organizationId: string) => ["skills", "configs", organizationId],
  content: (organizationId: string, skillKey: string) => ["skills", "content", organizationId, skillKey],
  market: (search: string, category: string) => ["skills", "market", search, category],
  workspaceScan: (workspaceId: string) => ["skills", "workspace-scan", workspaceId],
  versions: (skillId: string) => ["skills", "versions", skillId],
  files: (organizationId: string, skillKey: string) => ["skills", "files", organizationId, skillKey],
  changes: (skillKey: string, hash: string) => ["skills", "changes", skillKey, hash],
  localChanges: (organizationId: string) => ["skills", "local-changes", organizationId],
  missingPrograms: (names: readonly string[]) => ["skills", "missing-programs", names],
  carried: (agentId: string) => ["agent-skills", "list", agentId],
} as const;

/** Skills have changed somewhere. Settles when what is in sight is fresh. */
export async function refreshSkills(): Promise<void> {
  await Promise.all(
    [skillQueryKeys.all, CARRIED].map((queryKey) => queryClient.invalidateQueries({ queryKey })),
  );
}

const CARRIED = ["agent-skills"];
