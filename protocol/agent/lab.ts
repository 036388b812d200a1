/** The id of the form by which children ask the agent of the lab. */
export const AGENT_LAB_PRESET_ID = "agent-lab-question";
