import { type FormEvent, type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";

interface SettingsSectionFormProps {
  dirty: boolean;
  saveDisabled?: boolean;
  /** Saves the section. Fails with a sentence for the person; answers what they hear when it is done. */
  onSubmit: () => Promise<string>;
  /** What stands beside the button. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Fields of one section. What was typed stays when it can't be saved, and the reason stands below it. */
export function SettingsSectionForm({
  dirty,
  saveDisabled = false,
  onSubmit,
  actions,
  children,
}: SettingsSectionFormProps) {
  const { t } = useTranslation("space");
  const [isSaving, setIsSaving] = useState(false);
  const [result, setResult] = useState<{ text: string; isError: boolean }>();

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!dirty || isSaving || saveDisabled) return;
    setIsSaving(true);
    setResult(undefined);
    try {
      setResult({ text: await onSubmit(), isError: false });
    } catch (error) {
      setResult({ text: (error as Error).message, isError: true });
    } finally {
      setIsSaving(false);
    }
  };
  const isUnsaved = dirty && !isSaving;
  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
      {children}
      <div className="flex items-center gap-2">
        <p role="status" className="min-w-0 flex-1 text-sm">
          {result?.isError ? (
            <span className="text-danger">{result.text}</span>
          ) : isUnsaved ? (
            <span className="text-warning">{t("security.unsavedChanges", "有未保存的更改")}</span>
          ) : (
            <span className="text-success">{result?.text}</span>
          )}
        </p>
        {actions}
        <Button type="submit" variant="primary" disabled={!dirty || saveDisabled} loading={isSaving}>
          {isSaving ? t("actions.saving", "保存中…") : t("actions.save", "保存")}
        </Button>
      </div>
    </form>
  );
}
