/*
 * Teaches the conversation view to draw an agent's memory tools: search, write and delete. All
 * three share MemoryCard, which lists the notes of a call and opens the pressed one in the agent's
 * memory. What was asked comes from the call's input, what came of it from its data, and both are
 * checked before use because their shape is not known here.
 */
import { NotebookPen, Search, Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import {
  registerToolCards,
  type ToolCardDefinition,
  type ToolCardProps,
} from "#src/chat/runtime/toolCards.tsx";
import i18n from "#src/services/i18n.ts";
import { openAgentMemory } from "#src/spaces/agentMemoryFocus.ts";

/**
 * Further notes of a long result are left out of the card without a hint.
 */
const MOST_SHOWN = 20;

/** How an agent's work with its notes shows in a conversation. */
export function registerMemoryCards(): void {
  registerToolCards({
    memory_search: {
      icon: Search,
      labelKey: "chat:tool.searchMemory",
      done: "chat:step.searched",
      doing: "chat:step.toSearch",
      compactSummary: ({ query }) => text(query),
      View: MemoryCard,
    },
    memory_write: {
      icon: NotebookPen,
      labelKey: "chat:tool.writeMemory",
      // The title goes first, and the content steps in when there is no title.
      compactSummary: ({ title, content }) => text(title) ?? text(content),
      inWords: noteInWords,
      View: MemoryCard,
    },
    memory_delete: {
      icon: Trash2,
      labelKey: "chat:tool.forgetMemory",
      compactSummary: ({ content, memory_id }) => text(content) ?? text(memory_id),
      inWords: noteInWords,
      View: MemoryCard,
    },
  });
}

/** A note's number tells people nothing, and forgets nothing that has other words. */
const noteInWords: ToolCardDefinition["inWords"] = (input) => {
  // Turns { memory_id: "7", title: "Drink", content: "Tea" } into the title and "Tea" under the
  // translated word for memory. The word is looked up at each call, so it follows the current
  // language.
  const { memory_id: _, content, ...rest } = input;
  return { ...rest, [i18n.t("chat:richContent.memory.title", "记忆")]: content };
};

/** The notes that were found, or the one that is written or forgotten; a press leads to each. */
function MemoryCard({ call: { phase, input, data } }: ToolCardProps) {
  const { t } = useTranslation("chat");
  const agentId = text(data["agent_id"]) ?? "";
  // The text of a written note stands in the input, while its id is read from the data.
  const written = text(input["content"]) ? [{ id: data["memory_id"], content: input["content"] }] : [];
  // An array in the data wins even when it is empty; the written note counts only where there is
  // none.
  const memories = Array.isArray(data["memories"]) ? data["memories"].filter(isRecord) : written;
  // Before the call is done an empty list may just mean that the answer is still to come, so the
  // card stays away until then.
  if (memories.length === 0 && phase !== "done") return null;
  if (memories.length === 0)
    return <p className="ml-6 text-muted">{t("richContent.memory.noMemos", "暂无相关记忆")}</p>;
  return (
    <ul className="max-h-64 overflow-y-auto rounded-card border border-line bg-sunken py-1">
      {memories.slice(0, MOST_SHOWN).map((memory) => (
        <li key={String(memory["id"])}>
          <button
            type="button"
            disabled={!agentId}
            onClick={() => openAgentMemory({ agentId, memoryId: String(memory["id"]) })}
            className="line-clamp-3 w-full px-3 py-1 text-left -outline-offset-2 hover:bg-hover"
          >
            {text(memory["content"])}
          </button>
        </li>
      ))}
    </ul>
  );
}
