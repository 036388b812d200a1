/*
 * Holds two forms that write to the space record: one for its name and description, one for its
 * rules. Both compare the typed text with the stored text to know whether there is something to
 * save, and send the stored text along as before. Next to the fields they show what useTyped
 * reports as newer. The typed text is dropped after the update has succeeded.
 */
import { useTranslation } from "react-i18next";
import { updateSpace } from "#src/spaces/changeSpace.ts";
import { NewerText } from "#src/spaces/newerText.tsx";
import { Button } from "#src/ui/button.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import type { SectionProps } from "./agentSettingsSheet.tsx";
import { SettingsSectionForm } from "./settingsSectionForm.tsx";
import { useTyped } from "#src/shell/useTyped.ts";

/**
 * The fallback text of the name counter spells out 100 itself, so a change here has to be made
 * there too.
 */
const NAME_LENGTH = 100;
const DESCRIPTION_LENGTH = 500;
const RULES_LENGTH = 5_000;

/** What the workspace is called. */
export function ProfileIdentitySection({ space, canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  // A missing description becomes an empty string, so an untouched field does not count as
  // changed.
  const stored = { name: space.name, description: space.description ?? "" };
  const { values, change, forget, newer } = useTyped(`space-profile:${space.id}`, stored);
  const { name, description } = values;
  return (
    <SettingsSectionForm
      dirty={name !== stored.name || description !== stored.description}
      saveDisabled={!canEdit || !name.trim()}
      onSubmit={async () => {
        // Trimming happens on saving, not while typing, so a space between words can be typed
        // normally. "  Docs " is sent as "Docs", and a name of spaces alone never gets here
        // through the button, which stays disabled.
        await updateSpace(space.id, { name: name.trim(), description: description.trim(), before: stored });
        forget();
        return t("memory.saveSuccess", "设置已保存");
      }}
    >
      <Field
        required
        label={t("fields.name", "名称")}
        aside={t("fields.nameHint", { count: name.length, defaultValue: "{{count}}/100 个字符" })}
      >
        <Input
          value={name}
          maxLength={NAME_LENGTH}
          disabled={!canEdit}
          onChange={({ target }) => change({ name: target.value })}
        />
      </Field>
      <NewerText text={newer.name} />
      <Field label={t("fields.description", "描述")}>
        <Textarea
          value={description}
          maxLength={DESCRIPTION_LENGTH}
          disabled={!canEdit}
          placeholder={t("settingsSheet.descriptionPlaceholder", "这里做什么工作")}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      <NewerText text={newer.description} />
    </SettingsSectionForm>
  );
}

/** What agents follow here, whoever they are. */
export function ProfileRulesSection({ space, canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  // Missing rules and empty rules look the same to this form, both as the empty string.
  const stored = space.custom_rules ?? "";
  const { values, change, forget, newer } = useTyped(`space-rules:${space.id}`, { rules: stored });
  const { rules } = values;
  return (
    <SettingsSectionForm
      dirty={rules !== stored}
      saveDisabled={!canEdit}
      onSubmit={async () => {
        // the person has seen what stands there now
        await updateSpace(space.id, { custom_rules: rules.trim(), before: { custom_rules: stored } });
        // The message below still uses the rules of this render, so it tells saved from cleared by
        // what was just sent: text of nothing but spaces is sent as an empty string and reported
        // as cleared. The clear button itself only empties the field; the change is stored on
        // submit.
        forget();
        return rules.trim() ? t("profileRules.saved", "规则已保存") : t("profileRules.cleared", "规则已清除");
      }}
      actions={
        stored.trim() !== "" &&
        canEdit &&
        rules !== "" && (
          <Button variant="ghost" onClick={() => change({ rules: "" })}>
            {t("profileRules.resetToDefault", "清除规则")}
          </Button>
        )
      }
    >
      <Field
        label={t("profileRules.label", "现场规则")}
        hint={t(
          "profileRules.hint",
          "仅在本工作空间生效；与 Agent 人设冲突时，以现场规则为准。下轮对话起生效。",
        )}
      >
        <Textarea
          rows={12}
          value={rules}
          maxLength={RULES_LENGTH}
          disabled={!canEdit}
          placeholder={t(
            "profileRules.placeholder",
            "在这个工作空间里干活时要遵守的约定，例如代码风格、回复语言、目录约定等",
          )}
          onChange={({ target }) => change({ rules: target.value })}
        />
      </Field>
      <NewerText text={newer.rules} />
    </SettingsSectionForm>
  );
}
