/*
 * Draws a button with the current workspace's name and a menu for choosing another one of its
 * organisation or beginning a new one. It keeps no choice of its own: a click hands the id to the
 * list store, and the mark follows the space that the parent passes in.
 */
import { ChevronDown, Folder, Plus } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#src/ui/menu.tsx";
import { useCreateSpaceDialogStore } from "./useCreateSpaceDialogStore.ts";
import { useSpaceListStore } from "./useSpaceListStore.ts";
import { type SpaceRecord, useSpaceStore, workspacesOf } from "./useSpaceStore.ts";

/** Where the next task works: one of the organisation's workspaces, or a new one. */
export function SpacePicker({ space }: { space: SpaceRecord }) {
  // The first namespace is the default one, so texts of the second need the prefix "space:".
  const { t } = useTranslation(["sidebar", "space"]);
  const spaces = useSpaceStore((state) => state.spaces);
  // The list is derived outside the selector, because zustand compares what a selector returns: a
  // list built anew there would look like a change each time.
  const workspaces = useMemo(
    () => workspacesOf(spaces, space.organization_id),
    [spaces, space.organization_id],
  );
  return (
    <Menu>
      <MenuTrigger>
        <Button
          variant="quiet"
          size="small"
          icon={<Folder size={14} />}
          title={space.working_dir}
          aria-label={`${t("chooseAgent", "选择 / 新建工作空间")}: ${space.name}`}
          className="max-w-60"
        >
          <span className="truncate">{space.name}</span>
          <ChevronDown size={12} aria-hidden />
        </Button>
      </MenuTrigger>
      <MenuContent>
        <MenuRadioGroup
          value={space.id}
          onValueChange={(id) => useSpaceListStore.getState().selectSpaceBySpaceId(id)}
        >
          {workspaces.map(({ id, name }) => (
            <MenuRadioItem key={id} value={id}>
              {name}
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
        <MenuSeparator />
        <MenuItem icon={<Plus />} onSelect={() => useCreateSpaceDialogStore.getState().openCreate()}>
          {t("space:create.title", "创建工作空间")}
        </MenuItem>
      </MenuContent>
    </Menu>
  );
}
