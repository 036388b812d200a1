import i18n from "#src/services/i18n.ts";

/** What a child can teach the agent of the lab. */
export const AGENT_LAB_CAPABILITIES = [
  { id: "search", emoji: "🔍", accent: "#3b82f6" },
  { id: "image", emoji: "🎨", accent: "#a855f7" },
  { id: "translate", emoji: "🌐", accent: "#10b981" },
  { id: "tts", emoji: "🔊", accent: "#f59e0b" },
] as const;

export type LabCapability = (typeof AGENT_LAB_CAPABILITIES)[number]["id"];

/** Which of these capabilities a call is, by the tool's name; nothing for other tools. */
export function capabilityOf(toolName: string): LabCapability | undefined {
  if (toolName === "show_widget") return "image";
  if (toolName === "lab_translate") return "translate";
  if (toolName === "lab_speak") return "tts";
  return /search/i.test(toolName) ? "search" : undefined;
}

const TOOLS: Record<LabCapability, string> = {
  search: "a search tool",
  image: "show_widget (svg)",
  translate: "lab_translate",
  tts: "lab_speak",
};

/** The agent's abilities as it reads them: a line for each that it was given. */
export const describeAbilities = (chosen: unknown): string =>
  AGENT_LAB_CAPABILITIES.filter(({ id }) => Array.isArray(chosen) && chosen.includes(id))
    .map(({ id }) => `- ${i18n.t(`context:agentLab.capabilities.${id}.name`)}: ${TOOLS[id]}`)
    .join("\n") || `- ${i18n.t("context:agentLab.onlyTalks", "只会聊天")}`;
