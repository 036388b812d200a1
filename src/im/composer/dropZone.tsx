import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { CONTEXT_DRAG_TYPE } from "#src/chat/runtime/constants.ts";
import { parseContextDragData } from "#src/chat/runtime/dragData.ts";
import { DropZone } from "#src/ui/dropZone.tsx";
import { toast } from "#src/ui/toast.tsx";
import { resourceCard } from "../model/cards.ts";
import { useOfConversation } from "../useConversations.ts";
import { addPendingFiles } from "./files.ts";
import { changeWriting } from "./writing.ts";

interface IMDropZoneProps {
  conversationId: string;
  /** Whether the person may write there. */
  isOpen: boolean;
  children: ReactNode;
}

/** Files, documents and tables that are dropped anywhere on a conversation go with its next message. */
export function IMDropZone({ conversationId, isOpen, children }: IMDropZoneProps) {
  const { t } = useTranslation("kivchat");
  const isExternal = useOfConversation(conversationId, ({ is_external: isOutside }) => isOutside);
  const takeResource = (dropped: DataTransfer) => {
    const ref = parseContextDragData(dropped);
    const card = ref && resourceCard(ref.type, ref.resourceId, ref.label);
    // nobody outside could open it
    if (card && !isExternal) changeWriting(conversationId, { card });
    else toast.warning(t("sendToIMUnsupportedResource", "此内容无法通过消息发送"));
  };
  return (
    <DropZone
      hintOf={({ types }) =>
        isOpen && (types.includes(CONTEXT_DRAG_TYPE) || types.includes("Files"))
          ? t("dropFileHere", "将文件拖放到此处发送")
          : undefined
      }
      onTake={(dropped) =>
        dropped.types.includes(CONTEXT_DRAG_TYPE)
          ? takeResource(dropped)
          : addPendingFiles(conversationId, filesOf(dropped))
      }
    >
      {children}
    </DropZone>
  );
}

/** The dropped files without folders, which browsers hand over as files that can't be read. */
const filesOf = ({ items }: DataTransfer) =>
  [...items].flatMap((item) => (item.webkitGetAsEntry()?.isDirectory ? [] : (item.getAsFile() ?? [])));
