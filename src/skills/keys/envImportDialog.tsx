/*
 * Takes pasted .env text, shows the keys recognized in it and stores the ticked ones. Both the
 * found and the chosen keys are computed from the text and the unticked names on each render, so
 * they can't fall out of step with the text. Each chosen key is a request of its own through
 * addApiKey, and the outcomes are counted to tell full, partial and no success apart.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Textarea } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { addApiKey } from "./apiKeys.ts";
import { findKeysInEnv } from "./envText.ts";
import { serviceDisplayName } from "./services.ts";

const log = createLogger("ApiKeys");

/** Several keys at once, out of a file that programs read them from. */
export function EnvImportDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation("settings");
  const [text, setText] = useState("");
  // The variables that the person has unticked. Keeping these instead of the ticked ones means
  // that newly found keys start ticked, and a name stays unticked while the text is edited.
  const [left, setLeft] = useState<readonly string[]>([]);
  const [isSaving, setIsSaving] = useState(false);
  // Each variable occurs once, because a later line with the same name replaces the earlier value.
  // That makes it fit to be the checkbox's key and the entry in left.
  const found = findKeysInEnv(text);
  // With OPENAI_API_KEY, FOO_TOKEN and PORT in the text, two are found, as PORT doesn't end like a
  // key. Unticking FOO_TOKEN leaves one chosen.
  const chosen = found.filter(({ variable }) => !left.includes(variable));

  const add = async () => {
    setIsSaving(true);
    // The requests run side by side, and allSettled waits for all of them, so one refusal neither
    // stops the others nor throws here. A variable that isn't listed serves as both service and
    // name.
    const results = await Promise.allSettled(
      chosen.map(({ service, key }) => addApiKey({ name: serviceDisplayName(service), service, key })),
    );
    const failed = results.filter(({ status }) => status === "rejected").length;
    const ok = results.length - failed;
    // Only the number is logged, neither the variables nor their values.
    if (failed > 0) log.warn(`${failed} keys were not added`);
    // The button is disabled while nothing is chosen, so zero successes means that every request
    // failed. The dialog then stays open with its text for another try.
    if (ok === 0) {
      toast.error(t("credentialVault.envImport.failedAll", "导入失败"));
      return setIsSaving(false);
    }
    // Of three chosen keys with one refused, ok is 2 and failed is 1. The dialog closes after this
    // warning too.
    if (failed > 0) toast.warning(t("credentialVault.envImport.successPartial", { ok, failed }));
    else toast.success(t("credentialVault.envImport.successAll", { count: ok }));
    return onClose();
  };
  return (
    <WritingDialog onClose={onClose} isWritten={text.trim() !== ""} isBusy={isSaving}>
      <DialogHeader>
        <DialogTitle>{t("credentialVault.envImport.title", "从 .env 粘贴导入")}</DialogTitle>
        <DialogDescription>
          {t(
            "credentialVault.envImport.description",
            "把你的 .env 文件内容粘贴进来，Norvane 会自动识别常见 AI 服务（OpenAI / Anthropic / Serper / SendGrid 等）",
          )}
        </DialogDescription>
      </DialogHeader>
      <Field label={t("credentialVault.envImport.textLabel", ".env 内容")}>
        <Textarea
          rows={6}
          spellCheck={false}
          autoComplete="off"
          className="font-mono"
          value={text}
          placeholder="OPENAI_API_KEY=…"
          onChange={(event) => setText(event.target.value)}
        />
      </Field>
      {found.length > 0 && (
        <fieldset className="flex flex-col gap-1.5">
          <legend className="mb-1.5 text-sm text-muted">
            {t("credentialVault.envImport.recognized", { count: found.length })}
          </legend>
          {found.map(({ variable }) => (
            <Checkbox
              key={variable}
              checked={!left.includes(variable)}
              onCheckedChange={(isOn) =>
                setLeft(isOn ? left.filter((one) => one !== variable) : [...left, variable])
              }
            >
              <code className="font-mono">{variable}</code>
            </Checkbox>
          ))}
        </fieldset>
      )}
      <DialogFooter>
        <Button disabled={isSaving} onClick={onClose}>
          {t("credentialVault.serviceKeys.cancel", "取消")}
        </Button>
        <Button
          variant="primary"
          loading={isSaving}
          disabled={chosen.length === 0}
          onClick={() => void add()}
        >
          {t("credentialVault.envImport.import", { count: chosen.length })}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
