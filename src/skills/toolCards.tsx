/*
 * Registers how the chat shows an agent's skill calls: a read gets a one-line summary and a view
 * of its text, a search just its query.
 */
import { Blocks } from "lucide-react";
import { text } from "#src/bridge/values.ts";
import { registerToolCards, type ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { CodeBlock } from "#src/ui/code.tsx";

/** How it shows that an agent does something as it was taught. */
export const showSkillTools = (): void =>
  registerToolCards({
    skills_read: {
      icon: Blocks,
      labelKey: "chat:tool.readSkill",
      done: "chat:step.readSkill",
      doing: "chat:step.toReadSkill",
      // Skill `poster` with file `a.md` gives `poster/a.md`. When both are missing, the empty
      // string becomes undefined.
      compactSummary: ({ skill, file }) => [text(skill), text(file)].filter(Boolean).join("/") || undefined,
      View: SkillTextView,
    },
    skills_search: {
      icon: Blocks,
      labelKey: "chat:tool.searchSkills",
      done: "chat:step.searched",
      doing: "chat:step.toSearch",
      compactSummary: ({ query }) => text(query),
    },
  });

/** The very words that the agent read. */
function SkillTextView({ call }: ToolCardProps) {
  // Without content the error's message is shown instead, and without either nothing is drawn.
  const content = text(call.data["content"]) ?? call.error?.message;
  // With no file named, the title ends in `SKILL.md`, which makes the code block's language `md`.
  const title = [text(call.input["skill"]), text(call.input["file"]) ?? "SKILL.md"].filter(Boolean).join("/");
  if (!content) return null;
  return (
    <CodeBlock
      className="[&_pre]:max-h-64 [&_pre]:overflow-y-auto"
      title={title}
      text={content}
      language={title.split(".").at(-1)}
    />
  );
}
