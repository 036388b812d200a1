/*
 * Edits a draft of one view and saves what differs from the view as it was given. Choosing another
 * type runs completeConfig over the draft, so that the fields this type needs are filled in where
 * the table has them, and settingsOf then decides which controls are drawn. Each control reports
 * its own key alone, and the editor merges it into the draft's config. Saving is barred while the
 * name is blank or missingSetting still finds a gap.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableView, ViewConfig } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { changeView } from "#src/tables/data/views.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { DialogFooter, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";
import { VIEW_TYPES } from "#protocol/tables/model.ts";
import { completeConfig, fieldsFor, missingSetting, settingsOf, type ViewSetting } from "./viewSettings.ts";

/** Name, type and what that type needs. The query and the visible fields are changed above the view itself. */
export function ViewEditor({ view, onClose }: { view: TableView; onClose: () => void }) {
  const { t } = useTranslation("view");
  const { session } = useTableSurface();
  // Changes nothing about what is saved; it only shows the note that changes made here reach
  // everybody.
  const isPersonal = useSurface(({ viewId, personal }) => viewId === view.id && personal !== null);
  const fields = useTable((state) => state.fields);
  // The view is only the starting value: a later render with another view object does not reset
  // what has been typed.
  const [edited, setEdited] =
    useState<Pick<TableView, "name" | "description" | "view_type" | "config">>(view);
  const [isSaving, setIsSaving] = useState(false);
  const { name, description, view_type: type, config } = edited;
  // Builds on the draft of this render, so of two calls in one event the second would undo the
  // first. That is why a new type and its completed config go into one call.
  const change = (changes: Partial<typeof edited>) => setEdited({ ...edited, ...changes });

  const save = async () => {
    setIsSaving(true);
    try {
      // The callback works on the config as it is at the time of writing. If a person changes
      // date_field while someone else sets title_field, changesOf yields date_field alone, and the
      // other's title_field stays. Name, description and type are sent only when they differ from
      // the view.
      await changeView(session, view.id, (latest) => ({
        ...(name !== view.name && { name: name.trim() }),
        ...(description !== view.description && { description: description.trim() }),
        ...(type !== view.view_type && { view_type: type }),
        config: { ...latest.config, ...changesOf(view.config, config) },
      }));
      // Reached only when the change went through; after a failure the dialog stays open with the
      // draft, so that it can be saved again.
      onClose();
    } catch (error) {
      const title = t("switcher.saveFailedTitle", "保存视图失败");
      toast.error(title, {
        description: failureText(error, t("switcher.saveFailedDesc", "无法保存视图配置，请稍后重试。")),
      });
    } finally {
      // Runs after success and failure alike, as the button would otherwise go on loading after an
      // error.
      setIsSaving(false);
    }
  };

  return (
    <WritingDialog
      onClose={onClose}
      isWritten={description !== view.description}
      isBusy={isSaving}
      aria-describedby={undefined}
    >
      <DialogHeader>
        <DialogTitle>{t("editor.titleEdit", "编辑视图")}</DialogTitle>
      </DialogHeader>
      <DialogScrollBody className="flex flex-col gap-4">
        {isPersonal && <p className="text-muted">{t("editor.forEverybody", "这里的更改对所有人生效")}</p>}
        <Field label={t("editor.fields.nameLabel", "视图名称")}>
          <Input
            value={name}
            maxLength={200}
            placeholder={t("editor.fields.namePlaceholder", "输入视图名称")}
            onChange={(event) => change({ name: event.target.value })}
          />
        </Field>
        <Field label={t("editor.fields.typeLabel", "视图类型")}>
          <Select
            value={type}
            onValueChange={(next) =>
              change({ view_type: next, config: completeConfig(next, config, fields) })
            }
            options={VIEW_TYPES.map((value) => ({
              value,
              label: t(`types.${value}`),
              icon: <ViewTypeIcon type={value} />,
            }))}
          />
        </Field>
        {settingsOf(type).map((setting) => (
          <SettingControl
            key={setting.key}
            setting={setting}
            config={config}
            onChange={(changed) => change({ config: { ...config, ...changed } })}
          />
        ))}
        <Field label={t("editor.fields.descriptionLabel", "说明")}>
          <Textarea
            value={description}
            placeholder={t("editor.fields.descriptionPlaceholder", "这个视图用来做什么？（可选）")}
            onChange={(event) => change({ description: event.target.value })}
          />
        </Field>
      </DialogScrollBody>
      <DialogFooter>
        <Button onClick={onClose}>{t("common:cancel", "取消")}</Button>
        <Button
          variant="primary"
          loading={isSaving}
          disabled={!name.trim() || missingSetting(edited, fields) !== undefined}
          onClick={() => void save()}
        >
          {t("editor.actions.save", "保存")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}

/** The settings that a person has changed, as others may have changed the rest meanwhile. */
const changesOf = (before: ViewConfig, after: ViewConfig): ViewConfig =>
  Object.fromEntries(Object.entries(after).filter(([key, value]) => value !== before[key]));

interface SettingControlProps {
  setting: ViewSetting;
  config: ViewConfig;
  /**
   * Gets an object with the changed key alone, not the whole config; the editor lays it over the
   * rest.
   */
  onChange: (changed: ViewConfig) => void;
}

/**
 * Draws the control that fits the setting's kind. The first two kinds return early, so what
 * follows can rely on a setting of kind "field".
 */
function SettingControl({ setting, config, onChange }: SettingControlProps) {
  const { t } = useTranslation();
  const fields = useTable((state) => state.fields);
  const { key } = setting;
  // A config can hold anything under a key, or nothing, so each branch checks the value before it
  // uses it.
  const value = config[key];
  if (setting.kind === "switch")
    return (
      <Checkbox checked={value === true} onCheckedChange={(isOn) => onChange({ [key]: isOn })}>
        {t(setting.label)}
      </Checkbox>
    );
  // A choice that was never made shows its initial value without writing it to the config: a
  // gallery without card_size shows "medium".
  if (setting.kind === "choice")
    return (
      <Field label={t(setting.label)}>
        <Select
          value={typeof value === "string" ? value : setting.initial}
          onValueChange={(next) => onChange({ [key]: next })}
          options={setting.values.map((one) => ({ value: one.value, label: t(one.label) }))}
        />
      </Field>
    );
  const able = fieldsFor(setting, fields);
  // An id whose field is gone, or no longer of a type that the setting takes, counts as nothing
  // chosen, so the select never holds a value that is missing among its options.
  const chosen = able.find(({ id }) => id === value)?.id;
  // Choosing no field is stored as null rather than removed. completeConfig fills an optional
  // setting only where it is undefined, so a cover that somebody has turned off does not come back
  // when the type is changed.
  return (
    <Field label={t(setting.label)} hint={able.length === 0 && setting.hint && t(setting.hint)}>
      <Select
        value={chosen ?? (setting.none && "")}
        placeholder={t(setting.placeholder)}
        disabled={able.length === 0}
        onValueChange={(next) => onChange({ [key]: next || null })}
        options={[
          ...(setting.none ? [{ value: "", label: t(setting.none) }] : []),
          ...able.map(({ id, name, field_type }) => ({
            value: id,
            label: name,
            icon: <FieldTypeIcon type={field_type} />,
          })),
        ]}
      />
    </Field>
  );
}
