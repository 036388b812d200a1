import { BellOff, CheckCheck, Pin, Tag } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { IMConversation } from "../conversations.ts";
import { useIMStore } from "../useIMStore.ts";

/** What a person decides about a conversation for themselves. */
export function useConversationEntries({
  id,
  pinned,
  is_muted: isMuted,
  unread_count: unread,
  labels: own,
}: IMConversation): MenuEntry[] {
  const { t } = useTranslation("kivchat");
  const labels = useIMStore((state) => state.labels).filter(({ is_system: isSystem }) => !isSystem);
  const orSay = (work: Promise<unknown>, failure: string) =>
    void work.catch(() => toast({ title: failure, variant: "destructive" }));
  return [
    {
      label: t("pin", "置顶"),
      icon: <Pin />,
      checked: pinned,
      onSelect: () =>
        orSay(useIMStore.getState().setConversationPinned(id, !pinned), t("pinFailed", "置顶失败")),
    },
    {
      label: t("mute", "免打扰"),
      icon: <BellOff />,
      checked: isMuted,
      onSelect: () =>
        orSay(
          useIMStore.getState().setConversationMuted(id, !isMuted),
          t("muteFailed", "更改免打扰设置失败，请稍后重试"),
        ),
    },
    labels.length > 0 && {
      label: t("labels", "标签"),
      icon: <Tag />,
      entries: labels.map((label) => {
        const isOn = own.some((held) => held.id === label.id);
        return {
          label: label.name,
          checked: isOn,
          onSelect: () =>
            isOn
              ? orSay(
                  useIMStore.getState().removeLabelFromConversation(id, label.id),
                  t("labelRemoveFailed", "移除标签失败，请稍后重试"),
                )
              : orSay(
                  useIMStore.getState().addLabelsToConversation(id, [label.id]),
                  t("labelAddFailed", "添加标签失败，请稍后重试"),
                ),
        };
      }),
    },
    unread > 0 && {
      label: t("markRead", "标为已读"),
      icon: <CheckCheck />,
      onSelect: () => useIMStore.getState().markAsRead(id),
    },
  ];
}
