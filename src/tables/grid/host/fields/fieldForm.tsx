/*
 * Shows a small form at a point of the screen, in which a field is made or changed. The form holds
 * name, type and options as a draft; the parts for choices, time, people and linked tables each
 * give back changed options, and nothing is sent before the form is submitted. Saving then tidies
 * the draft and either updates the given field or adds a new one. Success closes the form, while a
 * failure keeps the draft for another try.
 */
import { useQuery } from "@tanstack/react-query";
import { Plus, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { TABLE } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { FieldChoice, FieldOptions, TableField } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { addField } from "#src/tables/data/addField.ts";
import { updateField } from "#src/tables/data/fields.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { choiceChipColors } from "#src/ui/colors.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";
import { Select } from "#src/ui/select.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { OverlayProps } from "../gridOverlay.tsx";
import { useFieldTypeNames } from "./fieldTypeNames.ts";

interface FieldFormProps extends OverlayProps {
  /**
   * The field to change; without it, a new one is made.
   */
  field?: TableField;
  /**
   * Where a new field goes; not used when one is changed.
   */
  beside?: { fieldId: string; position: "before" | "after" };
  /**
   * In pixels of the window, as the popover is placed by them.
   */
  at: { x: number; y: number };
}

/** Makes a field, or changes one: its name, its type, and what belongs to that. */
export function FieldForm({ field, beside, at, onClose }: FieldFormProps) {
  const { t } = useTranslation("field");
  const surface = useTableSurface();
  const { session } = surface;
  const fields = useTable((state) => state.fields);
  const names = useFieldTypeNames();
  // The draft takes the field's values only when the form opens; later changes to the field don't
  // overwrite what is being typed.
  const [name, setName] = useState(field?.name ?? "");
  const [type, setType] = useState<FieldType>(field?.field_type ?? "text");
  const [options, setOptions] = useState<FieldOptions>(field?.options ?? {});
  const [isSaving, setIsSaving] = useState(false);
  const isChoice = type === "select" || type === "single_select" || type === "multi_select";
  // single_select has no entry of its own in the list of types: it goes by the name of select here
  // and in the type list below, while the state keeps the real type.
  const typeName = names[type === "single_select" ? "select" : type];
  // A link can't be saved before its table is chosen; every other type is complete from the start.
  const isComplete = type !== "link" || Boolean(options.foreignTableId);

  const save = async () => {
    // The button is disabled or loading in these cases, but the form can also be submitted with
    // Enter.
    if (isSaving || !isComplete) return;
    setIsSaving(true);
    // An empty name falls back to the type's name, with a number if that is taken.
    const settings = { name: name.trim() || nameFor(typeName, fields), options: cleaned(type, options) };
    try {
      if (field) await updateField(session, field.id, settings);
      else {
        // Stays undefined without a neighbour; spreading that adds nothing to the request.
        const place = beside && { reference_field_id: beside.fieldId, insert_position: beside.position };
        await addField(surface, { ...settings, ...place, field_type: type });
      }
      onClose();
    } catch (error) {
      const failed = field
        ? t("table:field.updateFailed", "字段保存失败，请稍后重试")
        : t("table:field.createFailedTitle", "新建字段失败");
      toast.error(failureText(error, failed));
      // Reset only after a failure, as success closes the form.
      setIsSaving(false);
    }
  };

  const title = field
    ? t("contextMenu.editFieldConfig", "编辑字段")
    : t("contextMenu.createField", "新建字段");
  // There is no element to hang the popover on, so a rectangle without size stands at the given
  // point.
  const anchor = { current: { getBoundingClientRect: () => new DOMRect(at.x, at.y, 0, 0) } };
  return (
    <Popover open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <PopoverAnchor virtualRef={anchor} />
      <PopoverContent aria-label={title} className="w-80">
        <form
          className="flex flex-col gap-3"
          onSubmit={(event) => {
            // Otherwise the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void save();
          }}
        >
          <Field label={t("contextMenu.fieldNamePlaceholder", "字段名称")}>
            <Input
              value={name}
              maxLength={200}
              placeholder={typeName}
              onChange={(event) => setName(event.target.value)}
            />
          </Field>
          <Field label={t("fieldSettingPanel.fieldType", "字段类型")}>
            <Select
              value={type === "single_select" ? "select" : type}
              disabled={field !== undefined}
              onValueChange={(next) => {
                setType(next);
                // Options belong to their type: choices mean nothing to a date. No existing field
                // loses any by this, as its type can't be changed here.
                setOptions({});
              }}
              options={Object.entries(names).map(([value, label]) => ({
                value: value as keyof typeof names,
                label,
                icon: <FieldTypeIcon type={value} />,
              }))}
            />
          </Field>
          {isChoice && (
            <ChoiceList
              choices={options.choices ?? []}
              onChange={(choices) => setOptions({ ...options, choices })}
            />
          )}
          {type === "date" && (
            <Option
              label={t("contextMenu.withTime", "包含时间")}
              checked={(options.formatting?.time ?? "None") !== "None"}
              onChange={(isOn) =>
                setOptions({
                  ...options,
                  formatting: { ...options.formatting, time: isOn ? "HH:mm" : "None" },
                })
              }
            />
          )}
          {type === "user" && (
            <Option
              label={t("contextMenu.severalPeople", "可选择多人")}
              checked={options.multiple === true}
              onChange={(multiple) => setOptions({ ...options, multiple })}
            />
          )}
          {type === "link" && !field && (
            <TableChoice
              value={options.foreignTableId}
              onChange={(foreignTableId) => setOptions({ foreignTableId, relationship: "ManyMany" })}
            />
          )}
          <div className="flex justify-end gap-2">
            <Button variant="ghost" onClick={onClose}>
              {t("common:cancel", "取消")}
            </Button>
            <Button type="submit" variant="primary" loading={isSaving} disabled={!isComplete}>
              {field ? t("common:save", "保存") : title}
            </Button>
          </div>
        </form>
      </PopoverContent>
    </Popover>
  );
}

function Option({
  label,
  checked,
  onChange,
}: {
  label: string;
  checked: boolean;
  onChange(isOn: boolean): void;
}) {
  return (
    <label className="flex items-center justify-between gap-2">
      {label}
      <Switch size="sm" aria-label={label} checked={checked} onCheckedChange={onChange} />
    </label>
  );
}

/**
 * The list keeps no copy of the choices: each change hands a whole new array to the form, which
 * passes it back in.
 */
interface ChoiceListProps {
  choices: readonly FieldChoice[];
  onChange: (choices: FieldChoice[]) => void;
}

/** Cells hold a choice's value, so that it can get another name. */
function ChoiceList({ choices, onChange }: ChoiceListProps) {
  const { t } = useTranslation("field");
  const [added, setAdded] = useState("");
  // Runs on Enter and when the input loses focus. It empties the input after adding, so that
  // leaving it after Enter doesn't add the same choice twice.
  const add = () => {
    if (!added.trim()) return;
    onChange([...choices, newChoice(choices, added.trim())]);
    setAdded("");
  };
  return (
    <Field label={t("contextMenu.optionsContent", "选项")}>
      <div className="flex max-h-56 flex-col gap-1 overflow-y-auto">
        {choices.map((choice, index) => (
          <div key={choice.value} className="flex items-center gap-2">
            <span
              aria-hidden
              className="size-3 shrink-0 rounded-full"
              style={{ backgroundColor: choiceChipColors(choice).backgroundColor }}
            />
            <Input
              size="small"
              boxClassName="flex-1"
              aria-label={t("contextMenu.optionPlaceholder", "选项 {{index}}", { index: index + 1 })}
              value={choice.label}
              onChange={({ target }) => onChange(choices.with(index, { ...choice, label: target.value }))}
            />
            <IconButton
              size="small"
              label={t("contextMenu.removeOption", "移除选项")}
              onClick={() => onChange(choices.toSpliced(index, 1))}
            >
              <X size={14} />
            </IconButton>
          </div>
        ))}
        <Input
          size="small"
          icon={<Plus size={14} />}
          aria-label={t("contextMenu.addOption", "添加选项")}
          placeholder={t("contextMenu.addOption", "添加选项")}
          value={added}
          onChange={(event) => setAdded(event.target.value)}
          onBlur={add}
          onKeyDown={(event) => {
            // Enter may also confirm a word in an input method, which must not add a choice. With
            // nothing typed, Enter is left alone and submits the form.
            if (event.key !== "Enter" || event.nativeEvent.isComposing || !added.trim()) return;
            // Keeps this Enter from submitting the form as well.
            event.preventDefault();
            add();
          }}
        />
      </div>
    </Field>
  );
}

/**
 * The label serves as the value unless another choice has that value. If "Open" was renamed to
 * "New", its value is still "Open"; a new choice "Open" then gets an id instead, so that cells
 * holding the old value don't turn into it.
 */
export function newChoice(choices: readonly FieldChoice[], label: string): FieldChoice {
  const isTaken = choices.some(({ value }) => value === label);
  return { value: isTaken ? newId() : label, label };
}

/**
 * Offers the tables of the current table's organization as targets of a link. Until they have
 * arrived, the list is empty.
 */
function TableChoice({ value, onChange }: { value: string | undefined; onChange(tableId: string): void }) {
  const { t } = useTranslation("field");
  const organizationId = useTable(({ table }) => table?.organization_id);
  const { data } = useQuery({
    queryKey: ["linkable-tables", organizationId],
    // The id is there whenever this runs, as the query is held back until the organization is
    // known.
    queryFn: () => apiService.call(TABLE.LIST, { query: { organization_id: organizationId! } }),
    enabled: organizationId !== undefined,
  });
  return (
    <Field label={t("lookup.foreignTable", "目标表格")}>
      <Select
        value={value}
        placeholder={t("lookup.selectForeignTable", "选择表格")}
        onValueChange={onChange}
        options={(data?.tables ?? []).map(({ id, name }) => ({ value: id, label: name }))}
      />
    </Field>
  );
}

/** "Date", "Date 2", … */
function nameFor(base: string, fields: readonly TableField[]): string {
  // Names are compared exactly. With "Date" and "Date 2" taken, the loop tries 2, then 3, and
  // gives "Date 3"; a gap in the numbers is filled first.
  const taken = new Set(fields.map((field) => field.name));
  let name = base;
  for (let number = 2; taken.has(name); number++) name = `${base} ${number}`;
  return name;
}

/** Choices without a name were only begun. */
const cleaned = (type: FieldType, options: FieldOptions): FieldOptions =>
  type.endsWith("select")
    ? { ...options, choices: (options.choices ?? []).filter(({ label }) => label.trim()) }
    : options;
