/*
 * Shows the context menu for the chosen columns and turns a choice into a command on the view, the
 * fields or the settings panel. The entries are worked out on each render from the number of
 * chosen columns, the rights on fields and the way the view takes changes. Sorting, freezing and
 * hiding share one helper that reports a failure as a toast. Deleting is not done here: the menu
 * only asks the overlay to open the question for it.
 */
import {
  ArrowDownAZ,
  ArrowLeftToLine,
  ArrowRightToLine,
  ArrowUpAZ,
  Copy,
  EyeOff,
  Group,
  KeyRound,
  ListFilter,
  Pencil,
  Snowflake,
  Trash2,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import { isPrimaryFieldAllowedType } from "#protocol/tables/fieldTypes.ts";
import { GRID_MAX_GROUP_LEVELS } from "#protocol/tables/limits.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { useShownView, useTable } from "#src/tables/data/scope.tsx";
import { changeLayout, changeSorts, howViewChanges } from "#src/tables/data/views.ts";
import {
  duplicateField,
  filterByField,
  groupByField,
  makePrimary,
} from "#src/tables/panels/fieldCommands.ts";
import { useFieldSettingsPanel } from "#src/tables/panels/panelsStore.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { OverlayProps } from "../gridOverlay.tsx";

interface FieldMenuProps extends OverlayProps {
  /**
   * The commands for a single column use the first one. Hiding and deleting take them all.
   */
  fields: readonly TableField[];
  at: { x: number; y: number };
}

/** What can be done with the chosen columns. */
export function FieldMenu({ place, fields, at, onOpen, onClose }: FieldMenuProps) {
  const { t } = useTranslation("table");
  const { surface } = place;
  const panel = useFieldSettingsPanel();
  const view = useShownView();
  const rights = useTable((state) => state.rights);
  const [field] = fields;
  // Stands below the hooks, so that they run in the same order on each render, with or without a
  // view.
  if (!field || !view) return null;

  const isSingle = fields.length === 1;
  // Freezing and hiding are left out while changes to the view stay a draft. Sorting, filtering
  // and grouping do not depend on this.
  const mayLayOut = howViewChanges(surface) !== "draft";
  // The handlers do not wait for the change. The catch keeps a rejected promise from going
  // unhandled and tells the person instead.
  const tell = (change: Promise<unknown>) =>
    void change.catch((error: unknown) =>
      toast.error(failureText(error, t("view:changeFailed", "视图更改失败，请稍后重试"))),
    );
  // The list holds this column alone and is not merged with the sorts the view has now.
  const sort = (direction: "asc" | "desc") => tell(changeSorts(surface, [{ field_id: field.id, direction }]));
  const isGrouped = view.groups.some(({ field_id }) => field_id === field.id);
  // Primary fields are left out, so a choice of a primary and two others hides just the two. With
  // the primary field alone the set is empty and the entry for hiding does not appear.
  const hidden = new Set(fields.filter(({ is_primary }) => !is_primary).map(({ id }) => id));
  // Frozen columns are counted from the left, so the index becomes a count: a column at index 2
  // gives 3, which takes in the column itself.
  const count = place.fields.findIndex(({ id }) => id === fields.at(-1)!.id) + 1;

  // An entry that does not apply stays in the list as a falsy value, and the separators keep their
  // places. ContextMenuEntries gets the list like that.
  const entries: MenuEntry[] = [
    isSingle &&
      rights.fields && {
        label: t("menu.editField", "编辑字段"),
        icon: <Pencil size={16} />,
        onSelect: () => panel.openForEdit(field.id, at),
      },
    isSingle &&
      rights.fields && {
        label: t("menu.duplicateField", "复制字段"),
        icon: <Copy size={16} />,
        onSelect: () => void duplicateField(surface, field),
      },
    "separator",
    isSingle &&
      rights.fields && {
        label: t("menu.insertFieldLeft", "在左侧插入字段"),
        icon: <ArrowLeftToLine size={16} />,
        onSelect: () => panel.openForInsert(field.id, "before", at),
      },
    isSingle &&
      rights.fields && {
        label: t("menu.insertFieldRight", "在右侧插入字段"),
        icon: <ArrowRightToLine size={16} />,
        onSelect: () => panel.openForInsert(field.id, "after", at),
      },
    "separator",
    isSingle && {
      label: t("field:contextMenu.sortAsc", "升序排列"),
      icon: <ArrowDownAZ size={16} />,
      onSelect: () => sort("asc"),
    },
    isSingle && {
      label: t("field:contextMenu.sortDesc", "降序排列"),
      icon: <ArrowUpAZ size={16} />,
      onSelect: () => sort("desc"),
    },
    isSingle && {
      label: t("menu.filterField", "按此字段筛选"),
      icon: <ListFilter size={16} />,
      // The filter is set on the field first, then the panel is told to show it.
      onSelect() {
        filterByField(surface, field);
        panel.showFilter(true);
      },
    },
    isSingle &&
      !isGrouped && {
        label: t("menu.groupField", "按此字段分组"),
        icon: <Group size={16} />,
        onSelect: () => groupByField(surface, field, GRID_MAX_GROUP_LEVELS),
      },
    "separator",
    isSingle &&
      mayLayOut && {
        label: t("menu.freezeUpField", "冻结到此列"),
        icon: <Snowflake size={16} />,
        // Only offered for one column, so the last chosen column that was counted is the one
        // clicked.
        onSelect: () => tell(changeLayout(surface, { config: { frozen_columns: count } })),
      },
    isSingle &&
      rights.fields &&
      isPrimaryFieldAllowedType(field.field_type) && {
        label: field.is_primary ? t("menu.primaryField", "主字段") : t("menu.setPrimaryField", "设为主字段"),
        icon: <KeyRound size={16} />,
        disabled: field.is_primary,
        onSelect: () => void makePrimary(surface, field),
      },
    mayLayOut &&
      hidden.size > 0 && {
        label: isSingle ? t("menu.hideField", "隐藏字段") : t("menu.hideAllSelectedFields", "隐藏所选字段"),
        icon: <EyeOff size={16} />,
        // The layout names the columns that stay, not those that go, so the whole list is sent in
        // its present order: with A, B and C shown, hiding B sends A and C.
        onSelect: () =>
          tell(
            changeLayout(surface, {
              visible_fields: place.fields.map(({ id }) => id).filter((id) => !hidden.has(id)),
            }),
          ),
      },
    "separator",
    rights.fields && {
      label: isSingle ? t("menu.deleteField", "删除字段") : t("menu.deleteAllSelectedFields", "删除所选字段"),
      icon: <Trash2 size={16} />,
      danger: true,
      disabled: fields.some(({ is_primary }) => is_primary),
      // One primary field among the chosen disables the whole entry, whereas hiding just skips it.
      // The overlay shows one thing at a time, so the question takes the place of this menu.
      onSelect: () => onOpen({ kind: "deleteFields", fields }),
    },
  ];
  return (
    <ContextMenu open onClose={onClose} anchorPosition={at} aria-label={field.name}>
      <ContextMenuEntries entries={entries} />
    </ContextMenu>
  );
}
