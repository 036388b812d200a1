/*
 * Shows what has been sent in a conversation in two sections of the pane: pictures and files in
 * one, linked documents and tables in the other. Files and Documents each ask
 * useConversationAssets for their own kind, draw nothing when the list is empty, and cut it to the
 * limits in SHOWN. Pictures and files depend on useAvailability for whether they can be pressed
 * and open in the attachment preview; documents open through their card instead.
 */
import { FileText, Table2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { openCard, resourceOfCard } from "../actions/openLink.ts";
import { useAvailability } from "../files/availability.ts";
import { FileMenu } from "../files/fileMenu.tsx";
import { openIMAttachmentPreview } from "../files/openAttachment.ts";
import { Thumbnail } from "../files/thumbnail.tsx";
import { useConversationAssets } from "../files/useConversationAssets.ts";
import { IMTime } from "../list/time.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";
import { AboutSection } from "./section.tsx";

/** The newest ones; all of them stand in the tabs of the conversation. */
const SHOWN = { pictures: 4, files: 4, documents: 5 } as const;

/**
 * The negative margin pulls the row 8 px out on both sides and the width adds those 16 px back: in
 * a 240 px section the row is 256 px wide. Change both together.
 */
const ROW = "-mx-2 w-[calc(100%+16px)]";

interface SectionProps {
  conversation: IMConversation;
}

export function Files({ conversation }: SectionProps) {
  const { t } = useTranslation("kivchat");
  const { entries } = useConversationAssets(conversation.id, "files");
  if (entries.length === 0) return null;
  const messages = entries.map(({ message }) => message);
  // The limits count for each kind separately: of 6 pictures and 2 files, 4 pictures and both
  // files are drawn. The preview still gets all 6 pictures, reversed.
  const pictures = messages.filter(({ message_type: type }) => type === MESSAGE_TYPE.IMAGE);
  const files = messages.filter(({ message_type: type }) => type === MESSAGE_TYPE.FILE);
  return (
    <AboutSection title={t("contentFilterFiles", "文件")}>
      {pictures.length > 0 && (
        <div className="mb-1 grid grid-cols-2 gap-2">
          {pictures.slice(0, SHOWN.pictures).map((message) => (
            <Picture key={getIMMessageKey(message)} message={message} around={pictures.toReversed()} />
          ))}
        </div>
      )}
      {files.slice(0, SHOWN.files).map((message) => (
        <File key={getIMMessageKey(message)} message={message} />
      ))}
    </AboutSection>
  );
}

function Picture({ message, around }: { message: IMMessage; around: readonly IMMessage[] }) {
  const { t } = useTranslation("kivchat");
  // Stricter than File: while the status is still undefined, the picture can't be pressed.
  const isThere = useAvailability(message)?.status === "available";
  return (
    <FileMenu message={message}>
      <button
        type="button"
        disabled={!isThere}
        aria-label={message.metadata.file_name || t("replyThread.openImage", "打开图片")}
        onClick={() => openIMAttachmentPreview(message, around)}
        className="flex aspect-16/9 w-full items-center justify-center overflow-hidden rounded-control bg-sunken text-muted"
      >
        <Thumbnail message={message} />
      </button>
    </FileMenu>
  );
}

function File({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  // Only a certain "unavailable" disables the row, so a file whose status isn't known yet can
  // already be opened.
  const isGone = useAvailability(message)?.status === "unavailable";
  // An empty name falls back as a missing one does, and the icon is picked from the same result.
  const name = message.metadata.file_name || t("unknown", "未知文件");
  return (
    <FileMenu message={message}>
      <SidebarRow
        leading={<FileIcon name={name} />}
        label={name}
        trailing={<IMTime iso={message.created_at} format="conversation" />}
        disabled={isGone}
        onClick={() => openIMAttachmentPreview(message)}
        className={ROW}
      />
    </FileMenu>
  );
}

export function Documents({ conversation }: SectionProps) {
  const { t } = useTranslation("kivchat");
  const { entries } = useConversationAssets(conversation.id, "documents");
  if (entries.length === 0) return null;
  return (
    <AboutSection title={t("contentFilterDocuments", "文档")}>
      {entries.slice(0, SHOWN.documents).map(({ message }) => {
        // Relies on the "documents" list holding only messages with a card; nothing here checks
        // it.
        const card = message.metadata.card!;
        const { type, name } = resourceOfCard(card);
        // Every type other than "kivdata" gets the document's icon and fallback label.
        const isTable = type === "kivdata";
        return (
          <SidebarRow
            key={getIMMessageKey(message)}
            leading={isTable ? <Table2 /> : <FileText />}
            label={name || (isTable ? t("contentListTable", "表格") : t("contentListDocument", "文档"))}
            trailing={<IMTime iso={message.created_at} format="conversation" />}
            onClick={() => openCard(card, message)}
            className={ROW}
          />
        );
      })}
    </AboutSection>
  );
}
