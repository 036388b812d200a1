import { useTranslation } from "react-i18next";
import { CopyButton } from "#src/ui/copy.tsx";

/** The id by which others can invite the user. An entry of a description list. */
export function UserIdEntry({ userId }: { userId: string }) {
  const { t } = useTranslation("profile");
  return (
    <>
      <dt className="text-muted">{t("labels.userId")}</dt>
      <dd className="flex min-w-0 items-center gap-1">
        <span className="truncate select-all">{userId}</span>
        <CopyButton text={userId} label={t("actions.copyId")} />
      </dd>
    </>
  );
}
