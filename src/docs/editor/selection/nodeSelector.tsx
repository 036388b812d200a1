/*
 * Names the kind of the selected block on a button, and lists the kinds it can be turned into.
 * Both come from BLOCK_KINDS: each kind tells whether it is active and brings the command that a
 * choice runs. The current kind is kept as an id, which gives the button its name and the menu its
 * checked entry.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { ChevronDown } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { BLOCK_KINDS } from "./blockKinds.ts";

/**
 * What a tool needs when its parent decides whether it is open. The tool only asks through
 * onOpenChange, so the parent can close one as another opens.
 */
export interface SelectorProps {
  editor: Editor;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** Says what kind of block is selected, and makes another kind of it. */
export function NodeSelector({ editor, open, onOpenChange }: SelectorProps) {
  const { t } = useTranslation("kivdoc");
  const current = useEditorState({
    editor,
    // Several kinds can be active at once, and the last of them in BLOCK_KINDS wins, so the order
    // there matters. With none active this is undefined: no entry is checked and the button says
    // that the kinds are mixed.
    selector: () => BLOCK_KINDS.findLast(({ isActive }) => isActive(editor))?.id,
  });
  const name = BLOCK_KINDS.find(({ id }) => id === current)?.nameKey;
  const label = t("blockAction.turnInto", "转换为");
  return (
    <Menu open={open} onOpenChange={onOpenChange}>
      <ToolbarItem>
        <MenuTrigger>
          <Button variant="ghost" aria-label={label} title={label} className="px-2">
            {name ? t(name) : t("node.multiple", "多种类型")}
            <ChevronDown size={12} aria-hidden className="text-faint" />
          </Button>
        </MenuTrigger>
      </ToolbarItem>
      <MenuContent onCloseAutoFocus={(event) => event.preventDefault()}>
        <MenuEntries
          entries={BLOCK_KINDS.map(({ id, nameKey, icon: Icon, shortcut, command }) => ({
            label: t(nameKey),
            icon: <Icon />,
            shortcut,
            checked: id === current,
            exclusive: true,
            onSelect: () => command(editor),
          }))}
        />
      </MenuContent>
    </Menu>
  );
}
