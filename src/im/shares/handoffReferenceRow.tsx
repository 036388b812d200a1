/*
 * Draws one thing handed over with a task as a row that opens it, or says why it can't be opened.
 * The kind of reference decides both the icon and the way it opens: a session as a transcript in a
 * dialog, a message by jumping to it, and other kinds through the resource router. A hand-over
 * taken back disables the row whatever its own access.
 */
import {
  Ban,
  ChevronRight,
  File,
  FileText,
  MessageSquare,
  MessagesSquare,
  Paperclip,
  Presentation,
  Table2,
} from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { RESOURCE_ALIASES } from "#protocol/api/resource.ts";
import type { HandoffReference } from "#protocol/api/sessionShare.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { jumpToMessage } from "../actions/jump.ts";
import { tabScopeOf } from "../actions/openLink.ts";
import { HandoffTranscriptDialog } from "./handoffTranscriptDialog.tsx";

/**
 * A kind that is not listed here gets the message icon when the row picks one.
 */
const ICONS = {
  table: Table2,
  document: FileText,
  slide: Presentation,
  chat_session: MessagesSquare,
  im_message: MessageSquare,
  file: File,
};

interface HandoffReferenceRowProps {
  reference: HandoffReference;
  /** The conversation in which the card stands. */
  conversationId: string;
  /** Whether the whole hand-over was taken back. */
  revoked: boolean;
  initiatorName: string;
}

/** Something that was handed over with a task, and opens by a press. */
export function HandoffReferenceRow({
  reference,
  conversationId,
  revoked,
  initiatorName,
}: HandoffReferenceRowProps) {
  const { t } = useTranslation("kivchat");
  const [isOpen, setOpen] = useState(false);
  const { ref_type: type, accessible, denied_reason: denial, source_link: link } = reference;
  // Either ground is enough: the whole hand-over was taken back, or this one thing is out of
  // reach.
  const isDisabled = revoked || !accessible;
  // Apart from revoked, the keys are the values of denied_reason, so that a denial can look up its
  // words directly.
  const reasons = {
    revoked: t("handoffRefRevoked", "交接已撤销"),
    deleted: t("handoffRefDeleted", "内容已删除"),
    access_denied: t("handoffRefNoAccess", "无权访问"),
    error: t("handoffRefError", "暂时无法访问"),
  };
  // Revocation comes first: a deleted document in a withdrawn hand-over reads as revoked, not as
  // deleted.
  const reason = revoked ? reasons.revoked : denial && reasons[denial];
  const Icon = isDisabled ? Ban : (ICONS[type] ?? MessageSquare);
  // Adds up the attachments over the turns of the snapshot: turns with 2, 0 and 1 give 3. Without
  // a snapshot it is 0, and the paperclip is not drawn.
  const fileCount =
    reference.frozen_snapshot?.turns.reduce((sum, { attachments }) => sum + attachments.length, 0) ?? 0;
  // Taken from the conversation where the card stands, not from the one a reference may point to,
  // and shared by the router and the transcript dialog.
  const tabScopeKey = tabScopeOf(conversationId);
  const open = () => {
    if (type === "chat_session") setOpen(true);
    else if (type === "im_message") {
      // Only a link with a message id leads to a jump. If it names no conversation, the message is
      // looked for in the card's own.
      if (link.message_id !== null)
        void jumpToMessage(link.conversation_id ?? conversationId, link.message_id);
    } else {
      const { resource_id: id, title } = reference;
      // A type that has an alias is opened under that alias, any other under its own name. The
      // title travels along in the pointer's meta.
      void openResourceUrlInSpace(
        serializeSelfFormat({ type: RESOURCE_ALIASES[type] ?? type, id, meta: { title } }),
        tabScopeKey,
      );
    }
  };
  return (
    <>
      <button
        type="button"
        disabled={isDisabled}
        onClick={open}
        className="-mx-1 flex h-7 w-[calc(100%+0.5rem)] items-center gap-2 rounded-control px-1 text-left not-disabled:hover:bg-hover disabled:text-muted"
      >
        <Icon size={16} aria-hidden className="shrink-0 text-muted" />
        <span className="min-w-0 flex-1 truncate">
          {reference.title ||
            reference.summary ||
            (type === "chat_session"
              ? t("handoffRefSession", "Agent 会话记录")
              : t("handoffRefMessage", "会话消息"))}
        </span>
        {reason ? (
          <span className="text-sm text-muted">{reason}</span>
        ) : (
          <>
            {fileCount > 0 && (
              <span className="flex items-center gap-1 text-sm text-muted tabular-nums">
                <Paperclip size={12} aria-hidden />
                {fileCount}
              </span>
            )}
            <ChevronRight size={14} aria-hidden className="shrink-0 text-muted" />
          </>
        )}
      </button>
      {isOpen && (
        <HandoffTranscriptDialog
          open
          onOpenChange={setOpen}
          reference={reference}
          initiatorName={initiatorName}
          tabScopeKey={tabScopeKey}
        />
      )}
    </>
  );
}
