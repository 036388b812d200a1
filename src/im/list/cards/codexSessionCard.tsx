/*
 * Draws a sent Codex session and, for those who didn't send it, a button that brings it over. A
 * press takes the file's id from the message, finds the organization through the conversation,
 * fetches the file and hands both to openSentHistory. What fails on the way ends in one toast.
 */
import { History } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { openSentHistory } from "#src/chat/sessions/sentHistory.ts";
import { fetchAttachmentBuffer } from "#src/files/attachmentBuffer.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useIMStore } from "../../useIMStore.ts";
import { CardBox } from "./cardBox.tsx";
import type { CardViewProps } from "./cardViews.ts";

/** A conversation with Codex: whoever gets it goes on from it with an agent of their own. */
export function CodexSessionCard({ card, message, isMine }: CardViewProps) {
  const { t } = useTranslation("kivchat");
  const [isBusy, setBusy] = useState(false);
  const name = String(card["codex_session_name"]);
  const bring = async () => {
    // The file and its first sender are known to the message; only the session's name and id come
    // from the card.
    const { file_id: fileId, forwarded_from: origin } = message.metadata;
    const { conversations } = useIMStore.getState();
    const organizationId = conversations.find(({ id }) => id === message.conversation_id)?.organization_id;
    setBusy(true);
    try {
      // Thrown inside the try, so that a missing id is told by the same toast as a failed
      // download.
      if (!fileId || !organizationId) throw new Error("The card lacks its file or its conversation.");
      const file = await fetchAttachmentBuffer({ url: "", fileId });
      // The first sender wins over whoever passed the card on: if A sent it and B forwarded it,
      // from is A.
      const from = origin?.original_sender_name ?? message.sender_name;
      const id = String(card["codex_session_id"]);
      await openSentHistory({ organizationId, id, name, from, agent: "Codex" }, file);
    } catch (error) {
      toast({
        title: t("codexSessionShare.importFailed", "导入 Codex 会话失败"),
        description: failureText(error, name),
        variant: "destructive",
      });
    }
    // Reached after success and failure alike, since the catch doesn't throw again; else the
    // button would stay loading.
    setBusy(false);
  };
  return (
    <CardBox>
      <History size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-semibold" title={name}>
          {name}
        </span>
        <span className="block text-xs text-faint">{t("codexSessionShare.kind", "Codex 会话")}</span>
      </span>
      {!isMine && (
        <Button size="small" loading={isBusy} onClick={() => void bring()}>
          {t("codexSessionShare.import", "导入并继续")}
        </Button>
      )}
    </CardBox>
  );
}
