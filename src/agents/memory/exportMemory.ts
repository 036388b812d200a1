/*
 * Fetches one agent's notes and offers them to the person as a Markdown or JSON file. exportMemory
 * reads the notes first, then picks text, media type and file ending together so that the three
 * cannot drift apart, and hands the finished blob to the save dialog. The Markdown builder and the
 * file name both take the time as a last parameter that defaults to now, so a caller can fix it.
 */
import { MEMORY_TYPES, type MemoryRecord } from "#protocol/api/memory.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { dateText } from "#src/ui/times.ts";
import { AgentMemoryApi, memoryTypeLabel, starsOf } from "./agentMemoryShared.tsx";

export type MemoryFormat = "markdown" | "json";

const MOST_OF_NAME = 40;

/** Answers how many there were, and nothing when the person has changed their mind. */
export async function exportMemory(
  { id: agentId, name, organization_id: organizationId }: Agent,
  organizationName: string,
  format: MemoryFormat,
): Promise<number | undefined> {
  const memories = await AgentMemoryApi.fetchAllAgentMemories({ organizationId, agentId });
  // An empty list ends here with 0, before a dialog opens. A cancelled dialog gives undefined
  // instead, so a caller has to tell the two apart and not just test for a falsy answer.
  if (memories.length === 0) return 0;
  const [text, type, ending] =
    format === "markdown"
      ? [buildAgentMemoryMarkdown(memories, { agentName: name, organizationName }), "text/markdown", "md"]
      : [
          JSON.stringify(
            { agent_id: agentId, agent_name: name, exported_at: new Date().toISOString(), memories },
            null,
            2,
          ),
          "application/json",
          "json",
        ];
  const blob = new Blob([text], { type: `${type};charset=utf-8` });
  const saved = await saveBlobWithDialog(blob, `${memoryFileName(name)}.${ending}`);
  return saved.status === "cancelled" ? undefined : memories.length;
}

/** The name of a file with an agent's notes: "Ledger-memory-2027-01-02". */
export function memoryFileName(agentName: string, now = new Date()): string {
  // Each run of other characters becomes a single "_", so "账本 / Ledger" turns into "账本_Ledger".
  // The cut to 40 comes after that. A name of signs alone stays "_", and just an empty one becomes
  // "agent".
  const name = agentName.replace(/[^A-Za-z0-9_\-\u4e00-\u9fa5]+/g, "_").slice(0, MOST_OF_NAME) || "agent";
  return `${name}-${i18n.t("agentMemory:governance.export.filenameMemory", "记忆")}-${dateText(now)}`;
}

export function buildAgentMemoryMarkdown(
  memories: readonly MemoryRecord[],
  { agentName, organizationName }: { agentName: string; organizationName: string },
  now = new Date(),
): string {
  const language = getCurrentLanguage();
  const lines = [
    `# ${i18n.t("agentMemory:exportDoc.title", { name: agentName })}`,
    ...(organizationName
      ? [`> ${i18n.t("agentMemory:exportDoc.organization", { name: organizationName })}`]
      : []),
    `> ${i18n.t("agentMemory:exportDoc.exportedAt", { time: now.toLocaleString(language) })}`,
    `> ${i18n.t("agentMemory:exportDoc.count", { count: memories.length })}`,
    "",
  ];
  // MEMORY_TYPES sets the order of the headings, whatever order the notes came in. A note of a
  // type that is not listed there gets no line here, while the JSON form keeps it.
  for (const type of MEMORY_TYPES) {
    const ofType = memories.filter(({ memory_type }) => memory_type === type);
    if (ofType.length === 0) continue;
    lines.push(`## ${memoryTypeLabel(type)}（${ofType.length}）`, "", ...ofType.map(lineOf), "");
  }
  return lines.join("\n");

  // Line breaks become spaces because a break would end the list item. Empty stars or an empty
  // date are filtered out before the join, so no separator stands without a value.
  function lineOf({ content, importance, created_at }: MemoryRecord): string {
    const stars = starsOf(importance);
    return [
      `- ${content.replaceAll("\n", " ")}`,
      stars && `${i18n.t("agentMemory:exportDoc.importanceLabel", "重要度")} ${stars}`,
      created_at && new Date(created_at).toLocaleDateString(language),
    ]
      .filter(Boolean)
      .join(" ｜ ");
  }
}
