import { Bug, FileText, type LucideIcon, ReceiptText } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TextKey } from "#src/locales/textKey.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer } from "#src/chat/runtime/composerState.ts";

interface Idea {
  icon: LucideIcon;
  title: TextKey;
  /** What it puts into the composer, for the person to complete. */
  prompt: TextKey;
}

const IDEAS: readonly Idea[] = [
  {
    icon: ReceiptText,
    title: "chat:input.starterSuggestions.receipts.title",
    prompt: "chat:input.starterSuggestions.receipts.prompt",
  },
  {
    icon: FileText,
    title: "chat:input.starterSuggestions.notes.title",
    prompt: "chat:input.starterSuggestions.notes.prompt",
  },
  {
    icon: Bug,
    title: "chat:input.starterSuggestions.test.title",
    prompt: "chat:input.starterSuggestions.test.prompt",
  },
];

/** Below the composer of a new task: what an agent could do first. */
export function StarterIdeas({ scopeKey }: { scopeKey: string }) {
  const { t } = useTranslation("chat");
  const take = (prompt: string) => {
    changeComposer(scopeKey, ({ text, ...rest }) => {
      // another idea takes the place of one that nobody has touched; words of the person's own stay
      const isOwn = text.trim() && !IDEAS.some((idea) => t(idea.prompt) === text);
      return { ...rest, text: isOwn ? `${text.trimEnd()}\n\n${prompt}` : prompt };
    });
    chatActions().focusComposer(null);
  };
  return (
    <ul aria-label={t("input.starterSuggestions.ariaLabel", "快速开始建议")} className="flex flex-col">
      {IDEAS.map(({ icon: Icon, title, prompt }) => (
        <li key={title}>
          <button
            type="button"
            onClick={() => take(t(prompt))}
            className="flex h-8 w-full items-center gap-2 rounded-control px-3 text-left text-muted hover:bg-hover hover:text-foreground"
          >
            <Icon size={16} aria-hidden className="shrink-0" />
            <span className="truncate">{t(title)}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}
