/*
 * Shows a menu at the given point with two entries that fold or unfold the groups of the table in
 * `place`. Both go through `foldGroups`, which gets the paths that shall be folded: those of all
 * nodes, or none. A table without groups gives an empty list of nodes.
 */
import { ListChevronsDownUp, ListChevronsUpDown } from "lucide-react";
import { useTranslation } from "react-i18next";
import { foldGroups } from "#src/tables/data/views.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import type { OverlayProps } from "./gridOverlay.tsx";

/** The menu of a table's groups, for whoever looks for one among many. */
export function GroupMenu({ place, at, onClose }: OverlayProps & { at: { x: number; y: number } }) {
  const { t } = useTranslation("table");
  const { surface } = place;
  const nodes = surface.rows.groups?.nodes ?? [];
  return (
    <ContextMenu open onClose={onClose} anchorPosition={at} aria-label={t("view:group.title")}>
      <ContextMenuEntries
        entries={[
          {
            label: t("group.foldAll", "折叠所有分组"),
            icon: <ListChevronsDownUp size={16} />,
            // Takes nested groups too, so that unfolding an outer one later still shows its inner
            // groups folded.
            onSelect: () =>
              foldGroups(
                surface,
                nodes.map(({ path }) => path),
              ),
          },
          {
            label: t("group.unfoldAll", "展开所有分组"),
            icon: <ListChevronsUpDown size={16} />,
            onSelect: () => foldGroups(surface, []),
          },
        ]}
      />
    </ContextMenu>
  );
}
