import { useTranslation } from "react-i18next";
import type { IMConversation } from "../model/conversations.ts";
import { FilteredHistoryList } from "./filteredHistoryList.tsx";
import { useConversationAssets } from "./useConversationAssets.ts";

interface PaneProps {
  conversation: IMConversation;
}

/** All files and pictures of a conversation, in the place of the messages. */
export function FilesPane({ conversation }: PaneProps) {
  const { t } = useTranslation("kivchat");
  const assets = useConversationAssets(conversation.id, "files");
  return (
    <FilteredHistoryList
      assets={assets}
      kind="files"
      emptyLabel={t("contentFilterFilesEmpty", "还没有分享过文件")}
    />
  );
}

/** All documents and tables of a conversation. */
export function DocumentsPane({ conversation }: PaneProps) {
  const { t } = useTranslation("kivchat");
  const assets = useConversationAssets(conversation.id, "documents");
  return (
    <FilteredHistoryList
      assets={assets}
      kind="documents"
      emptyLabel={t("contentFilterDocumentsEmpty", "还没有分享过文档")}
    />
  );
}
