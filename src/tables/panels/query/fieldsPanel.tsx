/*
 * Lists the fields of a table with a switch for showing each, a handle for moving it and a menu of
 * actions. The panel holds only the search text: each switch or drag is turned into a layout patch
 * from the current view and handed to onChange, and the result comes back through the props. The
 * primary field counts as shown whatever the view says, and it can be neither hidden nor deleted.
 * Editing, adding and deleting first close this panel and then start what follows, with edit and
 * add placed under the button that was pressed.
 */
import { verticalListSortingStrategy } from "@dnd-kit/sortable";
import { KeyRound, MoreHorizontal, Pencil, Plus, Search, Trash2 } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { isPrimaryFieldAllowedType } from "#protocol/tables/fieldTypes.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { labelled } from "#src/services/phrases.ts";
import { layoutInOrder, buildFieldLayoutPatch } from "#src/tables/data/fieldLayout.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Input } from "#src/ui/input.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { DndOverlayContainer, DndProvider } from "#src/ui/sortable.tsx";
import { SortableRuleRow } from "#src/ui/sortableRuleRow.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { makePrimary } from "../fieldCommands.ts";
import { type Point, useFieldSettingsPanel } from "../panelsStore.ts";
import { moved } from "./ruleList.tsx";

/**
 * Partial, so a patch can carry only the parts of the layout that change.
 */
type Layout = Partial<Pick<TableView, "visible_fields" | "field_order" | "column_meta">>;

interface FieldsPanelProps {
  /** The fields in the order of the view. */
  fields: readonly TableField[];
  /** The fields that the view shows. */
  shown: readonly TableField[];
  /**
   * The layout that patches are built from, for switches as well as for drags.
   */
  view: TableView;
  /** Whether the person can change how the view shows fields. */
  canLayOut: boolean;
  onChange: (layout: Layout) => void;
  onDelete: (field: TableField) => void;
  /** Called when something else opens in the panel's place. */
  onClose: () => void;
}

/** All fields: which of them the view shows and in which order, and what can be done with each. */
export function FieldsPanel(props: FieldsPanelProps) {
  const { fields, shown, view, canLayOut, onChange, onDelete, onClose } = props;
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const panel = useFieldSettingsPanel();
  const mayChangeFields = useTable(({ rights }) => rights.fields);
  const [searched, setSearched] = useState("");
  // Compares by object identity, so shown has to hold the same field objects as fields; copies
  // with equal ids would all read as hidden.
  const isShown = (field: TableField) => field.is_primary || shown.includes(field);
  // Asks about all fields, not only those the search has found, so hiding or showing everything
  // also reaches rows that are filtered out. With a primary P and fields A and B, show(() =>
  // false) leaves just P. A single switch passes a function that answers anew for its own field
  // and repeats isShown for the others.
  const show = (shows: (field: TableField) => boolean) => {
    const next = fields.filter((field) => field.is_primary || shows(field));
    onChange(buildFieldLayoutPatch(view, fields, new Set(next.map(({ id }) => id))));
  };
  // Blank input becomes "", which each name includes, so the list is then complete.
  const words = searched.trim().toLowerCase();
  const found = fields.filter(({ name }) => name.toLowerCase().includes(words));
  // No dragging during a search: the rows between two found ones are out of sight, so a drop
  // wouldn't tell where the field belongs among them.
  const canMove = canLayOut && !words;

  return (
    <div className="flex min-h-0 flex-col gap-2">
      {fields.length > 8 && (
        <Input
          type="search"
          icon={<Search />}
          aria-label={t("fieldsPanel.search", "搜索字段")}
          placeholder={t("fieldsPanel.search", "搜索字段")}
          value={searched}
          onChange={(event) => setSearched(event.target.value)}
        />
      )}
      <DndProvider
        onDragEnd={({ active, over }) => {
          const ids = fields.map(({ id }) => id);
          // Positions are those in the full field order. A drop outside the list has no over,
          // which becomes the text "undefined" and normally yields -1.
          const [from, to] = [ids.indexOf(String(active.id)), ids.indexOf(String(over?.id))];
          // Only a real move is reported; letting go over the same row or outside the list leaves
          // the layout alone.
          if (from >= 0 && to >= 0 && from !== to) onChange(layoutInOrder(view, moved(ids, from, to)));
        }}
      >
        <div className="flex max-h-80 flex-col overflow-y-auto">
          <DndOverlayContainer
            items={found.map(({ id }) => id)}
            strategy={verticalListSortingStrategy}
            overlayRender={({ id }) => (
              <span className="flex h-7 items-center rounded-control border border-line bg-raised px-2">
                {fields.find((field) => field.id === id)?.name}
              </span>
            )}
          >
            {found.map((field) => (
              <SortableRuleRow
                key={field.id}
                id={field.id}
                name={field.name}
                canDrag={canMove}
                hideDelete
                className="h-7 shrink-0 px-1"
              >
                <FieldTypeIcon type={field.field_type} className="text-muted" />
                <span className="min-w-0 flex-1 truncate">{field.name}</span>
                {mayChangeFields && (
                  <FieldActionsMenu
                    field={field}
                    onEdit={(at) => {
                      // Closes before opening, since the settings take this panel's place. The
                      // panel object and the point are already held by this closure, so they stay
                      // usable after the close.
                      onClose();
                      panel.openForEdit(field.id, at);
                    }}
                    onSetPrimary={() => void makePrimary(surface, field)}
                    onDelete={() => {
                      // The panel goes first, so whatever onDelete brings up doesn't have to share
                      // the place with it.
                      onClose();
                      onDelete(field);
                    }}
                  />
                )}
                <Switch
                  size="sm"
                  aria-label={field.name}
                  checked={isShown(field)}
                  disabled={field.is_primary || !canLayOut}
                  onCheckedChange={(isOn) => show((other) => (other === field ? isOn : isShown(other)))}
                />
              </SortableRuleRow>
            ))}
          </DndOverlayContainer>
        </div>
      </DndProvider>
      <div className="flex flex-wrap gap-1">
        {mayChangeFields && (
          <Button
            size="small"
            variant="quiet"
            icon={<Plus size={14} />}
            onClick={(event) => {
              onClose();
              // React sets currentTarget only while the handler runs, so the position has to be
              // read here and not after an await.
              panel.openForAdd(below(event));
            }}
          >
            {t("field:contextMenu.createField", "新建字段")}
          </Button>
        )}
        <span className="flex-1" />
        <Button size="small" variant="quiet" disabled={!canLayOut} onClick={() => show(() => false)}>
          {t("fieldsPanel.hideAll", "全部隐藏")}
        </Button>
        <Button size="small" variant="quiet" disabled={!canLayOut} onClick={() => show(() => true)}>
          {t("fieldsPanel.showAll", "全部显示")}
        </Button>
      </div>
    </div>
  );
}

interface FieldActionsMenuProps {
  field: TableField;
  /**
   * Receives the point under the menu's button, in viewport coordinates.
   */
  onEdit: (at: Point) => void;
  onSetPrimary: () => void;
  onDelete: () => void;
}

/**
 * The entry for making a field primary is left out for types that can't be primary, and is
 * disabled on the field that already is. Deleting is disabled on the primary field as well.
 */
function FieldActionsMenu({ field, onEdit, onSetPrimary, onDelete }: FieldActionsMenuProps) {
  const { t } = useTranslation("field");
  // The starting point is a placeholder; pressing the button by pointer or key replaces it before
  // an entry can be chosen.
  const [at, setAt] = useState<Point>({ x: 0, y: 0 });
  // Notes the position on the trigger itself, because choosing an entry happens later and on
  // another element. Listening to both pointer and keyboard covers either way of opening the menu.
  const noteAt = (event: Pick<MouseEvent<HTMLElement>, "currentTarget">) => setAt(below(event));
  return (
    <Menu>
      <MenuTrigger>
        <IconButton
          size="small"
          label={labelled(field.name, t("actions.more", "更多操作"))}
          onPointerDown={noteAt}
          onKeyDown={noteAt}
        >
          <MoreHorizontal size={14} />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuEntries
          entries={[
            {
              label: t("actions.edit", "编辑"),
              icon: <Pencil size={16} />,
              onSelect: () => onEdit(at),
            },
            isPrimaryFieldAllowedType(field.field_type) && {
              label: field.is_primary
                ? t("table:menu.primaryField", "主字段")
                : t("actions.setPrimary", "设为主字段"),
              icon: <KeyRound size={16} />,
              disabled: field.is_primary,
              onSelect: onSetPrimary,
            },
            "separator",
            {
              label: t("actions.delete", "删除"),
              icon: <Trash2 size={16} />,
              danger: true,
              disabled: field.is_primary,
              onSelect: onDelete,
            },
          ]}
        />
      </MenuContent>
    </Menu>
  );
}

/**
 * The lower left corner of the pressed element relative to the viewport, without any scroll
 * offset: a button with left 40 and bottom 128 gives { x: 40, y: 128 }.
 */
function below({ currentTarget }: Pick<MouseEvent<HTMLElement>, "currentTarget">): Point {
  const { left, bottom } = currentTarget.getBoundingClientRect();
  return { x: left, y: bottom };
}
