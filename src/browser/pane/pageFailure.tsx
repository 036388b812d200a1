/*
 * Covers the pane with an explanation of why the page failed and offers to reload it or open it
 * outside. The kind of error is looked at first, then its detail text, to choose a title and a
 * hint. The detail itself is shown unchanged beneath the hint when there is one.
 */
import { Globe, ShieldAlert } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { WebPageError } from "#protocol/host/browserView.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";

interface PageFailureProps {
  error: WebPageError;
  onReload: () => void;
  onOpenOutside: () => void;
}

/** Says why a page failed, in place of the browser's own words, which speak of a program that nobody sees. */
export function PageFailure({ error, onReload, onOpenOutside }: PageFailureProps) {
  const { t } = useTranslation("crawl");
  const { title, hint } = useWords(error);
  // Only the icon depends on this; both buttons are offered for every kind of error.
  const isUnsafe = error.kind === "certificate";
  return (
    <div className="absolute inset-0 flex bg-surface">
      <EmptyState
        className="m-auto"
        icon={isUnsafe ? <ShieldAlert size={28} strokeWidth={1.5} /> : <Globe size={28} strokeWidth={1.5} />}
        title={title}
        description={
          <>
            {hint}
            {error.detail && <span className="mt-1 block font-mono text-xs text-faint">{error.detail}</span>}
          </>
        }
        action={
          <span className="flex gap-2">
            <Button onClick={onReload}>{t("page.reload", "重新加载")}</Button>
            <Button onClick={onOpenOutside}>{t("page.openOutside", "在我的浏览器中打开")}</Button>
          </span>
        }
      />
    </div>
  );
}

/**
 * The first case that matches decides, so an ended page or a bad certificate gets its own words
 * whatever the detail says. A missing detail becomes an empty string, which keeps the text tests
 * from throwing and leads to the general connection words at the end. It calls a hook, so it must
 * run on every render of the component.
 */
function useWords({ kind, detail = "" }: WebPageError): { title: string; hint: string } {
  const { t } = useTranslation("crawl");
  if (kind === "ended" || kind === "moved")
    return {
      title: t("page.ended", "网页已停止"),
      hint: t("page.endedHint", "重新加载后可以继续。未提交的内容可能已丢失。"),
    };
  if (kind === "certificate")
    return {
      title: t("page.unsafe", "无法确认该网站的身份"),
      hint: t("page.unsafeHint", "它的证书无效，可能有人冒充该网站。"),
    };
  if (detail.includes("NAME_NOT_RESOLVED"))
    return {
      title: t("workspace.pageLoadErrors.dns.title"),
      hint: t("workspace.pageLoadErrors.dns.hint"),
    };
  if (detail.includes("INTERNET_DISCONNECTED"))
    return {
      title: t("workspace.pageLoadErrors.offline.title"),
      hint: t("workspace.pageLoadErrors.offline.hint"),
    };
  // Only the first digit of the status counts: "HTTP ERROR 404" and "HTTP ERROR 403" both end
  // here, which is why the title speaks of a missing page and of one that may not be seen. "HTTP
  // ERROR 503" goes on to the next case.
  if (detail.startsWith("HTTP ERROR 4"))
    return {
      title: t("page.missing", "该网站没有此网页，或不允许查看"),
      hint: t("page.missingHint", "请检查网址，或从网站首页进入。"),
    };
  if (detail.startsWith("HTTP ERROR 5"))
    return {
      title: t("workspace.pageLoadErrors.server.title"),
      hint: t("workspace.pageLoadErrors.server.hint"),
    };
  return {
    title: t("workspace.pageLoadErrors.connection.title"),
    hint: t("workspace.pageLoadErrors.connection.hint"),
  };
}
