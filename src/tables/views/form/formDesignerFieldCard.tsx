/*
 * Draws one field of the form in the designer: its name, whether it must be filled in, a
 * description and a preview of the input. What is changed here goes through updateFieldConfig into
 * the form's own config under the field's id, so the table's field is left alone; changing that is
 * left to the settings panel. The primary field is the exception throughout: its switch and its
 * remove button are shown but do nothing.
 */
import { GripVertical, Settings2, X } from "lucide-react";
import type { ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import { isRequiredInForm } from "#protocol/tables/form.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { labelled } from "#src/services/phrases.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { useFieldSettingsPanel } from "#src/tables/panels/panelsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { FormFieldPreview } from "./formFieldPreview.tsx";
import { KeptText } from "./keptText.tsx";
import type { FormViewController } from "./useFormView.ts";

interface FormDesignerFieldCardProps {
  field: TableField;
  /**
   * Only these two members are needed, so a caller can do with less than the whole controller.
   */
  form: Pick<FormViewController, "formConfig" | "updateFieldConfig">;
  /**
   * Without it the remove button is still drawn, but pressing it has no effect.
   */
  onHide?: () => void;
  /** The button by which the card is carried. */
  handle?: ComponentProps<"button">;
}

/** A field on the form, with what the form says about it. */
export function FormDesignerFieldCard({ field, form, onHide, handle }: FormDesignerFieldCardProps) {
  const { t } = useTranslation("view");
  const panel = useFieldSettingsPanel();
  // The right to change the table's fields governs just the button that opens the settings panel;
  // the switch, the description and removal don't depend on it here.
  const mayChangeFields = useTable(({ rights }) => rights.fields);
  const { id, name, field_type, is_primary } = field;
  // The same rule by which readForm refuses an empty value, so the star and the switch agree with
  // what happens on submitting.
  const isRequired = isRequiredInForm(field, form.formConfig);
  // Used twice for the primary field: as the label of the remove button and as the tooltip of the
  // switch.
  const fixed = t("form.protectedFieldTip", "主字段默认必填，无法取消或隐藏");
  // The button is marked with aria-disabled and not with disabled, so it can still be focused and
  // can tell why it does nothing. Because aria-disabled doesn't stop a click, the handler has to
  // check is_primary itself; the switch below works in the same way.
  const remove = (
    <IconButton
      size="small"
      label={is_primary ? fixed : t("form.removeFromFormTip", "从表单中移除此字段")}
      aria-disabled={is_primary}
      onClick={() => !is_primary && onHide?.()}
      className={cx(is_primary && "opacity-40")}
    >
      <X size={14} />
    </IconButton>
  );
  // The props of the handle are spread before its aria-label, so the label with the field's name
  // wins over one that comes with them. The handle is merely transparent until the card is hovered
  // or the handle focused, which keeps it reachable by keyboard.
  return (
    <section
      aria-label={name}
      className="group/card relative rounded-card border border-line bg-raised px-4 py-3 focus-within:border-line-strong"
    >
      <header className="flex h-6 items-center gap-2">
        <button
          type="button"
          {...handle}
          aria-label={labelled(t("table:grid.drag", "移动"), name)}
          className="absolute top-3 -left-0 flex h-6 w-4 cursor-grab items-center text-faint opacity-0 group-hover/card:opacity-100 focus-visible:opacity-100"
        >
          <GripVertical size={14} aria-hidden />
        </button>
        <FieldTypeIcon type={field_type} size={16} className="text-muted" />
        <span className="min-w-0 truncate font-semibold">{name}</span>
        {isRequired && (
          <span aria-hidden className="text-danger">
            *
          </span>
        )}
        <span className="flex-1" />
        <span className="flex items-center gap-1 text-sm text-muted">
          {t("form.required", "必填")}
          <Tooltip content={is_primary && fixed}>
            <Switch
              size="sm"
              aria-label={labelled(t("form.required", "必填"), name)}
              checked={isRequired}
              aria-disabled={is_primary}
              onCheckedChange={(required) => !is_primary && void form.updateFieldConfig(id, { required })}
            />
          </Tooltip>
        </span>
        {mayChangeFields && (
          <IconButton
            size="small"
            label={t("table:menu.editField", "编辑字段")}
            onClick={() => panel.openForEdit(id)}
          >
            <Settings2 size={14} />
          </IconButton>
        )}
        {remove}
      </header>
      <KeptText
        label={labelled(t("form.fieldDescription", "字段说明"), name)}
        value={form.formConfig.field_configs?.[id]?.description ?? ""}
        placeholder={t("form.fieldDescriptionPlaceholder", "添加说明")}
        onSave={(description) => form.updateFieldConfig(id, { description })}
        className="my-1 text-sm text-muted"
      />
      <FormFieldPreview field={field} />
    </section>
  );
}
