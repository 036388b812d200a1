/*
 * Draws a bar of buttons for the filter, groups, sorts and fields of the shown view, each of which
 * opens a panel. What the panels report goes through changeQuery, changeSorts or changeLayout on
 * the table's surface, and the buttons take their state from the view that useShownView gives.
 * Changes to sorts and layout return promises, whose failure ends in a toast. When the view
 * changes as a draft, its layout is locked, but the filter, groups and sorts can still be set.
 */
import { ArrowUpDown, Eye, Group, ListFilter } from "lucide-react";
import { type ComponentProps, type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { GRID_MAX_GROUP_LEVELS, KANBAN_MAX_GROUP_LEVELS, TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { SortRule, TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { changeLayout, changeQuery, changeSorts, howViewChanges } from "#src/tables/data/views.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AppearanceMenu, ROW_HEIGHTS } from "./appearanceMenu.tsx";
import { DeleteFieldsQuestion } from "./deleteFields.tsx";
import { useFieldSettingsPanel, usePanels } from "./panelsStore.ts";
import { DraftActions } from "./query/draftActions.tsx";
import { FieldsPanel } from "./query/fieldsPanel.tsx";
import { FilterRulesPanel } from "./query/filterPanel.tsx";
import { OrderRulesPanel } from "./query/orderPanel.tsx";

/** What the current view asks for, and what of it isn't saved. */
export function QueryBar() {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const fields = useTable((state) => state.fields);
  const mayChangeFields = useTable(({ rights }) => rights.fields);
  const view = useShownView();
  const panel = useFieldSettingsPanel();
  // Kept in the panels store and changed through panel.showFilter, unlike the fields panel, whose
  // state is local. Groups and sorts pass no open state at all.
  const isFilterOpen = usePanels((state) => state.isFilterOpen);
  const [areFieldsOpen, setAreFieldsOpen] = useState(false);
  // The field somebody asked to delete. The question is drawn beside the popovers and not inside
  // one, so it doesn't depend on the fields panel staying open.
  const [deleted, setDeleted] = useState<TableField | null>(null);
  // Has to come after the hooks: React needs the same ones in the same order on each render, with
  // or without a view.
  if (!view) return null;

  const { filters, filter_logic, sorts, groups, visible_fields, view_type } = view;
  // A rule without the enabled flag counts as on; just an explicit false takes it out. Three rules
  // with one switched off give 2, and 0 is passed on as an empty state, which leaves the button
  // plain.
  const inForce = filters.filter(({ enabled }) => enabled !== false).length;
  // A board takes fewer types of field for its groups and has its own limit of levels.
  const isBoard = view_type === "kanban";
  // Turns off laying out fields and is handed to the row height menu. The fields button itself
  // stays usable for those who may change fields, since that right doesn't hang on the view.
  const isLocked = howViewChanges(surface) === "draft";
  const warn = (error: unknown) =>
    toast.error(failureText(error, t("changeFailed", "视图更改失败，请稍后重试")));
  const ordered = inOrder(fields, view.field_order);
  // An empty visible_fields means that nothing is hidden, not that nothing is shown. With 8
  // fields, 5 listed ones give 3 hidden, and none listed gives 0.
  const hidden = visible_fields.length > 0 ? fields.length - visible_fields.length : 0;

  return (
    <div className="flex min-w-0 items-center gap-0.5">
      <QueryButton
        icon={<ListFilter size={16} />}
        label={t("filter.title", "筛选")}
        state={inForce || ""}
        isWide
        open={isFilterOpen}
        onOpenChange={panel.showFilter}
      >
        <FilterRulesPanel
          fields={ordered}
          rules={filters}
          logic={filter_logic}
          onChange={(changes) => changeQuery(surface, changes)}
        />
      </QueryButton>
      {view_type !== "flashcard" && (
        <QueryButton
          icon={<Group size={16} />}
          label={t("group.title", "分组")}
          state={namesOf(groups, fields)}
        >
          <OrderRulesPanel
            fields={ordered.filter(({ field_type }) => !isBoard || BOARD_TYPES.has(field_type))}
            rules={groups}
            max={isBoard ? KANBAN_MAX_GROUP_LEVELS : GRID_MAX_GROUP_LEVELS}
            hasDirection={!isBoard}
            empty={t("groupPanel.empty", "没有分组")}
            add={t("groupPanel.add", "添加分组")}
            onChange={(rules) => changeQuery(surface, { groups: rules })}
          />
        </QueryButton>
      )}
      <QueryButton
        icon={<ArrowUpDown size={16} />}
        label={t("sort.title", "排序")}
        state={namesOf(sorts, fields)}
      >
        <OrderRulesPanel
          fields={ordered}
          rules={sorts}
          max={TABLE_LIMITS.sorts}
          empty={t("sortPanel.empty", "没有排序")}
          add={t("sortPanel.add", "添加排序")}
          onChange={(rules) => void changeSorts(surface, rules).catch(warn)}
        />
      </QueryButton>
      <QueryButton
        icon={<Eye size={16} />}
        label={t("fieldsPanel.title", "字段")}
        state={hidden > 0 ? t("fieldsPanel.hidden", "隐藏 {{count}} 个", { count: hidden }) : ""}
        disabled={isLocked && !mayChangeFields}
        open={areFieldsOpen}
        onOpenChange={setAreFieldsOpen}
      >
        <FieldsPanel
          fields={ordered}
          view={view}
          canLayOut={!isLocked}
          onChange={(layout) => void changeLayout(surface, layout).catch(warn)}
          onDelete={setDeleted}
          onClose={() => setAreFieldsOpen(false)}
        />
      </QueryButton>
      {deleted && <DeleteFieldsQuestion fields={[deleted]} onClose={() => setDeleted(null)} />}
      {view_type === "grid" && (
        <AppearanceMenu
          rowHeight={view.config.row_height ?? ROW_HEIGHTS[0]}
          isLocked={isLocked}
          onRowHeight={(row_height) => void changeLayout(surface, { config: { row_height } }).catch(warn)}
        />
      )}
      <DraftActions />
    </div>
  );
}

/** A board has a column for each choice. */
const BOARD_TYPES = new Set<string>(["select", "single_select", "multi_select", "user", "checkbox"]);

/**
 * Follows the order of the rules, not of the fields. No rules give an empty string, which the
 * button takes as nothing set.
 */
const namesOf = (rules: readonly SortRule[], fields: readonly TableField[]) =>
  rules.map(({ field_id }) => fields.find(({ id }) => id === field_id)?.name ?? "").join(", ");

/**
 * Sorts a copy by the saved order and puts fields it doesn't name at the end, in the order they
 * came: a, b, c, d with the order [c, a] become c, a, b, d.
 */
function inOrder(fields: readonly TableField[], order: readonly string[]): TableField[] {
  // The check comes first because indexOf gives -1 for a missing id, which would put that field in
  // front.
  const placeOf = ({ id }: TableField) => (order.includes(id) ? order.indexOf(id) : Infinity);
  return fields.toSorted((one, other) => {
    const [left, right] = [placeOf(one), placeOf(other)];
    // Two unplaced fields would give Infinity - Infinity, which is NaN, so equal places are
    // settled before subtracting.
    return left === right ? 0 : left - right;
  });
}

interface QueryButtonProps
  extends
    Pick<ComponentProps<typeof Button>, "disabled">,
    Pick<ComponentProps<typeof Popover>, "open" | "onOpenChange"> {
  icon: ReactNode;
  label: string;
  /** What is set; takes the name's place where it says enough by itself. */
  state: string | number;
  isWide?: boolean;
  children: ReactNode;
}

/**
 * What remains in popover is open and onOpenChange; both may be left out.
 */
function QueryButton({
  icon,
  label,
  state,
  isWide = false,
  disabled,
  children,
  ...popover
}: QueryButtonProps) {
  // A text such as the names of sorted fields replaces the label, while a number such as 2 means
  // little alone and is put after it.
  const isName = typeof state === "string" && state !== "";
  return (
    <Popover {...popover}>
      <PopoverTrigger>
        <Button
          variant="ghost"
          icon={icon}
          disabled={disabled}
          aria-label={state ? `${label}: ${state}` : label}
          className={cx("max-w-48 min-w-0", state && "bg-selected text-foreground")}
        >
          <span className="truncate @max-[680px]/grid:hidden">{isName ? state : label}</span>
          {!isName && state && <span className="text-muted">{state}</span>}
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={label} className={isWide ? "w-[720px] max-w-[calc(100vw-16px)]" : "w-96"}>
        {children}
      </PopoverContent>
    </Popover>
  );
}
