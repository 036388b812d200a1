import { ArrowUp } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Textarea } from "#src/ui/input.tsx";
import { imDrafts } from "../drafts.ts";
import type { ComposerTask } from "../handlers.ts";
import { useIMStore } from "../useIMStore.ts";

export interface IMComposerProps {
  conversationId: string;
  /** Somebody has chosen it at a message. */
  task: ComposerTask | null;
  /** It is sent, or given up. */
  onTaskEnd: () => void;
}

export function IMComposer({ conversationId }: IMComposerProps) {
  const { t } = useTranslation("kivchat");
  const [text, setText] = useState(() => imDrafts.read(conversationId)?.content ?? "");
  const write = (content: string) => {
    setText(content);
    imDrafts.keep(conversationId, content ? { content } : null);
    if (content) useIMStore.getState().tellTyping(conversationId);
  };
  const send = () => {
    const content = text.trim();
    if (!content) return;
    write("");
    void useIMStore.getState().sendMessage({ convId: conversationId, content });
  };
  return (
    <div className="mx-auto flex w-full max-w-190 items-end gap-2 px-5 pb-4">
      <Textarea
        aria-label={t("typeMessage", "输入消息…")}
        placeholder={t("typeMessage", "输入消息…")}
        value={text}
        rows={1}
        autoGrow
        onChange={({ target }) => write(target.value)}
        onEnter={send}
      />
      <IconButton
        label={t("sendMessage", "发送消息")}
        variant="primary"
        disabled={!text.trim()}
        onClick={send}
      >
        <ArrowUp size={16} />
      </IconButton>
    </div>
  );
}
