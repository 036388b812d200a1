import { type DragEvent, type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { writeDrawingDragData } from "#src/chat/runtime/dragData.ts";
import { drawingAddress, normalizeSvgCode, withColors } from "#src/files/drawing.ts";
import { useWidgetLetters } from "#src/files/widgetLetters.ts";
import { useIsDark } from "#src/ui/useIsDark.ts";

interface DrawingViewProps {
  /** The drawing as an SVG, as far as it has come. */
  code: string;
  title: string;
  onPress: (() => void) | undefined;
  /** What shows where there is nothing to see. */
  fallback: ReactNode;
}

/** A drawing as a picture, which can be dragged to where files go. */
export function DrawingView({ code, title, onPress, fallback }: DrawingViewProps) {
  const { t } = useTranslation("chat");
  // its colours and letters are the window's: it is drawn anew when they change
  useIsDark();
  useWidgetLetters();
  const drawing = useMemo(() => normalizeSvgCode(code), [code]);
  const [brokenCode, setBrokenCode] = useState<string>();
  if (!drawing || drawing.isEmpty || brokenCode === code) return fallback;
  const address = drawingAddress(drawing);
  const name = title || t("richContent.widgetBadge", "图示");
  const drag = ({ dataTransfer }: DragEvent) => {
    const fileName = `${name.replace(/[\s\\/:*?"<>|]+/g, "-")}.svg`;
    writeDrawingDragData(dataTransfer, fileName, withColors(drawing));
    // for the system's file manager
    dataTransfer.setData("DownloadURL", `image/svg+xml:${fileName}:${address}`);
    dataTransfer.effectAllowed = "copy";
  };
  const picture = (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its menu saves it, too
    <img
      src={address}
      alt={name}
      width={drawing.width}
      height={drawing.height}
      draggable={Boolean(onPress)}
      onDragStart={drag}
      onError={() => setBrokenCode(code)}
      className="mx-auto block h-auto max-h-[70vh] max-w-full object-contain"
    />
  );
  return onPress ? (
    <button type="button" onClick={onPress} className="block w-full cursor-zoom-in px-3 pb-3">
      {picture}
    </button>
  ) : (
    <div className="px-3 pb-3">{picture}</div>
  );
}
