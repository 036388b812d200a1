/*
 * Draws a picture at the given scale and offset, with a spinner until it has loaded, a notice if
 * it can't, and a menu for copying it. Scale and movement belong to the caller; only the menu's
 * place and the outcome of loading are kept here. Drawing and copying both take their address from
 * the same function, so what is copied is what shows.
 */
import { Copy, ImageOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { fetchAttachmentBuffer } from "../attachmentBuffer.ts";
import { copyImageWithToasts } from "../copyImage.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";
import { displayAddressOf } from "./displayAddress.ts";
import { LightboxNotice } from "./notice.tsx";
import type { LightboxImagePan } from "./useLightboxImagePan.ts";

export interface LightboxImageViewProps {
  item: LightboxResource;
  scale: number;
  /** Where the picture was moved; without it, it stays in the middle. */
  pan?: LightboxImagePan;
}

export function LightboxImageView({ item, scale, pan }: LightboxImageViewProps) {
  const { t } = useTranslation("chat");
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const address = displayAddressOf(item);
  // Both outcomes are kept as the address they belong to, not as a yes or no. When the item
  // changes, the old address no longer matches, so the new picture starts as neither loaded nor
  // failed without any reset.
  const [loaded, setLoaded] = useState<string>();
  const [failed, setFailed] = useState<string>();
  if (failed === address)
    return (
      <LightboxNotice icon={<ImageOff />} title={t("preview.imageLoadFailed", "图片加载失败")} item={item} />
    );
  // Without a pan the handlers stay undefined, so the picture sits in the middle and takes no
  // pointer events.
  const {
    offset = { x: 0, y: 0 },
    isDragging = false,
    onPointerDown,
    onPointerMove,
    onPointerUp,
  } = pan ?? {};
  // A drag under way comes first, then an enlarged picture that can be moved, then one at its size
  // or smaller. The class is only used where there is a pan.
  const cursor = isDragging ? "cursor-grabbing" : scale > 1 ? "cursor-grab" : "cursor-zoom-in";
  return (
    <>
      {loaded !== address && <Spinner size={24} late className="pointer-events-none absolute" />}
      {address && (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the overlay has keys for all of it
        <img
          src={address}
          alt={item.name}
          draggable={false}
          referrerPolicy="no-referrer"
          onLoad={() => setLoaded(address)}
          onError={() => setFailed(address)}
          onContextMenu={(event) => {
            // Keeps the browser's own menu from opening over this one.
            event.preventDefault();
            setMenu({ x: event.clientX, y: event.clientY });
          }}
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
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        <ContextMenuEntries
          entries={[
            {
              label: t("common:imagePreview.copy", "复制图片"),
              icon: <Copy />,
              shortcut: "Mod+C",
              onSelect: () => void copyShownImage(item),
            },
          ]}
        />
      </ContextMenu>
    </>
  );
}

export const copyShownImage = (item: LightboxResource): Promise<void> =>
  copyImageWithToasts({
    displayUrl: displayAddressOf(item),
    mimeType: item.mimeType,
    // A function rather than the bytes, so nothing is fetched before the copying asks for it.
    loadBytes: () => fetchAttachmentBuffer(item),
  });
