import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import type { SlideImageErrorHandler } from "../canvas/images/insertImages.ts";

/** Why a file didn't get onto the page. One that only waits for its upload is there. */
export const tellMediaError: SlideImageErrorHandler = (kind, detail) => {
  if (kind === "upload") return;
  const [reason, limit] = detail.split(":");
  if (kind === "load") toast.error(i18n.t("kivslide:image.loadFailed"));
  else if (reason === "fileTooLarge")
    toast.error(i18n.t("kivslide:image.tooLarge", "文件不能超过 {{limit}} MB", { limit }));
  else toast.error(i18n.t("kivslide:image.wrongType", "幻灯片不支持这种文件"));
};
