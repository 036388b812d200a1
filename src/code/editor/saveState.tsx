/*
 * Follows one file in the store of open files and shows a spinner while it is being saved, a check
 * mark once it is, a button while it can be saved, and otherwise nothing. The button calls
 * saveDocument, and the resulting steps come back through the store.
 */
import { Check } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { canBeSaved, saveDocument } from "../documents/documents.ts";
import { useOpenFiles } from "../documents/openFiles.ts";

/** Whether the file has what is written here; a button where it hasn't. */
export function PreviewSaveStatus({ path }: { path: string }) {
  const { t } = useTranslation("kivcode");
  const step = useOpenFiles(({ byPath }) => byPath[path]?.document?.step);
  // Only a version of null counts; for a path that isn't open the value is undefined, which gives
  // false.
  const isGone = useOpenFiles(({ byPath }) => byPath[path]?.document?.file.version === null);
  const isUnsaved = useOpenFiles(
    ({ byPath: { [path]: file } }) => file?.document && canBeSaved(file.document),
  );
  if (step === "saving")
    return (
      <span role="status" className="flex shrink-0 items-center gap-1.5 text-muted">
        <Spinner size={14} />
        {t("preview.saving", "正在保存…")}
      </span>
    );
  // The step alone isn't enough: if the document can be saved again, the button comes instead.
  if (step === "saved" && !isUnsaved)
    return (
      <span role="status" className="flex shrink-0 items-center gap-1.5 text-muted">
        <Check size={14} aria-hidden />
        {t("preview.saved", "已保存")}
      </span>
    );
  if (!isUnsaved) return null;
  const label = t("preview.save", "保存");
  return (
    <Button
      variant="ghost"
      size="small"
      title={label}
      data-gone={isGone || undefined}
      // what went wrong stands above the text
      onClick={() => void saveDocument(path).catch(() => undefined)}
    >
      {label}
    </Button>
  );
}
