/*
 * Closes a filled-in form with a thank-you and up to two ways on. One button hands control back to
 * the caller through onFillAgain, the other opens the redirect address through the function that
 * LinkContext provides. The component keeps no state of its own.
 */
import { CircleCheck, ExternalLink } from "lucide-react";
import { use } from "react";
import { useTranslation } from "react-i18next";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { Button } from "#src/ui/button.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";

interface FormSubmittedScreenProps {
  /**
   * An empty message gives way to the translated default. Line breaks in a message are kept when
   * it is shown.
   */
  message: string;
  redirectUrl: string;
  allowMultiple: boolean;
  onFillAgain: () => void;
}

/** What people see who have filled in a form. */
export function FormSubmittedScreen(props: FormSubmittedScreenProps) {
  const { message, redirectUrl, allowMultiple, onFillAgain } = props;
  const { t } = useTranslation("view");
  const open = use(LinkContext);
  // The button is drawn only if this yields an address, and it opens the normalized one, not the
  // text as it was set.
  const url = normalizeOpenableUrl(redirectUrl);
  return (
    <div
      role="status"
      // the button that was pressed stood at the end of a long form
      ref={(screen) => screen?.scrollIntoView({ block: "center" })}
      className="m-auto flex flex-col items-center gap-2 py-16 text-center"
    >
      <CircleCheck size={40} strokeWidth={1.5} aria-hidden className="text-success" />
      <h1 className="text-xl font-semibold">{t("form.submitted", "提交成功")}</h1>
      <p className="max-w-md whitespace-pre-wrap text-muted">
        {message || t("form.defaultSuccessMessage", "提交成功！感谢您的填写。")}
      </p>
      <div className="mt-4 flex flex-wrap justify-center gap-2">
        {allowMultiple && <Button onClick={onFillAgain}>{t("form.submitAnother", "再次填写")}</Button>}
        {url && (
          <Button variant="primary" icon={<ExternalLink size={14} />} onClick={() => open(url)}>
            {t("form.goToRedirect", "前往跳转链接")}
          </Button>
        )}
      </div>
    </div>
  );
}
