import { AtSign } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { focusComposer } from "../focusComposer.ts";
import { useMentionable } from "../references/useMentionable.ts";

export interface MentionButtonProps {
  scopeKey: string;
  sessionId: string | null;
  spaceId: string;
}

/** Tells people that "@" points the agent to what stands open, and types it for them. */
export function MentionButton({ scopeKey, sessionId, spaceId }: MentionButtonProps) {
  const { t } = useTranslation("chat");
  if (useMentionable(scopeKey, spaceId).length === 0) return null;
  const begin = () => {
    focusComposer(sessionId);
    const field = document.activeElement;
    if (!(field instanceof HTMLTextAreaElement)) return;
    const isBehindWord = /\S$/.test(field.value.slice(0, field.selectionStart));
    // as if typed: it can be undone, and the list opens
    document.execCommand("insertText", false, isBehindWord ? " @" : "@");
  };
  return (
    <IconButton label={t("input.mention", "引用打开的内容")} onClick={begin}>
      <AtSign size={15} strokeWidth={1.75} />
    </IconButton>
  );
}
