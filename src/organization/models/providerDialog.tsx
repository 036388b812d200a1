/*
 * Edits a connected provider in a form that starts from its current values. The fields live in
 * local state until the form is submitted; save then checks the address, sends the changes,
 * reloads the organisation's models and tells the parent, in that order. A failure at any step
 * rejects the promise that FormDialog receives, and the later steps don't run.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { LLM_ORGANIZATION, type ProviderRecord } from "#protocol/api/llm.ts";
import { apiService } from "#src/services/api.ts";
import { inWords } from "#src/services/failureText.ts";
import { Field, Input } from "#src/ui/input.tsx";
import { FormDialog } from "./formDialog.tsx";
import { reloadModels } from "./organizationModels.ts";
import { SecretInput } from "./secretInput.tsx";
import { completeAddress } from "./services.ts";

interface ProviderDialogProps {
  organizationId: string;
  provider: ProviderRecord;
  onClose: () => void;
  onSaved: () => void;
}

/** Name, address and first key of a connected service. */
export function ProviderDialog({ organizationId, provider, onClose, onSaved }: ProviderDialogProps) {
  const { t } = useTranslation("organization");
  // The record only supplies the starting values: a reload that brings a newer one doesn't
  // overwrite what has been typed.
  const [name, setName] = useState(provider.display_name);
  const [baseUrl, setBaseUrl] = useState(provider.base_url);
  // Starts empty because the record is only asked for a preview of the key, which serves as the
  // placeholder. Left empty, it keeps the stored key.
  const [apiKey, setApiKey] = useState("");

  const save = async () => {
    // Completed before the request, so an address that can't be used stops the save with nothing
    // sent.
    const address = completeAddress(baseUrl);
    if (!address) throw new Error(t("llm.providers.validation.baseUrlInvalid"));
    // A name of spaces alone trims to an empty string and is then left out of the body, which
    // keeps the old name.
    const display_name = name.trim();
    const api_key = apiKey.trim();
    await inWords(
      apiService.call(LLM_ORGANIZATION.PROVIDER_DETAIL(organizationId, provider.id), {
        method: "PUT",
        // what is left out keeps its value
        body: { base_url: address, ...(display_name && { display_name }), ...(api_key && { api_key }) },
      }),
      t("llm.errors.updateProviderFailed"),
    );
    // Comes before onSaved so that the parent goes on with the saved provider already reloaded.
    await reloadModels(organizationId);
    onSaved();
  };
  return (
    <FormDialog title={provider.display_name} submitText={t("common:save")} onSubmit={save} onClose={onClose}>
      <Field
        label={t("llm.connect.apiKey")}
        hint={provider.key_count > 0 && t("llm.providers.keepKey", "留空则保留当前密钥。")}
      >
        <SecretInput
          value={apiKey}
          placeholder={provider.api_key_preview ?? undefined}
          onChange={(event) => setApiKey(event.target.value)}
        />
      </Field>
      <Field label={t("llm.connect.name")}>
        <Input value={name} maxLength={100} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field label={t("llm.connect.address")}>
        <Input
          value={baseUrl}
          inputMode="url"
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => setBaseUrl(event.target.value)}
        />
      </Field>
    </FormDialog>
  );
}
