/*
 * Shows a widget as a live page when the item has code, else as a picture, else as a notice. The
 * code becomes a page once the letters are there, and that page runs in a closed frame. Messages
 * from the frame come back through `onMessage` to `MeasuredWidget`, which either grants a wish or
 * keeps the height that was told. That height goes down again as a prop, and `WidgetPreviewFrame`
 * fits it into the room there is.
 */
import { TriangleAlert } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { isRecord } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { useIsDark } from "#src/ui/useIsDark.ts";
import { ForeignFrame } from "../foreignFrame.tsx";
import { useSize } from "../formats/useSize.ts";
import { type LightboxResource, useResourceLightboxStore } from "../useResourceLightboxStore.ts";
import { buildWidgetDocument, WIDGET_RESIZE } from "../widgetDocument.ts";
import { useWidgetLetters } from "../widgetLetters.ts";
import { grantWidgetWish, isWidgetWish } from "../widgetWishes.ts";
import { LightboxImageView } from "./imageView.tsx";
import { LightboxNotice } from "./notice.tsx";

/** How high a widget's frame gets; what is higher scrolls within it. */
const HIGHEST_PX = 4_000;

const log = createLogger("Lightbox");

interface WidgetLayout {
  height: number;
  /** Whether the widget is higher than its frame. */
  capped: boolean;
}

/** A diagram or small page that an agent has drawn; without its code a picture of it. */
export function LightboxWidgetPreview({ item, scale }: { item: LightboxResource; scale: number }) {
  const { t } = useTranslation("chat");
  const theme = useIsDark() ? "dark" : "light";
  const code = item.code?.trim();
  const hasLetters = useWidgetLetters();
  const page = useMemo(
    () => (code && hasLetters ? buildWidgetDocument(code, { theme, lightboxViewport: true }) : ""),
    [code, theme, hasLetters],
  );
  // There is code, but the letters aren't ready. Showing nothing for now keeps the picture or the
  // notice from flashing up before the widget.
  if (code && !page) return null;
  // another page has another height
  if (page) return <MeasuredWidget key={page} page={page} item={item} scale={scale} />;
  const url = item.imageUrl ?? item.url;
  if (url) return <LightboxImageView item={{ ...item, kind: "image", url }} scale={scale} />;
  return <LightboxNotice icon={<TriangleAlert />} title={t("preview.widgetUnavailable", "图示暂不可预览")} />;
}

function MeasuredWidget({ page, item, scale }: { page: string; item: LightboxResource; scale: number }) {
  const [layout, setLayout] = useState<WidgetLayout>();
  const hasWarned = useRef(false);
  // Both kinds of warning share one flag, so a widget that keeps sending sizes logs once. The key
  // by page mounts this anew for another page, which may warn again.
  const warn = (message: string) => {
    if (!hasWarned.current) log.warn(message);
    hasWarned.current = true;
  };
  /** The answer comes in the conversation. */
  const grant = (data: unknown, isPressed: boolean) => {
    // The session is read when the message comes, and before closing. A wish without a session or
    // a press is dropped, and the lightbox stays open.
    const { sessionId, close } = useResourceLightboxStore.getState();
    if (!sessionId || !isPressed) return;
    close();
    grantWidgetWish(data, isPressed, { widgetId: item.widgetId ?? item.id, sessionId });
  };
  const hear = (data: unknown, isPressed: boolean) => {
    if (!isRecord(data)) return;
    if (isWidgetWish(data)) return grant(data, isPressed);
    if (data["type"] !== WIDGET_RESIZE) return;
    const { height } = data;
    if (typeof height !== "number" || !Number.isFinite(height) || height <= 0)
      return warn(`ignored invalid widget resize height: ${String(height)}`);
    // A height of 5000 is kept as 4000 and marked as capped; 812.3 becomes 813, so that no
    // fraction of a line is cut off.
    const capped = height > HIGHEST_PX;
    if (capped) warn(`widget iframe height capped; measured=${height} cap=${HIGHEST_PX}`);
    setLayout({ height: Math.ceil(Math.min(height, HIGHEST_PX)), capped });
  };
  return <WidgetPreviewFrame page={page} name={item.name} scale={scale} layout={layout} onMessage={hear} />;
}

interface WidgetPreviewFrameProps {
  page: string;
  name: string;
  scale: number;
  layout: WidgetLayout | undefined;
  onMessage: (data: unknown, isPressed: boolean) => void;
}

function WidgetPreviewFrame({ page, name, scale, layout, onMessage }: WidgetPreviewFrameProps) {
  const [available, ref] = useSize({ width: 960, height: window.innerHeight * 0.88 });
  // Until a height is told, the frame fills the room. With 700 available, 300 stays 300 and 4000
  // becomes 700. The scale is only a transform and doesn't enter here.
  const height = Math.min(layout?.height ?? available.height, available.height);
  return (
    <div
      ref={ref}
      className="pointer-events-none my-6 flex h-[calc(100%-3rem)] w-[min(960px,88vw)] items-center"
    >
      <div
        data-widget-preview-viewport=""
        data-preview-scale={scale}
        data-height-capped={layout?.capped ?? false}
        data-available-height={available.height}
        className="pointer-events-auto flex w-full overflow-hidden rounded-card transition-transform duration-100"
        style={{ height, transform: `scale(${scale})` }}
      >
        <ForeignFrame kind="closed" html={page} title={name} onMessage={onMessage} className="flex-1" />
      </div>
    </div>
  );
}
