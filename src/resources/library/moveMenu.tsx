import { Folder } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ResourceCollection } from "#protocol/api/resource.ts";
import { ContextMenu, ContextMenuItem, ContextMenuLabel } from "#src/ui/contextMenu.tsx";

export interface MoveToCollectionMenuProps {
  anchorPosition: { x: number; y: number };
  folders: readonly ResourceCollection[];
  /** What the top of the library is called. */
  rootLabel: string;
  /** The folder where the thing lies already. */
  currentId: string | null;
  /** Whether a folder can be chosen; false for one that is itself moved: neither it nor anything in it is offered. */
  canSelect: (folder: ResourceCollection) => boolean;
  onSelect: (folder: ResourceCollection | null) => void;
  onClose: () => void;
}

/** Every folder of the library, for putting something into one of them. */
export function MoveToCollectionMenu(props: MoveToCollectionMenuProps) {
  const { t } = useTranslation("context");
  const { anchorPosition, folders, rootLabel, currentId, canSelect, onSelect, onClose } = props;
  const rows = rowsOf(folders, canSelect, 1);
  return (
    <ContextMenu
      open
      anchorPosition={anchorPosition}
      onClose={onClose}
      aria-label={t("sidebar.moveToCollectionTitle", "移动到...")}
    >
      <ContextMenuLabel>{t("sidebar.moveToCollectionTitle", "移动到...")}</ContextMenuLabel>
      <ContextMenuItem
        label={rootLabel}
        icon={<Folder />}
        disabled={currentId === null}
        onClick={() => onSelect(null)}
      />
      {rows.map(({ folder, depth }) => (
        <ContextMenuItem
          key={folder.id}
          label={<span style={{ paddingLeft: depth * 12 }}>{folder.name}</span>}
          icon={<Folder />}
          disabled={folder.id === currentId}
          onClick={() => onSelect(folder)}
        />
      ))}
    </ContextMenu>
  );
}

function rowsOf(
  folders: readonly ResourceCollection[],
  canSelect: MoveToCollectionMenuProps["canSelect"],
  depth: number,
): { folder: ResourceCollection; depth: number }[] {
  return folders
    .filter(canSelect)
    .flatMap((folder) => [{ folder, depth }, ...rowsOf(folder.children, canSelect, depth + 1)]);
}
