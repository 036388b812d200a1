import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";

interface ResourceListLoadErrorProps {
  error: unknown;
  onRetry: () => void;
  /** Whether the list is in a sidebar. */
  isSmall?: boolean;
}

/** Stands in the place of a list that didn't come. */
export function ResourceListLoadError({ error, onRetry, isSmall = false }: ResourceListLoadErrorProps) {
  const { t } = useTranslation("context");
  return (
    <EmptyState
      size={isSmall ? "sm" : "md"}
      className={isSmall ? "mx-auto mt-6" : "m-auto"}
      title={failureText(error, t("home.source.sharedLoadError", "加载失败，请重试"))}
      action={<Button onClick={onRetry}>{t("home.source.reload", "重新加载")}</Button>}
    />
  );
}
