/*
 * Shows a prompt sent as a card in a conversation, folded at first, and starts a new task with it
 * in the workspace that the reader picks. The card's fields are read defensively, since each may
 * be missing, and the title falls back step by step to the prompt itself. Folded, the prompt is
 * plain clamped text; opened, it is rendered as Markdown.
 */
import { ChevronDown, ChevronUp, ScrollText } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { WorkspaceMenu } from "#src/chat/sessions/workspaceMenu.tsx";
import { MarkdownRenderer } from "#src/chat/view/markdownRenderer.tsx";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import { tabScopeOf } from "../actions/openLink.ts";
import type { CardViewProps } from "../list/cards/cardViews.ts";
import { useConversation } from "../useConversations.ts";
import { applyPromptToNewTask } from "./applyPrompt.ts";

/** Up to how many lines a prompt shows whole. */
const FOLDED_LINES = 4;

/** What somebody suggests for the other's agent: read first, then put into a new task. */
export function PromptCard({ card, message }: CardViewProps) {
  const { t } = useTranslation("kivchat");
  const [isOpen, setOpen] = useState(false);
  const conversation = useConversation(message.conversation_id);
  const prompt = text(card["prompt_text"]) ?? "";
  const lines = prompt.split("\n").map((line) => line.trim());
  // An empty result moves on to the next choice. Without title and name, a prompt of "\n  Sum up
  // the week  \n" is titled "Sum up the week", its first line that isn't blank after trimming.
  const title =
    (text(card["title"]) ?? text(card["name"]))?.trim() ||
    lines.find(Boolean) ||
    t("promptCardTitleFallback", "指令");
  // Both tests are needed, because a long line wraps: 3 lines with 250 characters still get the
  // unfold button, 4 lines with 150 do not. The line count has to agree with the line-clamp-4
  // class below.
  const isShort = lines.length <= FOLDED_LINES && prompt.length < 200;
  const use = (workspaceId: string) => {
    // The prompt goes over whole and untrimmed, also while the card is folded. A returned text is
    // the reason for refusing and is shown as it is.
    const refusal = applyPromptToNewTask(prompt, workspaceId);
    if (refusal)
      toast({
        title: t("promptApplyFailed", "无法使用该指令"),
        description: refusal,
        variant: "destructive",
      });
  };
  return (
    <section aria-label={title} className="w-110 max-w-full rounded-card border border-line px-3 py-1.5">
      <div className="flex min-h-8 items-center gap-2">
        <ScrollText size={16} aria-label={t("promptCardBadge", "指令")} className="shrink-0 text-muted" />
        <span className="min-w-0 flex-1 truncate font-semibold" title={title}>
          {title}
        </span>
        <WorkspaceMenu organizationId={conversation?.organization_id ?? ""} onChoose={use}>
          <Button size="small">{t("promptCardApply", "使用此指令")}</Button>
        </WorkspaceMenu>
      </div>
      {isOpen ? (
        <MarkdownRenderer text={prompt} tabScopeKey={tabScopeOf(message.conversation_id)} className="py-1" />
      ) : (
        <p className="line-clamp-4 py-1 break-words whitespace-pre-wrap text-muted">{prompt}</p>
      )}
      {!isShort && (
        <Button
          variant="quiet"
          size="small"
          aria-expanded={isOpen}
          icon={isOpen ? <ChevronUp size={14} /> : <ChevronDown size={14} />}
          onClick={() => setOpen(!isOpen)}
          className="-ml-2"
        >
          {isOpen ? t("promptCardCollapse", "收起") : t("promptCardExpand", "展开全文")}
        </Button>
      )}
    </section>
  );
}
