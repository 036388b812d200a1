import { FileText, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { keysOf } from "#src/ui/shortcuts.ts";
import { beginTab, canOpenFiles, openChosenFile } from "./tabCommands.ts";

/** "+" beside the tabs: what people can begin or open there. */
export function NewTabMenu({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  const actions = contextRegistry.getQuickActions();
  if (actions.length === 0 && !canOpenFiles()) return null;
  return (
    <Menu>
      <MenuTrigger>
        <IconButton label={t("label.newTab", "新标签")}>
          <Plus size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="start">
        <MenuEntries
          entries={[
            ...actions.map((action) => ({
              label: t(action.shortLabelKey),
              icon: action.icon,
              shortcut: keysOf(`tabs.begin.${action.type}`),
              onSelect: () => void beginTab(action, context),
            })),
            canOpenFiles() && {
              label: t("tab.openFile", "打开文件…"),
              icon: <FileText size={16} />,
              shortcut: keysOf("tabs.open"),
              onSelect: () => void openChosenFile(context),
            },
          ]}
        />
      </MenuContent>
    </Menu>
  );
}
