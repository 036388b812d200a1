import { ImageOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import type { LightboxResource } from "../useResourceLightboxStore.ts";
import { displayAddressOf } from "./displayAddress.ts";
import { LightboxNotice } from "./notice.tsx";
import type { LightboxImagePan } from "./useLightboxImagePan.ts";

export interface LightboxImageViewProps {
  item: LightboxResource;
  scale: number;
  /** Without it the picture stays in the middle. */
  pan?: LightboxImagePan;
}

export function LightboxImageView({ item, scale, pan }: LightboxImageViewProps) {
  const { t } = useTranslation("chat");
  const address = displayAddressOf(item);
  const [loaded, setLoaded] = useState<string>();
  const [failed, setFailed] = useState<string>();
  if (failed === address)
    return (
      <LightboxNotice icon={<ImageOff />} title={t("preview.imageLoadFailed", "图片加载失败")} item={item} />
    );
  const {
    offset = { x: 0, y: 0 },
    isDragging = false,
    onPointerDown,
    onPointerMove,
    onPointerUp,
  } = pan ?? {};
  const cursor = isDragging ? "cursor-grabbing" : scale > 1 ? "cursor-grab" : "cursor-zoom-in";
  return (
    <>
      {loaded !== address && <Spinner size={24} late className="pointer-events-none absolute" />}
      {address && (
        <img
          src={address}
          alt={item.name}
          draggable={false}
          referrerPolicy="no-referrer"
          onLoad={() => setLoaded(address)}
          onError={() => setFailed(address)}
          {...{ onPointerDown, onPointerMove, onPointerUp }}
          onPointerCancel={onPointerUp}
          style={{ transform: `translate(${offset.x}px, ${offset.y}px) scale(${scale})` }}
          className={cx(
            "max-h-[88vh] max-w-[88vw] touch-none object-contain select-none",
            !isDragging && "transition-transform duration-100",
            pan && cursor,
          )}
        />
      )}
    </>
  );
}
