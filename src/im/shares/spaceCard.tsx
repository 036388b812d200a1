/*
 * Draws a card for a workspace that opens a draft conversation in it when pressed. The card's
 * fields are loose values, so text() reads each one before use; the press then either switches to
 * the agent tab or says why nothing opened.
 */
import { ChevronRight, Folder } from "lucide-react";
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { openDraftConversation } from "#src/chat/sessions/newTask.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { toast } from "#src/ui/toast.tsx";
import type { CardViewProps } from "../list/cards/cardViews.ts";

/** A workspace that both people have. */
export function SpaceCard({ card }: CardViewProps) {
  const { t } = useTranslation("kivchat");
  const name = text(card["name"]) || t("spaceCard", "Agent 工作空间");
  const open = () => {
    // The id may stand under one of three fields; the first that yields a text wins, with space_id
    // before source_id and resource_id.
    const spaceId = text(card["space_id"]) ?? text(card["source_id"]) ?? text(card["resource_id"]) ?? "";
    // The tab changes only after the draft was opened, so a workspace that can't be opened leaves
    // the person where they are, with a message.
    if (openDraftConversation(spaceId)) return useMainNavStore.getState().setCurrentTab("agent");
    return toast.error(t("spaceCardOpenFailed", "无法打开该 Agent"), {
      description: t("spaceCardOpenFailedDesc", "该 Agent 可能已归档、删除，或数据尚未同步完成"),
    });
  };
  return (
    <button
      type="button"
      onClick={() => void open()}
      className="flex w-70 max-w-full items-center gap-2 rounded-card border border-line px-3 py-2 text-left hover:bg-hover"
    >
      <Folder size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-semibold" title={name}>
          {name}
        </span>
        <span className="block truncate text-xs text-faint">{t("spaceCard", "Agent 工作空间")}</span>
      </span>
      <ChevronRight size={16} aria-hidden className="shrink-0 text-muted" />
    </button>
  );
}
