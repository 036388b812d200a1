import { path, withQuery } from "./path.ts";

/** Skills that agents carry. Their keys hold any characters, their ids don't. */
export const SKILLS = {
  VISIBLE: (organizationId: string, agentId?: string | null) =>
    withQuery("/skills/visible", { organization_id: organizationId, agent_id: agentId }),
  MARKET: ({ q, category }: { q?: string; category?: string } = {}) =>
    withQuery("/skills/market", { q, category }),
  CONFIG_LIST: (organizationId: string, agentId?: string | null) =>
    withQuery("/skills/configs", { organization_id: organizationId, agent_id: agentId }),
  CONFIG_UPDATE: (skillKey: string) => path`/skills/configs/${skillKey}`,
  ENABLE: (canonicalKey: string) => path`/skills/${canonicalKey}/enable`,
  DISABLE: (canonicalKey: string) => path`/skills/${canonicalKey}/disable`,
  SAVE_AS_COPY: "/skills/copies",
  PUBLISH: (skillId: string) => path`/skills/${skillId}/publish`,
  UPDATE_CATEGORY: (skillId: string) => path`/skills/${skillId}/category`,
  ACTIVATE_VERSION: (skillId: string) => path`/skills/${skillId}/activate-version`,
  UPGRADE: (skillId: string) => path`/skills/${skillId}/upgrade`,
} as const;

/** Tool servers that an organisation offers its agents. */
export const MCP_CONNECTION = {
  LIST_ORG: (organizationId: string) => path`/mcp/organizations/${organizationId}/connections`,
  CREATE_ORG: (organizationId: string) => path`/mcp/organizations/${organizationId}/connections`,
  DELETE: (connectionId: string) => path`/mcp/connections/${connectionId}`,
} as const;
