import { PanelLeft } from "lucide-react";
import { useTranslation } from "react-i18next";
import { ConnectionStatusIndicator } from "#src/accounts/connectionIndicator.tsx";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useShortcut } from "#src/ui/shortcuts.ts";

/** Across the whole window. Its first button stands in the middle of the rail below it. */
export function TopBar() {
  return (
    <header className="flex h-(--bar-height) shrink-0 items-center gap-1 pr-3 pl-[18px] select-none">
      <SidebarToggle />
      <div className="ml-auto flex min-w-0 items-center gap-1">
        <ConnectionStatusIndicator />
      </div>
    </header>
  );
}

const SIDEBAR_KEYS = "Mod+B";

function SidebarToggle() {
  const { t } = useTranslation("sidebar");
  const { sidebarCollapsed, toggleSidebar } = useUIStore();
  // the settings can't be read without their list
  const isInTasks = useMainNavStore((state) => state.currentTab === "agent");
  const label = sidebarCollapsed ? t("toggle.expand", "展开侧边栏") : t("toggle.collapse", "折叠侧边栏");
  useShortcut({
    id: "sidebar.toggle",
    keys: SIDEBAR_KEYS,
    label: () => label,
    run: toggleSidebar,
    isEnabled: () => isInTasks,
  });
  return (
    <IconButton
      label={label}
      shortcut={SIDEBAR_KEYS}
      onClick={toggleSidebar}
      className={cx(!isInTasks && "invisible")}
    >
      <PanelLeft size={16} />
    </IconButton>
  );
}
