import { BookUser, MessageSquarePlus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";

interface SidebarIMPrimaryNavProps {
  isContactsActive: boolean;
  onToggleContacts: () => void;
  onCreateGroup: () => void;
}

export function SidebarIMPrimaryNav({
  isContactsActive,
  onToggleContacts,
  onCreateGroup,
}: SidebarIMPrimaryNavProps) {
  const { t } = useTranslation("kivchat");
  return (
    <nav aria-label={t("imPrimaryNav.label", "消息快捷入口")} className="flex shrink-0">
      <IconButton label={t("createGroup", "创建群组")} onClick={onCreateGroup}>
        <MessageSquarePlus size={16} />
      </IconButton>
      <IconButton
        label={t("contacts", "通讯录")}
        pressed={isContactsActive}
        aria-current={isContactsActive ? "page" : undefined}
        onClick={onToggleContacts}
      >
        <BookUser size={16} />
      </IconButton>
    </nav>
  );
}
