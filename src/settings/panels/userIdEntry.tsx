import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";

const COPIED_MS = 2_000;

/** By which others can invite the user. An entry of a description list. */
export function UserIdEntry({ userId }: { userId: string }) {
  const { t } = useTranslation(["profile", "common"]);
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = async () => {
    try {
      await navigator.clipboard.writeText(userId);
      setIsCopied(true);
    } catch {
      toast.error(t("common:errors.copyFailedTitle"));
    }
  };
  return (
    <>
      <dt className="text-muted">{t("labels.userId")}</dt>
      <dd className="flex min-w-0 items-center gap-1">
        <span className="truncate select-all">{userId}</span>
        <IconButton
          size="small"
          label={isCopied ? t("actions.copied") : t("actions.copyId")}
          onClick={() => void copy()}
        >
          {isCopied ? <Check size={13} /> : <Copy size={13} />}
        </IconButton>
      </dd>
    </>
  );
}
