import { useTranslation } from "react-i18next";
import { StatusNotice } from "#src/ui/notices.tsx";

/** Shows what somebody else, or the person elsewhere, has saved since they began to write here: saving replaces it. */
export function NewerText({ text }: { text: string | undefined }) {
  const { t } = useTranslation("settings");
  if (text === undefined) return null;
  return (
    <StatusNotice
      tone="warning"
      title={t("myAgents.rulesNewer", "你编辑时，这里已保存了新的内容：")}
      description={<span className="max-h-40 overflow-y-auto whitespace-pre-wrap">{text || "–"}</span>}
    />
  );
}
