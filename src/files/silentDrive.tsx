import { useTranslation } from "react-i18next";
import { StatusNotice } from "#src/ui/notices.tsx";

/** Says above what shows of a file that the drive on which it lies doesn't answer. */
export function SilentDrive() {
  const { t } = useTranslation("context");
  return (
    <StatusNotice
      tone="warning"
      className="mx-4 mb-2"
      title={t("file.driveSilent", "这个磁盘没有响应")}
      description={t("file.driveSilentHint", "请检查网络或连接。恢复后会自动继续。")}
    />
  );
}
