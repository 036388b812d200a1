import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";

/** A version that there is, but that could not be read now. */
export function PreviewFailed({ onRetry }: { onRetry: () => void }) {
  const { t } = useTranslation("collab");
  const kit = useKitTexts();
  return (
    <EmptyState
      className="mt-12"
      title={t("version.previewFailed", "无法加载此版本")}
      action={<Button onClick={onRetry}>{kit("common.retry")}</Button>}
    />
  );
}
