import type { ComponentType } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import { DocumentsPane, FilesPane } from "../files/assetPanes.tsx";
import { type IMConversation, isGroup } from "../model/conversations.ts";
import { ImSharedSessionsPane } from "../shares/sharedSessionsPane.tsx";

export interface ContentTab {
  id: string;
  label: TextKey;
  /** What takes the place of the messages and of the field below them. */
  View: ComponentType<{ conversation: IMConversation }>;
  /** Whether a conversation has the tab; all have it without this. */
  isIn?: (conversation: IMConversation) => boolean;
}

/** What else a conversation holds, beside its messages: each has a tab in its head. */
export const CONTENT_TABS: readonly ContentTab[] = [
  {
    id: "tasks",
    label: "sidebar:rail.domains.tasks",
    View: ImSharedSessionsPane,
    isIn: (conversation) => !isGroup(conversation) && !conversation.is_external,
  },
  { id: "documents", label: "kivchat:contentFilterDocuments", View: DocumentsPane },
  { id: "files", label: "kivchat:contentFilterFiles", View: FilesPane },
];
