/*
 * Edits what a skill's scripts get: a key for its primary variable and plain values for the other
 * variables it requires. The key part is handed to EnvCredentialPicker, while all state stays here
 * until saving. Saving has a fixed order: a typed key is stored first, because the skill's
 * configuration refers to it by id, then the configuration is sent, then the skills are refreshed
 * and the dialog closes.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type SkillConfig, type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { refreshSkills } from "../catalog/keys.ts";
import { getSkillDisplayName, skillKeyOf } from "../catalog/records.ts";
import { addApiKey, useFittingKeys } from "./apiKeys.ts";
import { type CredentialMode, EnvCredentialPicker } from "./envCredentialPicker.tsx";
import { envKeyToServiceName, serviceDisplayName } from "./services.ts";

interface SkillConfigDialogProps {
  skill: SkillRecord;
  organizationId: string;
  /**
   * Undefined when nothing has been configured yet. It only gives the starting state, so a config
   * that changes while the dialog is open doesn't overwrite what was typed.
   */
  config: SkillConfig | undefined;
  onClose: () => void;
  /** The person goes elsewhere, and what lies below the dialog closes, too. */
  onLeave: () => void;
}

/** The keys and values that the skill's scripts get. */
export function SkillConfigDialog({
  skill,
  organizationId,
  config,
  onClose,
  onLeave,
}: SkillConfigDialogProps) {
  const { t } = useTranslation("context");
  const { primary_env: primaryEnv, requires } = skill;
  // The primary variable has the picker, so it is left out here and doesn't get a second field.
  const others = (requires?.env ?? []).filter((name) => name !== primaryEnv);
  const [chosenMode, setMode] = useState<CredentialMode>();
  // False while the keys load, since undefined is not 0; only a loaded, empty list counts.
  const hasNoKey = useFittingKeys(primaryEnv)?.length === 0;
  // The person's own choice wins. Until then it is "existing" while loading, and turns to "manual"
  // once it's known that no key fits.
  const mode = chosenMode ?? (hasNoKey ? "manual" : "existing");
  const [credentialId, setCredentialId] = useState(config?.credential_id ?? null);
  const [manualKey, setManualKey] = useState("");
  // as it was shown, a value stays what it is
  const [begun] = useState<Record<string, string>>(config?.env ?? {});
  // Starts as the same object as begun, including entries that have no field here, so those are
  // sent back as well.
  const [values, setValues] = useState(begun);
  const [isSaving, setIsSaving] = useState(false);

  const save = async () => {
    setIsSaving(true);
    try {
      // Text left in the manual field is ignored once the mode is "existing". A blank manual key
      // adds nothing, and the credential selected before is kept.
      const key = mode === "manual" && primaryEnv ? manualKey.trim() : "";
      // OPENAI_API_KEY becomes "openai", shown as "OpenAI"; a variable that isn't listed is itself
      // the service and the name.
      const service = envKeyToServiceName(primaryEnv) ?? primaryEnv ?? "";
      const added = key && (await addApiKey({ name: serviceDisplayName(service), service, key }));
      if (added) {
        // whatever fails from here on, it isn't stored a second time
        setCredentialId(added.id);
        // The picker then shows the stored key as the selected one if the dialog stays open after
        // a failure.
        setMode("existing");
      }
      const skillKey = skillKeyOf(skill);
      // The id is taken from added because credentialId still holds the value of the render that
      // save began in; the setter above only shows in the next one.
      await apiService.call(SKILLS.CONFIG_UPDATE(skillKey), {
        method: "PATCH",
        body: {
          organization_id: organizationId,
          skill_canonical_key: skillKey,
          env: values,
          credential_id: added ? added.id : credentialId,
        },
      });
      // Awaited inside the try, so the dialog stays busy until the skills are refreshed.
      await refreshSkills();
      onClose();
    } catch (error) {
      toast.error(failureText(error, t("skills.configFailed", "设置保存失败")));
      setIsSaving(false);
    }
  };

  // Values are compared by identity: each edit makes a new object, so a field that was changed and
  // changed back still counts as written.
  return (
    <WritingDialog onClose={onClose} isWritten={manualKey !== "" || values !== begun} isBusy={isSaving}>
      <DialogHeader>
        <DialogTitle>{getSkillDisplayName(skill)}</DialogTitle>
        <DialogDescription>
          {t("skills.configHint", "只有这个 Skill 的脚本会得到这些值，且使用前会先问你。")}
        </DialogDescription>
      </DialogHeader>
      {primaryEnv && (
        <EnvCredentialPicker
          primaryEnv={primaryEnv}
          mode={mode}
          onModeChange={setMode}
          selectedCredentialId={credentialId}
          onSelectedCredentialIdChange={setCredentialId}
          manualKey={manualKey}
          onManualKeyChange={setManualKey}
          onLeave={() => {
            // This dialog closes first, then whatever the parent has below it.
            onClose();
            onLeave();
          }}
        />
      )}
      {others.map((name) => (
        <Field key={name} label={<code className="font-mono">{name}</code>}>
          <Input
            type={values[name] === config?.env?.[name] ? "text" : "password"}
            autoComplete="off"
            spellCheck={false}
            value={values[name] ?? ""}
            onChange={(event) => setValues({ ...values, [name]: event.target.value })}
          />
        </Field>
      ))}
      <DialogFooter>
        <Button disabled={isSaving} onClick={onClose}>
          {t("skills.categoryDialog.cancel", "取消")}
        </Button>
        <Button variant="primary" loading={isSaving} onClick={() => void save()}>
          {t("skills.categoryDialog.save", "保存")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
