import { Ellipsis } from "lucide-react";
import { IconButton, type IconButtonProps } from "./button.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { Menu, MenuContent, MenuTrigger } from "./menu.tsx";
import { MenuEntries, type MenuEntriesProps } from "./menuEntries.tsx";

export interface MoreMenuProps extends Omit<IconButtonProps, "label" | "children">, MenuEntriesProps {
  /** The button's name: "More", unless the page has several of them. */
  label?: string;
}

/** A "…" behind which lies what else can be done. */
export function MoreMenu({ label, entries, ...button }: MoreMenuProps) {
  const t = useKitTexts();
  return (
    <Menu>
      <MenuTrigger>
        <IconButton {...button} label={label ?? t("common.more")}>
          <Ellipsis size={button.size === "small" ? 14 : 16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}
