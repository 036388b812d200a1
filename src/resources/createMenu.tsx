import { Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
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
  if (entries.length === 0) return null;
  return (
    <Menu>
      <MenuTrigger>
        <IconButton size="small" loading={isCreating} label={t("home.assetBrowser.createAction", "新建")}>
          <Plus size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}
