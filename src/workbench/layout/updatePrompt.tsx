import { RotateCw } from "lucide-react";
import { useTranslation } from "react-i18next";
import { restartForUpdate, useUpdateStore } from "#src/shell/useUpdateStore.ts";
import { Button } from "#src/ui/button.tsx";

/** Stays for whoever has something better to do when the update comes. */
export function UpdatePrompt() {
  const { t } = useTranslation("common");
  const { update, isRestarting } = useUpdateStore();
  if (!update) return null;
  return (
    <Button
      size="small"
      icon={<RotateCw size={14} aria-hidden />}
      title={t("update.hint", "重启应用即可完成安装。")}
      loading={isRestarting}
      onClick={() => void restartForUpdate()}
    >
      {t("update.restart", "重启以更新")}
    </Button>
  );
}
