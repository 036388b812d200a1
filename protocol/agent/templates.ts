import type { AgentTemplate } from "../api/agent.ts";

/** In a template's name the person's own stands in its place; no agent may be called so. */
export const NICKNAME_TOKEN = "{{nickname}}";

/** What people can begin a new agent as. Windows show them in the person's language. */
export const AGENT_TEMPLATES: AgentTemplate[] = [];
