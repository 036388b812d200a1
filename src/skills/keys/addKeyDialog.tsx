/*
 * Collects a service, a name and a key from the person and stores them as one API key. The inputs
 * live in local state, and isReady is derived from them on each render to decide whether saving is
 * possible. Saving goes through addApiKey, which also refreshes the cached list, so the caller
 * only has to close the dialog. A failure leaves the dialog open with what was typed.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { addApiKey } from "./apiKeys.ts";
import { KEY_SERVICES, serviceDisplayName } from "./services.ts";

/**
 * Stands for a service that isn't in KEY_SERVICES. While it is chosen, the name is required and
 * has no placeholder.
 */
const OTHER = "";

/** One key, for a service that the list knows or any other. */
export function AddKeyDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation("settings");
  const [service, setService] = useState<string>(KEY_SERVICES[0].id);
  const [name, setName] = useState("");
  const [key, setKey] = useState("");
  const [isSaving, setIsSaving] = useState(false);
  // Spaces alone count as nothing. A listed service may go without a name because save fills in
  // its display name.
  const isReady = key.trim() !== "" && (service !== OTHER || name.trim() !== "");

  const save = async () => {
    // Enter in the key field calls save directly, past the button and its disabled state, so
    // readiness is checked here too.
    if (!isReady) return;
    setIsSaving(true);
    try {
      // With "openai" chosen and the name left blank, this sends the name "OpenAI" and the service
      // "openai".
      await addApiKey({
        name: name.trim() || serviceDisplayName(service),
        service: service || name.trim(),
        key: key.trim(),
      });
      onClose();
    } catch (error) {
      toast.error(failureText(error, t("credentialVault.addFailed", "密钥保存失败")));
      // Only a failure gives the buttons back; after success the dialog is closed.
      setIsSaving(false);
    }
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isSaving && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t("credentialVault.aiSync.title", "添加 AI 服务密钥")}</DialogTitle>
        </DialogHeader>
        <Field label={t("credentialVault.service", "服务")}>
          <Select
            value={service}
            onValueChange={setService}
            options={[
              ...KEY_SERVICES.map(({ id, name: label }) => ({ value: id as string, label })),
              { value: OTHER, label: t("credentialVault.otherService", "其他服务") },
            ]}
          />
        </Field>
        <Field label={t("credentialVault.name", "名称")} required={service === OTHER}>
          <Input
            value={name}
            maxLength={100}
            placeholder={service === OTHER ? undefined : serviceDisplayName(service)}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
        <Field label={t("credentialVault.serviceKeys.fields.apiKey.label", "API Key")} required>
          <Input
            type="password"
            autoComplete="off"
            spellCheck={false}
            value={key}
            placeholder={t("credentialVault.serviceKeys.fields.apiKey.placeholder", "输入 API Key")}
            onChange={(event) => setKey(event.target.value)}
            onEnter={() => void save()}
          />
        </Field>
        <DialogFooter>
          <Button disabled={isSaving} onClick={onClose}>
            {t("credentialVault.serviceKeys.cancel", "取消")}
          </Button>
          <Button variant="primary" loading={isSaving} disabled={!isReady} onClick={() => void save()}>
            {t("credentialVault.toolbar.sync", "添加")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
