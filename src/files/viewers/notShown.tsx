import { FileX } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { formatFileSize } from "#src/services/fileSize.ts";
import { createLogger } from "#src/services/log.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { UNPACKS_TO_TOO_MUCH } from "../archive.ts";
import { FileTooLargeError } from "./viewedFile.ts";

export interface NotShownProps {
  error?: unknown;
  /** Where the viewer knows more than that something went wrong. */
  title?: ReactNode;
  description?: ReactNode;
  action?: ReactNode;
}

const log = createLogger("Files");

/** Stands in place of a file that a viewer can't show. */
export function NotShown({ error, title, description, action }: NotShownProps) {
  const { t } = useTranslation(["chat", "context"]);
  if (error) log.debug("a file isn't shown:", error);
  const isTooLarge = error instanceof FileTooLargeError;
  const fills = isTooLarge || String(error).includes(UNPACKS_TO_TOO_MUCH);
  return (
    <EmptyState
      className="m-auto"
      icon={<FileX size={28} strokeWidth={1.5} aria-hidden />}
      title={
        fills
          ? t("chat:preview.fileTooLarge", "文件过大，无法在 App 内预览")
          : (title ?? t("context:file.closed", "无法读取此文件"))
      }
      description={
        isTooLarge
          ? t("chat:preview.fileTooLargeDetail", {
              size: formatFileSize(error.size),
              limit: formatFileSize(error.limit),
              defaultValue: "文件大小 {{size}}，预览上限 {{limit}}",
            })
          : description
      }
      action={action}
    />
  );
}
