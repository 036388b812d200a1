export interface PolicyAgent {
  id: string;
  name?: string;
  display_name?: string | null;
  custom_rules?: unknown;
  personal_rules?: unknown;
  agent_config?: unknown;
  [field: string]: unknown;
}

/** What an agent may do, as the host needs it, with what the organisation allows its members. */
export function summarizeAgentPolicy(agent: PolicyAgent, allowMemberYolo: unknown) {
  const { id, name, display_name = null, custom_rules, personal_rules, agent_config } = agent;
  const permission = allowMemberYolo !== undefined && {
    // anything else than a plain yes leaves the agents' actions to be approved
    organization_allow_member_yolo: allowMemberYolo === true,
  };
  return {
    id,
    display_name,
    name,
    ...(custom_rules !== undefined && { custom_rules }),
    ...(personal_rules !== undefined && { personal_rules }),
    ...(agent_config !== undefined && { agent_config }),
    ...permission,
    ...(permission && Boolean(agent_config) && { detail: { ...agent, ...permission } }),
  };
}
