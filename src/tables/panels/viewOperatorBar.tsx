/*
 * Draws the bar above a view's records, with the buttons that its type calls for: ASKED decides on
 * groups, sorts and fields, while a board and a calendar get a menu for the one field they are
 * built on. The buttons read the view from useShownView, and what is chosen goes through
 * changeQuery, changeSorts or changeLayout on the same surface. When the view changes as a draft,
 * layout is locked, so a board's grouping takes the way of a query instead. Failed sort and layout
 * changes end in a toast.
 */
import { ArrowUpDown, Calendar, Eye, Group, ListFilter } from "lucide-react";
import { type ComponentProps, type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { GRID_MAX_GROUP_LEVELS, TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { canMakeColumns, classOfField, makesColumns } from "#protocol/tables/fieldTypes.ts";
import type { SortRule, TableField, TableView, ViewType } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import {
  fieldsOnCards,
  orderFieldsByColumnMeta,
  resolveDisplayedFields,
} from "#src/tables/data/fieldLayout.ts";
import { useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { PersonalView, ViewDraft } from "#src/tables/data/types.ts";
import { changeLayout, changeQuery, changeSorts, howViewChanges } from "#src/tables/data/views.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AppearanceMenu, ROW_HEIGHTS } from "./query/appearanceMenu.tsx";
import { DeleteFieldsQuestion } from "./deleteFields.tsx";
import { useFieldSettingsPanel, usePanels } from "./panelsStore.ts";
import { DraftActions } from "./query/draftActions.tsx";
import { FieldsPanel } from "./query/fieldsPanel.tsx";
import { FilterRulesPanel } from "./query/filterPanel.tsx";
import { FoundRows } from "./query/foundRows.tsx";
import { OrderRulesPanel } from "./query/orderPanel.tsx";

/** What the current view asks for, and what of it isn't saved. */
export function ViewOperatorBar() {
  const { t } = useTranslation("view");
  // Handed to each change below, and its store also holds the draft from which a board's grouping
  // is read first.
  const surface = useTableSurface();
  const fields = useTable((state) => state.fields);
  // Keeps the fields button usable on a locked view, where fields can't be laid out but may still
  // be changed by those with the right.
  const mayChangeFields = useTable(({ rights }) => rights.fields);
  const view = useShownView();
  const panel = useFieldSettingsPanel();
  // Lives in the panels store and is changed through panel.showFilter, while the fields panel
  // keeps its own state here.
  const isFilterOpen = usePanels((state) => state.isFilterOpen);
  const [areFieldsOpen, setAreFieldsOpen] = useState(false);
  // The field for which deletion was asked in the fields panel; null while there is no question.
  // It is held here, outside the popover, so the question doesn't vanish when that panel closes.
  const [deleted, setDeleted] = useState<TableField | null>(null);
  // a form shows no records
  if (!view || view.view_type === "form") return null;

  const { filters, filter_logic, sorts, groups, view_type } = view;
  // Just an explicit false switches a rule off; one without the flag counts. With none in force
  // the 0 becomes an empty state, so the button isn't highlighted.
  const inForce = filters.filter(({ enabled }) => enabled !== false).length;
  // A board has no groups here, since its grouping is the single field of the menu; a calendar has
  // neither groups nor sorts.
  const asks = ASKED[view_type];
  // Decides where a board's new grouping goes: on a locked view into groups as one ascending rule,
  // otherwise into config.group_by_field. The calendar's date field has no such second way, so its
  // menu is disabled.
  const isLocked = howViewChanges(surface) === "draft";
  // The changes are started with void, so without this handler a failure would be an unhandled
  // rejection and nobody would be told.
  const warn = (error: unknown) =>
    toast.error(failureText(error, t("changeFailed", "视图更改失败，请稍后重试")));
  // The order of the columns, used by the panels and the field menus alike. The board's menu
  // splits it in two: fields for which makesColumns holds come first, then the others that
  // canMakeColumns allows.
  const ordered = orderFieldsByColumnMeta(fields, view);
  // Cards can have a list of fields of their own, so a grid and the other views find what they
  // show in different ways.
  const shown = view_type === "grid" ? resolveDisplayedFields(fields, view) : fieldsOnCards(fields, view);
  // The primary field is left out of the count. With 6 fields, one of them primary, and 3 of the
  // others shown, 2 are hidden. The comparison is by object, so shown has to hold the same field
  // objects as fields, not copies.
  const hidden = fields.filter((field) => !field.is_primary && !shown.includes(field)).length;

  return (
    <div className="flex min-w-0 items-center gap-0.5 @max-[480px]/grid:flex-wrap">
      {view_type !== "kanban" && view_type !== "calendar" && <FoundRows view={view} />}
      <QueryButton
        icon={<ListFilter size={14} />}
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
      {view_type === "kanban" && (
        <FieldButton
          icon={<Group size={14} />}
          label={t("group.title", "分组")}
          fields={[
            ...ordered.filter(makesColumns),
            ...ordered.filter((field) => canMakeColumns(field) && !makesColumns(field)),
          ]}
          chosenId={groupOfBoard(view, surface.store.getState().draft)}
          onChoose={(id) =>
            isLocked
              ? changeQuery(surface, { groups: [{ field_id: id, direction: "asc" }] })
              : void changeLayout(surface, { config: { group_by_field: id } }).catch(warn)
          }
        />
      )}
      {view_type === "calendar" && (
        <FieldButton
          icon={<Calendar size={14} />}
          label={t("editor.calendar.dateLabel", "日期字段")}
          fields={ordered.filter(({ field_type }) => classOfField(field_type) === "date")}
          chosenId={view.config.date_field}
          disabled={isLocked}
          onChoose={(id) => void changeLayout(surface, { config: { date_field: id } }).catch(warn)}
        />
      )}
      {asks.includes("groups") && (
        <QueryButton
          icon={<Group size={14} />}
          label={t("group.title", "分组")}
          state={namesOf(groups, fields)}
        >
          <OrderRulesPanel
            fields={ordered}
            rules={groups}
            max={GRID_MAX_GROUP_LEVELS}
            // names would make a group of each record
            prefers={makesColumns}
            empty={t("groupPanel.empty", "没有分组")}
            add={t("groupPanel.add", "添加分组")}
            onChange={(rules) => changeQuery(surface, { groups: rules })}
          />
        </QueryButton>
      )}
      {asks.includes("sorts") && (
        <QueryButton
          icon={<ArrowUpDown size={14} />}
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
      )}
      {asks.includes("fields") && (
        <QueryButton
          icon={<Eye size={14} />}
          label={t("fieldsPanel.title", "字段")}
          state={hidden > 0 ? t("fieldsPanel.hidden", "隐藏 {{count}} 个", { count: hidden }) : ""}
          disabled={isLocked && !mayChangeFields}
          open={areFieldsOpen}
          onOpenChange={setAreFieldsOpen}
        >
          <FieldsPanel
            fields={ordered}
            shown={shown}
            view={view}
            canLayOut={!isLocked}
            onChange={(layout) => void changeLayout(surface, withCards(view, layout)).catch(warn)}
            onDelete={setDeleted}
            onClose={() => setAreFieldsOpen(false)}
          />
        </QueryButton>
      )}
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

/**
 * What changeLayout is given: the layout part of a personal view, without null or undefined.
 */
type Layout = NonNullable<PersonalView["layout"]>;

/** What each type of view lets people choose, beside its filter. */
const ASKED: Record<ViewType, readonly ("groups" | "sorts" | "fields")[]> = {
  grid: ["groups", "sorts", "fields"],
  kanban: ["sorts", "fields"],
  gallery: ["sorts", "fields"],
  calendar: ["fields"],
  flashcard: ["sorts", "fields"],
  form: [],
};

/**
 * The field by which a board is grouped, as the server finds it, too: what isn't saved counts before the view's own
 * setting.
 */
const groupOfBoard = ({ config, groups }: TableView, draft: ViewDraft | null) =>
  draft?.groups?.[0]?.field_id ?? config.group_by_field ?? groups[0]?.field_id;

/** Cards of some views have a list of their own, which would win. */
const withCards = ({ config }: TableView, layout: Layout): Layout =>
  config["visible_fields"] && layout.visible_fields
    ? { ...layout, config: { ...layout.config, visible_fields: layout.visible_fields } }
    : layout;

/**
 * Names come in the order of the rules, as the first one sorts or groups first. A rule whose field
 * isn't found gives an empty name to listed.
 */
const namesOf = (rules: readonly SortRule[], fields: readonly TableField[]) =>
  listed(rules.map(({ field_id }) => fields.find(({ id }) => id === field_id)?.name ?? ""));

/** The style of a button, which is as small as its icon in a narrow bar. */
const BUTTON = "max-w-48 min-w-0 @max-[680px]/grid:px-1.5";

interface FieldButtonProps {
  icon: ReactNode;
  label: string;
  fields: readonly TableField[];
  /**
   * May be undefined, or the id of a field that isn't offered; no entry is checked then.
   */
  chosenId: string | undefined;
  disabled?: boolean;
  onChoose: (fieldId: string) => void;
}

/** The one field that the view can't do without. */
function FieldButton({ icon, label, fields, chosenId, disabled, onChoose }: FieldButtonProps) {
  // Looked up among the offered fields alone. Without a match the button shows its label and isn't
  // highlighted, so a view whose field is still to be chosen can be told from one that has it.
  const name = fields.find(({ id }) => id === chosenId)?.name;
  return (
    <Menu>
      <MenuTrigger>
        <Button
          variant="quiet"
          size="small"
          icon={icon}
          disabled={disabled}
          aria-label={name ? labelled(label, name) : label}
          className={cx(BUTTON, name && "bg-selected text-foreground")}
        >
          <span className="truncate @max-[680px]/grid:hidden">{name ?? label}</span>
        </Button>
      </MenuTrigger>
      <MenuContent className="max-h-80 overflow-y-auto">
        <MenuEntries
          entries={fields.map((field) => ({
            label: field.name,
            icon: <FieldTypeIcon type={field.field_type} />,
            checked: field.id === chosenId,
            exclusive: true,
            // Runs for the checked field too, so choosing it again sends the same id once more.
            onSelect: () => onChoose(field.id),
          }))}
        />
      </MenuContent>
    </Menu>
  );
}

/**
 * Leaving out open and onOpenChange, as groups and sorts do, passes no open state to the popover;
 * the filter and the fields pass both, because something besides the button can open or close
 * them.
 */
interface QueryButtonProps
  extends
    Pick<ComponentProps<typeof Button>, "disabled">,
    Pick<ComponentProps<typeof Popover>, "open" | "onOpenChange"> {
  icon: ReactNode;
  /**
   * Names the popover as well as the button, and stays in the aria-label when the state takes its
   * place on screen.
   */
  label: string;
  /** What is set; takes the name's place where it says enough by itself. */
  state: string | number;
  isWide?: boolean;
  children: ReactNode;
}

/**
 * Three cases follow from state: an empty one shows the plain label, a number such as 2 is put
 * after the label, and a text replaces it. In a narrow bar the label or text is hidden, but a
 * number stays beside the icon.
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
  // The type check keeps a count from passing as a name: 2 alone wouldn't say what is counted,
  // while the names of the sorted fields do.
  const isName = typeof state === "string" && state !== "";
  return (
    <Popover {...popover}>
      <PopoverTrigger>
        <Button
          variant="quiet"
          size="small"
          icon={icon}
          disabled={disabled}
          aria-label={state ? labelled(label, String(state)) : label}
          className={cx(BUTTON, state && "bg-selected text-foreground")}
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
