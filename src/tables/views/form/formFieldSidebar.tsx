/*
 * Lists the fields that the form leaves out and lets them be added by a press or by dragging. It
 * is also where a field of the form is dropped to take it off. It holds no state of the form: the
 * lists come from the parent, and each change is passed back up through a callback. Fields that a
 * form can't ask for are listed below the others, without any way to add or drag them.
 */
import { useDraggable, useDroppable } from "@dnd-kit/core";
import { GripVertical, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { useFieldSettingsPanel } from "#src/tables/panels/panelsStore.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { SIDEBAR } from "./findPlace.ts";
import type { FormFields } from "./formLayout.ts";

/**
 * The three lists onForm, hiddenFields and unavailableFields come with FormFields; only the first
 * two decide whether the buttons for all fields can be used.
 */
interface FormFieldSidebarProps extends FormFields {
  onAddAll: () => void;
  /**
   * In FormDesigner this keeps the primary field, which is why the button is disabled once nothing
   * but primary fields is on the form. It is disabled for an empty form too, since every is true
   * for an empty list.
   */
  onRemoveAll: () => void;
  onAddField: (fieldId: string) => void;
  /** Whether a field of the form is being carried, and could be put down here. */
  isDragging: boolean;
}

/** What the form doesn't ask for. */
export function FormFieldSidebar(props: FormFieldSidebarProps) {
  const {
    hiddenFields: hidden,
    unavailableFields: unavailable,
    onForm,
    onAddAll,
    onRemoveAll,
    onAddField,
    isDragging,
  } = props;
  const { t } = useTranslation("view");
  const panel = useFieldSettingsPanel();
  // Guards only the button that adds a new field to the table. Putting existing fields on the form
  // or taking them off doesn't ask for this right here.
  const mayChangeFields = useTable(({ rights }) => rights.fields);
  // The target has the id that FormDesigner compares with on a drop. isOver is also true while one
  // of the sidebar's own fields passes over the list, so the highlight needs isDragging as well:
  // dropping such a field here changes nothing.
  const { setNodeRef, isOver } = useDroppable({ id: SIDEBAR, data: { isContainer: true } });
  // The count in the header covers the hidden fields alone, not the unavailable ones. The message
  // that all fields are on the form appears only when both lists are empty, and the rule between
  // them only when neither is.
  return (
    <aside className="flex w-60 shrink-0 flex-col gap-2 border-r border-line p-3 @max-[640px]/form:max-h-56 @max-[640px]/form:w-full @max-[640px]/form:border-r-0 @max-[640px]/form:border-b">
      <header className="flex items-baseline justify-between">
        <h3 className="font-semibold">{t("form.sidebar.title", "字段")}</h3>
        <span className="text-sm text-muted tabular-nums">
          {hidden.length} {t("form.sidebar.hiddenCount", "已隐藏")}
        </span>
      </header>
      <div className="flex gap-1">
        <Button size="small" disabled={hidden.length === 0} onClick={onAddAll}>
          {t("form.sidebar.addAll", "全部添加")}
        </Button>
        <Button size="small" disabled={onForm.every(({ is_primary }) => is_primary)} onClick={onRemoveAll}>
          {t("form.sidebar.removeAll", "全部移除")}
        </Button>
      </div>
      <div
        ref={setNodeRef}
        className={cx(
          "-mx-1 flex min-h-0 flex-1 flex-col gap-0.5 overflow-y-auto rounded-card p-1",
          isOver && isDragging && "bg-selected",
        )}
      >
        {hidden.map((field) => (
          <HiddenField key={field.id} field={field} onAdd={() => onAddField(field.id)} />
        ))}
        {unavailable.length > 0 && (
          <>
            {hidden.length > 0 && <hr className="my-2 border-dashed border-line" />}
            <span className="px-1 text-sm text-faint">
              {t("form.sidebar.unavailableLabel", "不可用字段")}
            </span>
            {unavailable.map(({ id, name, field_type }) => (
              <Tooltip
                key={id}
                side="right"
                content={t("form.sidebar.unavailableTooltip", "系统管理字段不支持表单填写")}
              >
                <span className="flex h-7 shrink-0 items-center gap-2 px-1 text-faint">
                  <FieldTypeIcon type={field_type} size={16} />
                  <span className="truncate">{name}</span>
                </span>
              </Tooltip>
            ))}
          </>
        )}
        {hidden.length + unavailable.length === 0 && (
          <span className="px-1 text-muted">
            {t("form.sidebar.allFieldsVisible", "所有字段已添加到表单")}
          </span>
        )}
        <p
          className={cx(
            "mt-2 rounded-card border border-dashed p-3 text-center text-sm text-faint",
            isDragging ? "border-ring text-foreground" : "border-line",
          )}
        >
          {t("form.sidebar.hideFieldTip", "将字段拖到此处从表单移除")}
        </p>
      </div>
      {mayChangeFields && (
        <Button variant="ghost" icon={<Plus size={16} />} onClick={() => panel.openForAdd()}>
          {t("form.sidebar.addNewField", "添加新字段")}
        </Button>
      )}
    </aside>
  );
}

/**
 * One entry that can be both pressed and dragged. A press goes through onAdd to addFields, while a
 * drag ends in the drop of FormDesigner, which can put the field at a chosen place.
 */
function HiddenField({ field, onAdd }: { field: TableField; onAdd: () => void }) {
  // The prefix gives the entry an id of its own, such as form-sidebar-price for the field price,
  // distinct from the id used by cards on the form. As that id isn't a field's, the field itself
  // goes along in data, where FormDesigner reads it together with fromSidebar.
  const { setNodeRef, listeners } = useDraggable({
    id: `${SIDEBAR}-${field.id}`,
    data: { field, fromSidebar: true },
  });
  // The order of the props matters: onKeyDown has to follow the spread listeners to take out a key
  // handler among them. Enter and Space then do what they do on any button, which is to click it
  // and so add the field.
  return (
    <button
      ref={setNodeRef}
      {...listeners}
      // the press adds it; carried it is by the pointer alone
      onKeyDown={undefined}
      type="button"
      onClick={onAdd}
      className="group/field flex h-7 shrink-0 items-center gap-2 rounded-control px-1 text-left hover:bg-hover"
    >
      <FieldTypeIcon type={field.field_type} size={16} className="text-muted" />
      <span className="min-w-0 flex-1 truncate">{field.name}</span>
      <GripVertical size={14} aria-hidden className="text-faint opacity-0 group-hover/field:opacity-100" />
    </button>
  );
}
