/*
 * Two toolbar buttons that act on the editor's selection. One calls the pane's "startComment"
 * action, and the other builds a reference to the selection and sends it to the chat.
 */
import type { Editor } from "@tiptap/core";
import { MessageSquarePlus, MessageSquareShare } from "lucide-react";
import { use } from "react";
import { useTranslation } from "react-i18next";
import { PanePlace } from "#src/shell/panePlace.ts";
import { IconButton } from "#src/ui/button.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { paneAction } from "../editor/paneActions.ts";
import type { DocumentInfo } from "../session/state.ts";
import { buildDocSelectionReference, sendSelectionToChat } from "./sendSelection.ts";

/** Begins a comment on what is selected. */
export function StartCommentButton({ editor }: { editor: Editor }) {
  // The action is looked up at the click, not while rendering; if the pane has none, the click
  // does nothing.
  const { t } = useTranslation("kivdoc");
  return (
    <ToolbarItem>
      <IconButton
        label={t("comments.startComment", "添加评论")}
        shortcut="Mod+Alt+M"
        onClick={() => paneAction(editor, "startComment")?.()}
      >
        <MessageSquarePlus size={16} />
      </IconButton>
    </ToolbarItem>
  );
}

/** Points the agent to the selected words, with the next message. */
export function SendToChatButton({ editor, document }: { editor: Editor; document: DocumentInfo }) {
  const { t } = useTranslation("kivdoc");
  const place = use(PanePlace);
  // Sending needs to know the pane's place, so outside of one there is no button.
  if (!place) return null;
  // Reads the editor's state at the click, so the reference fits the selection of that moment;
  // without a reference nothing is sent.
  const send = () => {
    const reference = buildDocSelectionReference(document, editor.state);
    if (reference) sendSelectionToChat(document, reference, place);
  };
  return (
    <ToolbarItem>
      <IconButton label={t("sendToChat", "添加到对话")} onClick={send}>
        <MessageSquareShare size={16} />
      </IconButton>
    </ToolbarItem>
  );
}
