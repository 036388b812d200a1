import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { LightboxResource } from "../useResourceLightboxStore.ts";
import { LightboxDownloadButton } from "./downloadButton.tsx";

export interface LightboxNoticeProps {
  icon: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /** The thing that can be saved in place of being seen. */
  item?: LightboxResource;
  /** What can be done, in place of what can't be shown. */
  action?: ReactNode;
}

/** Stands in place of what can't be shown. */
export function LightboxNotice({ icon, title, description, item, action }: LightboxNoticeProps) {
  const { t } = useTranslation("chat");
  return (
    <div className="dark-room flex max-w-100 flex-col items-center gap-3 p-6 text-center">
      <span aria-hidden className="text-muted [&_svg]:size-8 [&_svg]:stroke-[1.5]">
        {icon}
      </span>
      <div className="max-w-full">
        <p className="truncate font-semibold">{title}</p>
        {description && <p className="text-muted text-pretty">{description}</p>}
      </div>
      {action ??
        (item && (
          <LightboxDownloadButton item={item}>{t("preview.download", "下载")}</LightboxDownloadButton>
        ))}
    </div>
  );
}
