/*
 * Edits a draft of a field in a popover and writes it to the table when the form is submitted. The
 * draft starts from an existing field or from nothing, and the inputs change it piece by piece
 * through one function. Saving then takes one of three ways: adding a field, updating one, or
 * handing over to the conversion dialog when the type differs. Three versions of an existing field
 * are kept apart: as it was on opening, as the person has drafted it, and as the table has it now.
 * Closing with unsaved changes goes through a question first.
 */
import { useId, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { isConvertible } from "#protocol/tables/convertCell.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { useUnsavedQuestion } from "#src/shell/useUnsavedQuestion.tsx";
import { addField } from "#src/tables/data/addField.ts";
import { updateField } from "#src/tables/data/fields.ts";
import { freeName } from "#src/tables/data/freeName.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";
import { SectionPanel } from "#src/ui/sectionPanel.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { type FieldSettingsRequest, type Point, useFieldSettingsPanel } from "../panelsStore.ts";
import { ChoiceListEditor } from "./choiceListEditor.tsx";
import { ConversionPreviewDialog } from "./conversionPreview.tsx";
import { DateTimeFormatSettings } from "./dateTimeFormatSettings.tsx";
import { DefaultValueSettings } from "./defaultValueSettings.tsx";
import {
  changedSettings,
  draftOfField,
  type FieldDraft,
  type FieldDraftProblem,
  newFieldDraft,
  problemsOf,
  rulesFor,
  settingsOf,
  takesChoices,
  takesDefault,
  withType,
} from "./fieldSettings.ts";
import { offeredType, useFieldTypeNames } from "./fieldTypeNames.ts";
import { FieldTypePicker } from "./fieldTypePicker.tsx";
import { LinkSettings } from "./linkSettings.tsx";
import { RuleSettings } from "./ruleSettings.tsx";
import { useFieldConversion } from "./useFieldConversion.ts";

/** Makes a field, or changes one: its name, its type, and all that belongs to it. */
export function FieldSettingPanel({ at, ...request }: FieldSettingsRequest & { at: Point | undefined }) {
  const { t } = useTranslation("field");
  const surface = useTableSurface();
  const { session } = surface;
  const { close } = useFieldSettingsPanel();
  const fields = useTable((state) => state.fields);
  const names = useFieldTypeNames();
  // Undefined stands for a field that is to be made, and then no field of the table is taken out
  // of the others.
  const fieldId = request.operator === "edit" ? request.fieldId : undefined;
  // Held in state so that it stays as it was on opening, even while others change the field. It is
  // the base for telling what this person changed, so reading it afresh would mix in their
  // changes.
  const [opened] = useState(() => fields.find(({ id }) => id === fieldId));
  // Kept beside the draft for as long as the panel is open, for two uses: to see whether something
  // was changed, and to restore the type's settings when the person returns to the first type.
  const [begun] = useState(() => {
    if (opened) return draftOfField(opened);
    if (request.operator !== "insert") return newFieldDraft();
    return newFieldDraft(request.initialFieldType, request.initialFieldName);
  });
  const [draft, setDraft] = useState(begun);
  const [isSaving, setIsSaving] = useState(false);
  const [showsProblems, setShowsProblems] = useState(false);
  const formId = useId();

  // Works from the latest draft and not the one of this render, so two changes in one go do not
  // undo each other. The merge is shallow: whoever changes options has to pass them whole.
  const change = (changes: Partial<FieldDraft>) => setDraft((before) => ({ ...before, ...changes }));
  // A field must not collide with its own name, hence its absence here.
  const others = fields.filter(({ id }) => id !== fieldId);
  // the new field is among the others a moment before this panel has gone
  const problems = isSaving ? [] : problemsOf(draft, others, !opened);
  const textOf = useProblemTexts();
  // Gives the first problem in the order of the list that belongs to the asking input. A taken
  // name is told at once, while a missing name or a bad pattern stays quiet until a save has been
  // tried, so that nobody is scolded for a form not yet filled in.
  const problem = (...ofThis: FieldDraftProblem[]) => {
    const found = problems.find((one) => ofThis.includes(one));
    return found && (showsProblems || found === "nameTaken") ? textOf[found] : undefined;
  };

  // The callback reads conversion before its declaration seems complete, which works because it
  // runs later, once the conversion has ended.
  const conversion = useFieldConversion({
    onSuccess: (result) => {
      toast.success(t("fieldSettingPanel.updateSuccess", "字段已更新"), {
        description: conversion.formatResultParts(result).join(" · "),
      });
      close();
    },
  });

  // Reached from the submit handler of the form. The order of the checks matters: a save under way
  // is ignored, then problems are shown, and then the field is looked up again, all before
  // something is written.
  const save = async () => {
    if (isSaving) return;
    if (problems.length > 0) return setShowsProblems(true);
    // The field as the table has it at this moment, to be compared with the one in opened. It is
    // missing if the field was deleted meanwhile.
    const now = fields.find(({ id }) => id === fieldId);
    const failed = opened
      ? t("fieldSettingPanel.updateFailed", "更新字段失败")
      : t("fieldSettingPanel.createFailed", "创建字段失败");
    // it would come back as a new one
    if (opened && !now)
      return void toast.error(failed, { description: t("fieldSettingPanel.fieldGone", "该字段已被删除") });

    // Holds just what this person changed. If they wrote a description while someone else renamed
    // the field, the description alone is sent and the new name stays.
    const changes = opened && now ? changedSettings(draft, opened, now) : undefined;
    // somebody else may have given it another type, which concerns only what belongs to a type
    if (now && changes?.options && draft.type !== now.field_type)
      return conversion.startPreview(now, draft.type, changes);
    // Also silences the problems, see above, and makes a second submit return early.
    setIsSaving(true);
    try {
      // An existing field that is gone has already returned, so the other branch serves new fields
      // alone.
      if (now && changes) {
        await updateField(session, now.id, changes);
        toast.success(t("fieldSettingPanel.updateSuccess", "字段已更新"));
      } else {
        // False unless the field is inserted beside another one, and spreading false adds no keys.
        const place = request.operator === "insert" && {
          reference_field_id: request.referenceFieldId,
          insert_position: request.insertPosition,
        };
        // An empty name is allowed for a new field: it takes the name of its type, which freeName
        // fits to the names already there.
        const name = draft.name.trim() || freeName(names[offeredType(draft.type)], others);
        await addField(surface, { name, ...settingsOf(draft), ...place, field_type: draft.type });
      }
      // isSaving stays true from here on, which keeps the new field's own name from being reported
      // as taken before the panel is gone.
      close();
    } catch (error) {
      toast.error(failureText(error, failed));
      // The panel and its draft stay after a failure, so the person can try again without typing
      // anything anew.
      setIsSaving(false);
    }
  };

  const title = opened
    ? t("contextMenu.editFieldConfig", "编辑字段")
    : t("contextMenu.createField", "新建字段");
  // A comparison of identity: the draft starts as the same object as begun, and a first edit
  // replaces it. Typing a letter and deleting it therefore still counts as a change, and a click
  // outside then leaves the panel open.
  const isChanged = draft !== begun;
  // Less strict than isChanged: a draft in which nothing but the name differs does not call for
  // the question.
  const unsaved = useUnsavedQuestion(() => isMoreThanNamed(begun, draft), close);
  // There is no element to hang the popover on, so this object answers with a rectangle of no size
  // at the pressed point.
  const anchor = { current: { getBoundingClientRect: () => rectAt(at) } };
  return (
    <>
      <Popover
        // it would lie over what is asked
        open={!conversion.previewOpen && !unsaved.isAsking}
        onOpenChange={(isOpen) => !isOpen && !conversion.previewOpen && unsaved.leave()}
      >
        <PopoverAnchor virtualRef={anchor} />
        <PopoverContent
          aria-label={title}
          className="flex w-84 flex-col overflow-hidden p-0"
          // what was written there goes only by a word of the person
          onInteractOutside={(event) => isChanged && event.preventDefault()}
        >
          <form
            id={formId}
            className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-3"
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load a page. The submit
              // button lies outside the form, below the scrolling part, and is tied to it by
              // formId.
              event.preventDefault();
              void save();
            }}
          >
            <Field
              label={t("contextMenu.fieldNamePlaceholder", "字段名称")}
              error={problem("nameMissing", "nameTaken")}
            >
              <Input
                value={draft.name}
                maxLength={100}
                placeholder={names[offeredType(draft.type)]}
                onChange={({ target }) => change({ name: target.value })}
              />
            </Field>
            <Field
              label={t("fieldSettingPanel.fieldType", "字段类型")}
              hint={
                opened && !mayConvert(opened)
                  ? t("fieldSettingPanel.typeFixed", "此类型的字段不能转换")
                  : undefined
              }
            >
              <FieldTypePicker
                value={draft.type}
                disabled={opened !== undefined && !mayConvert(opened)}
                isPrimary={opened?.is_primary ?? false}
                currentFieldType={opened?.field_type}
                isOptionDisabled={(type) =>
                  opened !== undefined &&
                  type !== offeredType(opened.field_type) &&
                  !isConvertible(opened, type)
                }
                onChange={(type) => {
                  // Picking the type that is already shown must not pass through withType, which
                  // could drop settings.
                  if (type === offeredType(draft.type)) return;
                  // back to what it was, with all that was set for it
                  const isBack = opened && type === offeredType(opened.field_type);
                  // Going from select to number and back to select brings back the choices as they
                  // were on opening, and the default and rules with them. Edits made to them in
                  // between are lost, while name, description and roles stay as drafted.
                  const { options, defaultValue, rules } = begun;
                  setDraft(
                    isBack
                      ? { ...draft, type: opened.field_type, options, defaultValue, rules }
                      : withType(draft, type),
                  );
                }}
              />
            </Field>
            <TypeSettings draft={draft} isNew={!opened} problem={problem} onChange={change} />
            <SectionPanel
              title={t("fieldSettingPanel.more", "更多设置")}
              defaultCollapsed
              storageKey="table-field-more"
            >
              <div className="flex flex-col gap-3 pt-1">
                <Field label={t("fieldSettingPanel.description", "字段说明")}>
                  <Textarea
                    autoGrow
                    rows={2}
                    maxLength={500}
                    placeholder={t("contextMenu.descriptionPlaceholderOptional", "添加字段说明（可选）")}
                    value={draft.description}
                    onChange={({ target }) => change({ description: target.value })}
                  />
                </Field>
                {takesDefault(draft.type) && (
                  <DefaultValueSettings
                    key={draft.type}
                    draft={draft}
                    problem={problem("default")}
                    onChange={(defaultValue) => change({ defaultValue })}
                  />
                )}
                {rulesFor(draft) && (
                  <RuleSettings
                    kind={rulesFor(draft)!}
                    rules={draft.rules}
                    patternProblem={problem("pattern")}
                    onChange={(rules) => change({ rules })}
                  />
                )}
                {!opened?.is_primary && (
                  <VisibilityChoice roles={draft.roles} onChange={(roles) => change({ roles })} />
                )}
              </div>
            </SectionPanel>
          </form>
          <div className="flex shrink-0 justify-end gap-2 border-t border-line px-3 py-2">
            <Button variant="ghost" onClick={close}>
              {t("common:cancel", "取消")}
            </Button>
            <Button type="submit" form={formId} variant="primary" loading={isSaving}>
              {opened ? t("common:save", "保存") : title}
            </Button>
          </div>
        </PopoverContent>
      </Popover>
      <ConversionPreviewDialog conversion={conversion} />
      {unsaved.question}
    </>
  );
}

/**
 * Compares key by key, by identity. A new name alone gives false; a description changed from "" to
 * "x" gives true. Options replaced by an equal copy also count as changed.
 */
const isMoreThanNamed = (begun: FieldDraft, draft: FieldDraft) =>
  (Object.keys(draft) as (keyof FieldDraft)[]).some((key) => key !== "name" && draft[key] !== begun[key]);

/** Links belong to two tables, and what a record knows of itself nobody can write. */
const mayConvert = (field: TableField) => isConvertible(field, "text");

interface TypeSettingsProps {
  draft: FieldDraft;
  isNew: boolean;
  /**
   * Takes the problems an input is responsible for and gives the text to show, or undefined while
   * there is nothing to tell.
   */
  problem: (...problems: FieldDraftProblem[]) => string | undefined;
  onChange: (changes: Partial<FieldDraft>) => void;
}

/** Settings that only fields of this type have. */
function TypeSettings({ draft: { type, options }, isNew, problem, onChange }: TypeSettingsProps) {
  const { t } = useTranslation("field");
  // Counts the fields of the table that have a list of choices, whichever type they are, and
  // passes the number on to the choice editor.
  const fieldsBefore = useTable((state) => state.fields.filter(({ options }) => options.choices).length);
  // Spreads the present options first, because the draft's options are replaced as a whole and the
  // settings not touched here would vanish.
  const set = (changes: Partial<FieldDraft["options"]>) => onChange({ options: { ...options, ...changes } });
  if (takesChoices(type))
    return (
      <div>
        <ChoiceListEditor
          choices={options.choices ?? []}
          onChange={(choices) => set({ choices })}
          fieldsBefore={fieldsBefore}
        />
        <p aria-live="polite" className="text-sm text-danger">
          {problem("sameChoices")}
        </p>
      </div>
    );
  // Types with choices have returned above, so they have no case here.
  switch (type) {
    case "date":
    case "created_time":
    case "last_modified_time":
      // Fields filled in by the system start out with a time, "HH:mm", as long as no formatting
      // was set, while a date starts from the general defaults. This affects what is shown; the
      // draft gets a formatting once the person picks something.
      return (
        <DateTimeFormatSettings
          formatting={options.formatting ?? (type === "date" ? undefined : { time: "HH:mm" })}
          onChange={(formatting) => set({ formatting })}
        />
      );
    case "user":
      return (
        <Checkbox checked={options.multiple === true} onCheckedChange={(multiple) => set({ multiple })}>
          {t("contextMenu.severalPeople", "可选择多人")}
        </Checkbox>
      );
    case "number":
      // Grouping counts as on unless it is exactly false, so a field that has no such setting
      // shows separators. Decimals are stored as a number, 2 or 0, and any number but 0 shows as
      // ticked.
      return (
        <>
          <Checkbox checked={options.grouping !== false} onCheckedChange={(grouping) => set({ grouping })}>
            {t("fieldSettingPanel.grouping", "显示千位分隔符")}
          </Checkbox>
          <Checkbox
            checked={Boolean(options.decimals)}
            onCheckedChange={(isOn) => set({ decimals: isOn ? 2 : 0 })}
          >
            {t("fieldSettingPanel.twoDecimals", "始终显示两位小数")}
          </Checkbox>
        </>
      );
    case "currency":
      return (
        <Field label={t("fieldSettingPanel.currency", "货币符号")}>
          <Input
            value={options.currency ?? ""}
            maxLength={10}
            placeholder="€"
            onChange={({ target }) => set({ currency: target.value })}
          />
        </Field>
      );
    case "rating":
      // Without a setting the highest score shows as 5. Fractions are rounded before they are
      // stored, so 4.6 becomes 5.
      return (
        <Field label={t("fieldSettingPanel.maxRating", "最高分")}>
          <NumberField
            min={1}
            max={10}
            value={Number(options["max"] ?? 5)}
            onChange={(max) => set({ max: Math.round(max) })}
          />
        </Field>
      );
    case "link":
      // Bypasses set: what LinkSettings hands back replaces the options entirely, so it has to
      // include whatever should remain.
      return (
        <LinkSettings
          options={options}
          isNew={isNew}
          problem={problem("tableMissing")}
          onChange={(next) => onChange({ options: next })}
        />
      );
    case "text":
    case "long_text":
    case "percent":
    case "checkbox":
    case "url":
    case "email":
    case "phone":
    case "attachment":
    case "created_by":
    case "last_modified_by":
      return null;
  }
}

/**
 * The roles written for each choice. An empty list means no restriction, which is why "all" has no
 * roles in it.
 */
const SEEN_BY = {
  all: [],
  editors: ["editor", "manager"],
  managers: ["manager"],
} as const satisfies Record<string, readonly ResourceRole[]>;

interface VisibilityChoiceProps {
  roles: readonly ResourceRole[];
  onChange: (roles: readonly ResourceRole[]) => void;
}

function VisibilityChoice({ roles, onChange }: VisibilityChoiceProps) {
  const { t } = useTranslation("field");
  // Reads a list of roles back into one of the three choices, from the widest to the narrowest.
  // ["editor", "manager"] has to be caught by the editor check, as it also contains the manager. A
  // list with viewer in it counts as "all", and it is rewritten as [] only if the person chooses
  // that entry.
  const chosen =
    roles.length === 0 || roles.includes("viewer")
      ? "all"
      : roles.includes("editor")
        ? "editors"
        : "managers";
  return (
    <Field label={t("fieldSettingPanel.visibleTo", "谁能看到此字段")}>
      <Select
        value={chosen}
        onValueChange={(next) => onChange(SEEN_BY[next])}
        options={[
          { value: "all", label: t("fieldSettingPanel.visibleToAll", "所有能查看表格的人") },
          { value: "editors", label: t("fieldSettingPanel.visibleToEditors", "可编辑者和管理者") },
          { value: "managers", label: t("fieldSettingPanel.visibleToManagers", "仅管理者") },
        ]}
      />
    </Field>
  );
}

/**
 * Keyed by the problem type, so a new kind of problem does not compile until it has a text here.
 */
function useProblemTexts(): Record<FieldDraftProblem, string> {
  const { t } = useTranslation("field");
  return {
    nameMissing: t("fieldSettingPanel.nameMissing", "请输入字段名称"),
    nameTaken: t("fieldSettingPanel.nameTaken", "已有同名字段"),
    sameChoices: t("fieldSettingPanel.sameChoices", "选项名称不能重复"),
    tableMissing: t("lookup.selectForeignTable", "选择目标表格"),
    pattern: t("fieldSettingPanel.badPattern", "此表达式无效"),
    default: t("fieldSettingPanel.badDefault", "此字段不能保存该值"),
  };
}

/** The place for the panel: below what was pressed, else in the middle of the upper part. */
const rectAt = (at: Point | undefined) => new DOMRect(at?.x ?? window.innerWidth / 2, at?.y ?? 120, 0, 0);
