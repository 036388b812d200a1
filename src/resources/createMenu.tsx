/*
 * Joins the entries that useCreateEntries gives for a place with a fixed one for the Feishu
 * import, and shows them in one menu behind an icon button. The import entry only puts a target
 * into a store; its dialog is rendered by FeishuImportHost, so it doesn't depend on this menu
 * staying open.
 */
import { CloudDownload, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { type MenuEntry, MenuEntries } from "#src/ui/menuEntries.tsx";
import { openFeishuImport } from "./feishuImport.tsx";
import { useCreateEntries } from "./library/newMenu.tsx";
import type { LibraryPlace } from "./place.ts";

/** "+" above the tree: a new document or table at its top. */
export function CloudDocsCreateMenu({ place }: { place: LibraryPlace }) {
  const { t } = useTranslation("context");
  const { entries, isCreating } = useCreateEntries(place, {
    spaceId: null,
    put: {},
    types: ["kivdoc", "kivdata"],
  });
  const { organizationId } = place;
  const all: MenuEntry[] = [
    ...entries,
    { heading: t("home.assetBrowser.externalResources", "外部资源") },
    {
      label: t("home.assetBrowser.feishu", "飞书"),
      icon: <CloudDownload />,
      // With both ids null, the target names the organisation alone.
      onSelect: () => openFeishuImport({ organizationId, spaceId: null, collectionId: null }),
    },
  ];
  return (
    <Menu>
      <MenuTrigger>
        <IconButton size="small" loading={isCreating} label={t("home.assetBrowser.createAction", "新建")}>
          <Plus size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuEntries entries={all} />
      </MenuContent>
    </Menu>
  );
}
