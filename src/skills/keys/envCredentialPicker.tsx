/*
 * Lets the person pick a stored key for a skill's variable or type a new one. It is controlled:
 * mode, selected id and typed key all come in as props and go back through callbacks, and nothing
 * is saved here. The stored keys come from useFittingKeys, and depending on them the "existing"
 * mode shows a spinner, a select or a hint that leads to the page where keys are added.
 */
import { useTranslation } from "react-i18next";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Select } from "#src/ui/select.tsx";
import { useFittingKeys } from "./apiKeys.ts";
import { credentialOptionLabel, envKeyToServiceName, serviceDisplayName } from "./services.ts";

/**
 * With "existing" the id of a stored key counts, with "manual" the typed text. The parent keeps
 * both, so switching back and forth loses neither.
 */
export type CredentialMode = "existing" | "manual";

interface EnvCredentialPickerProps {
  /**
   * The name of the environment variable, such as OPENAI_API_KEY. It is shown in the legend and
   * decides which keys fit.
   */
  primaryEnv: string;
  mode: CredentialMode;
  onModeChange: (mode: CredentialMode) => void;
  /**
   * Null while nothing is chosen; the select then gets undefined and shows its placeholder.
   */
  selectedCredentialId: string | null;
  onSelectedCredentialIdChange: (id: string) => void;
  /**
   * Exactly as typed, with any spaces around it. Trimming is left to the parent.
   */
  manualKey: string;
  onManualKeyChange: (key: string) => void;
  /** The person goes where keys are kept. */
  onLeave: () => void;
}

/** The key for a skill: one that the person has, or a new one. Whoever shows it stores what was chosen. */
export function EnvCredentialPicker({
  primaryEnv,
  mode,
  onModeChange,
  selectedCredentialId,
  onSelectedCredentialIdChange,
  manualKey,
  onManualKeyChange,
  onLeave,
}: EnvCredentialPickerProps) {
  const { t } = useTranslation("context");
  // Undefined for a variable that KEY_SERVICES doesn't list. Here it only chooses between the two
  // texts for an empty list.
  const service = envKeyToServiceName(primaryEnv);
  // OPENAI_API_KEY gives only the entries whose service_name is "openai". A variable that isn't
  // listed can't be matched to a service, so every stored key is offered. Undefined until the keys
  // have loaded, which is different from an empty list.
  const keys = useFittingKeys(primaryEnv);
  const addInVault = () => {
    // Leaving comes first, so that the parent can close its dialogs before the settings route
    // changes.
    onLeave();
    // Read through getState because this only acts on a click; the component needs no subscription
    // to the store.
    useSettingsSpaceStore.getState().setRoute({ category: "profile", section: "credentials-ai" });
  };
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className="mb-2 font-semibold">
        {t("skills.configApiKey", "API Key")}{" "}
        <code className="font-mono text-sm font-normal text-muted">({primaryEnv})</code>
      </legend>
      <RadioGroup<CredentialMode>
        aria-label={t("skills.configApiKey", "API Key")}
        value={mode}
        onValueChange={onModeChange}
        options={[
          { value: "existing", label: t("skills.credentialUseExisting", "使用已有密钥") },
          { value: "manual", label: t("skills.credentialUseManual", "手动输入新密钥") },
        ]}
      />
      {mode === "manual" ? (
        <Input
          type="password"
          autoComplete="off"
          spellCheck={false}
          data-1p-ignore=""
          data-lpignore="true"
          aria-label={t("skills.configApiKeyPlaceholder", "输入 API Key")}
          placeholder={t("skills.configApiKeyPlaceholder", "输入 API Key")}
          value={manualKey}
          onChange={(event) => onManualKeyChange(event.target.value)}
        />
      ) : !keys ? (
        <span className="flex items-center gap-2 text-muted">
          <Spinner size={14} /> {t("skills.credentialLoading", "加载中...")}
        </span>
      ) : keys.length > 0 ? (
        <Select
          aria-label={t("skills.credentialPickerPlaceholder", "选择一个密钥")}
          placeholder={t("skills.credentialPickerPlaceholder", "选择一个密钥")}
          value={selectedCredentialId ?? undefined}
          onValueChange={onSelectedCredentialIdChange}
          options={keys.map((key) => ({ value: key.id, label: credentialOptionLabel(key) }))}
        />
      ) : (
        <p className="text-muted">
          {service
            ? t("skills.credentialEmptyForService", { service: serviceDisplayName(service) })
            : t("skills.credentialEmptyAll", "还没有可用 API Key")}{" "}
          <Button variant="link" onClick={addInVault}>
            {t("skills.credentialAddInVault", "去添加")}
          </Button>
        </p>
      )}
      <p className="text-sm text-muted">
        {t(
          "skills.credentialSharedHint",
          "密钥会加密保存，并可被配置了凭据的 Agent 复用。手动输入的密钥也会自动加入，避免重复配置。",
        )}
      </p>
    </fieldset>
  );
}
