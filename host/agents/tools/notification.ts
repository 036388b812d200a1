/** Says that work in the background has ended: as the conversation shows it, and as the agent reads it. */
export function taskNotification(
  kind: "shell" | "subagent-completed",
  fields: Record<string, string>,
): string {
  const lines = Object.entries(fields).map(([name, value]) => `<${name}>${escape(value)}</${name}>`);
  return `<task-notification kind="${kind}">\n${lines.join("\n")}\n</task-notification>`;
}

const escape = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
