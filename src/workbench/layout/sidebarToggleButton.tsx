import { PanelLeft } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { isSidebarHidden, useUIStore } from "#src/shell/useUIStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useShortcut } from "#src/ui/shortcuts.ts";

const SIDEBAR_KEYS = "Mod+B";

export function SidebarToggleButton() {
  const { t } = useTranslation("sidebar");
  const toggleSidebar = useUIStore((state) => state.toggleSidebar);
  const isHidden = useUIStore(isSidebarHidden);
  // the settings can't be read without their list
  const isInSettings = useMainNavStore((state) => state.currentTab === "me");
  const label = isHidden ? t("toggle.expand", "展开侧边栏") : t("toggle.collapse", "折叠侧边栏");
  useShortcut({
    id: "sidebar.toggle",
    keys: SIDEBAR_KEYS,
    ofWindow: true,
    label: () => label,
    icon: <PanelLeft />,
    run: toggleSidebar,
    isEnabled: () => !isInSettings,
  });
  return (
    <IconButton
      label={label}
      shortcut={SIDEBAR_KEYS}
      onClick={toggleSidebar}
      className={cx(isInSettings && "invisible")}
    >
      <PanelLeft size={16} />
    </IconButton>
  );
}
