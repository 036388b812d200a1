import { X } from "lucide-react";
import type { ComponentType, Ref } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { Documents, Files } from "./assets.tsx";
import { Members } from "./members.tsx";
import { PinnedMessages } from "./pinnedMessages.tsx";
import { ConversationSettings } from "./settings.tsx";

/** The sections from top to bottom. Each draws its own heading, and nothing where it has nothing to show. */
const SECTIONS: readonly ComponentType<{ conversation: IMConversation }>[] = [
  Members,
  PinnedMessages,
  Files,
  Documents,
  ConversationSettings,
];

/** Who is in a conversation, and what it holds: the pane beside it. */
export function ConversationAbout({
  ref,
  conversation,
  onClose,
}: {
  ref: Ref<HTMLElement>;
  conversation: IMConversation;
  onClose: () => void;
}) {
  const { t } = useTranslation("kivchat");
  return (
    <aside
      ref={ref}
      aria-label={t("chatInfo", "会话信息")}
      // it leaves the conversation 435 px; where that makes it narrower than 240, it lies over it
      className="flex w-[clamp(240px,100cqw-435px,280px)] shrink-0 flex-col border-l border-line bg-surface @max-[675px]:absolute @max-[675px]:inset-y-0 @max-[675px]:right-0 @max-[675px]:z-(--layer-panel) @max-[675px]:w-70 @max-[675px]:shadow-floating"
    >
      <header className="flex h-10 shrink-0 items-center border-b border-line pr-2 pl-5">
        <h2 className="flex-1 truncate text-lg font-semibold">{t("chatInfo", "会话信息")}</h2>
        <IconButton label={t("close", "关闭")} onClick={onClose}>
          <X size={16} />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 space-y-4 overflow-y-auto px-4 py-4">
        {SECTIONS.map((Section, place) => (
          <Section key={place} conversation={conversation} />
        ))}
      </div>
    </aside>
  );
}
