/*
 * Saves a widget by one of three ways: a picture with an address is downloaded from there, HTML or
 * a widget without code gets just a warning, and SVG code is normalized, drawn on a canvas and
 * saved.
 */
import { downloadBlobWithToasts } from "#src/opening/storedFiles.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { downloadUrlWithToasts } from "./downloadFile.ts";
import { drawAsPng } from "./drawAsPng.ts";
import { drawingAddress, normalizeSvgCode } from "./drawing.ts";
import type { LightboxResource } from "./useResourceLightboxStore.ts";
import { widgetSurface } from "./widgetColors.ts";

const log = createLogger("Lightbox");

/** Saves a widget as a picture, which every program shows. */
export async function downloadWidgetAsPng({ name, format, code, imageUrl }: LightboxResource): Promise<void> {
  const fileName = `${name}.png`;
  if (imageUrl) return void (await downloadUrlWithToasts({ url: imageUrl }, fileName));
  if (!code || format === "html")
    return void toast.warning(
      i18n.t(
        "chat:preview.widgetDownloadHtmlUnsupported",
        "HTML 图示暂不支持下载为图片，请右键复制源码或在新窗口打开",
      ),
    );
  try {
    const drawing = normalizeSvgCode(code);
    // Code without an `svg` element gives null; throwing leads it to the same log entry and toast
    // as a failed drawing.
    if (!drawing) throw new Error("There is nothing to draw");
    // A drawing of 680 by 400 becomes a picture of 1360 by 800. The surface colour is painted
    // first, as the canvas starts out transparent.
    const picture = await drawAsPng(drawingAddress(drawing), SCALE, widgetSurface());
    await downloadBlobWithToasts(picture, fileName);
  } catch (error) {
    log.warn("a widget can't be drawn as a picture:", error);
    toast.error(i18n.t("chat:preview.widgetDownloadConvertFailed", "图示转图片失败，请稍后重试"));
  }
}

/** How much larger the picture is drawn, so that it is sharp on every screen. */
const SCALE = 2;
