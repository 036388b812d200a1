import { Archive, Pencil, Pin, PinOff } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { failureText } from "#src/services/failureText.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { archiveSessionWithUndo } from "./archiveWithUndo.tsx";
import { setSessionPinned } from "./sessionActions.ts";

/** What people do with a session: behind its header's button, and at the pointer in lists. */
export function useSessionMenu(session: ChatSession | undefined, rename: () => void): MenuEntry[] {
  const { t } = useTranslation("chat");
  if (!session) return [];
  const pin = () =>
    setSessionPinned(session.id, !session.is_pinned).catch((error) =>
      toast.error(failureText(error, t("sessionMenu.pinFailed", "置顶状态没有更改，请重试"))),
    );
  return [
    { label: t("sessionMenu.rename", "重命名"), icon: <Pencil />, onSelect: rename },
    session.is_pinned
      ? { label: t("sessionMenu.unpin", "取消置顶"), icon: <PinOff />, onSelect: pin }
      : { label: t("sessionMenu.pin", "置顶"), icon: <Pin />, onSelect: pin },
    "separator",
    {
      label: t("sessionMenu.archive", "归档"),
      icon: <Archive />,
      onSelect: () => void archiveSessionWithUndo(session),
    },
  ];
}
