/*
 * Shows a picture behind a square frame and lets somebody drag and zoom it until the wanted part
 * is inside. The one state that counts is the section, in pixels of the picture; what is on the
 * screen is derived from it through a scale. Pointer, arrow keys and slider all change the section
 * by way of crop.ts, which keeps it within the picture. On confirming, the section is drawn to a
 * PNG and handed to onCrop.
 */
import { type KeyboardEvent, type PointerEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { Slider } from "#src/ui/slider.tsx";
import { moveSection, type Section, wholeSection, zoomSection } from "./crop.ts";

/**
 * The side of the frame on the screen, in CSS pixels.
 */
const FRAME = 256;
/**
 * The side of the finished avatar in pixels, however large the section was.
 */
const AVATAR = 512;
const MAX_ZOOM = 4;

export interface CropDialogProps {
  /**
   * Must be loaded already: its natural size is read in the first render, and the first section is
   * worked out from it.
   */
  picture: HTMLImageElement;
  title: string;
  isRound: boolean;
  onCrop: (avatar: Blob) => Promise<void>;
  /**
   * The dialog has no open state of its own, so the caller has to stop rendering it.
   */
  onClose: () => void;
}

/** Chooses the square of a picture that becomes an avatar. */
export function CropDialog({ picture, title, isRound, onCrop, onClose }: CropDialogProps) {
  const { t } = useTranslation("space");
  const kitTexts = useKitTexts();
  const size = { width: picture.naturalWidth, height: picture.naturalHeight };
  const [section, setSection] = useState(() => wholeSection(size));
  const [isUploading, setIsUploading] = useState(false);
  // Screen pixels for each pixel of the picture. For one of 1024 by 768 the first side is 768 and
  // the scale 1/3, so dragging 10 pixels to the right moves the section 30 to the left.
  const scale = FRAME / section.side;

  /** Moves the picture by so many pixels on the screen. */
  const drag = (right: number, down: number) =>
    setSection((current) => moveSection(size, current, -right / scale, -down / scale));
  const dragByPointer = (event: PointerEvent) => {
    // Moves only while the primary button alone is held; mere hovering reports 0.
    if (event.buttons === 1) drag(event.movementX, event.movementY);
  };
  const dragByKeys = (event: KeyboardEvent) => {
    const direction = ARROWS[event.key];
    if (!direction) return;
    // Otherwise the arrow keys could scroll what lies around as well. Other keys have returned
    // above and keep their effect.
    event.preventDefault();
    drag(...direction);
  };
  // onCrop is expected to deal with its own failures: the buttons come free only once it has
  // resolved. If the dialog is still shown then, the same section can be sent again.
  const confirm = async () => {
    setIsUploading(true);
    await onCrop(await draw(picture, section));
    setIsUploading(false);
  };
  // While an upload runs, attempts to close are ignored. The slider's value is derived from the
  // section, so there is no second zoom to keep in step: a largest side of 768 and a section of
  // 384 give 2.
  return (
    <Dialog open onOpenChange={() => !isUploading && onClose()}>
      <DialogContent className="w-fit">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <div
          role="slider"
          tabIndex={0}
          aria-label={title}
          aria-valuemin={0}
          aria-valuemax={size.width}
          aria-valuenow={Math.round(section.left)}
          onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
          onPointerMove={dragByPointer}
          onKeyDown={dragByKeys}
          style={{ width: FRAME, height: FRAME }}
          className="relative mx-auto cursor-move touch-none overflow-hidden rounded-card bg-sunken select-none"
        >
          <img
            src={picture.src}
            alt=""
            draggable={false}
            style={{ width: size.width * scale, left: -section.left * scale, top: -section.top * scale }}
            className="absolute max-w-none"
          />
          {/* shades what will be cut off */}
          <div
            className={`absolute inset-0 shadow-[0_0_0_256px_rgb(0_0_0/0.45)] ${isRound ? "rounded-full" : "rounded-card"}`}
          />
        </div>
        <Slider
          title={t("avatar.zoom", "缩放")}
          min={1}
          max={MAX_ZOOM}
          step={0.05}
          value={wholeSection(size).side / section.side}
          onChange={(zoom) => setSection((current) => zoomSection(size, current, zoom))}
        />
        <DialogFooter>
          <DialogClose>
            <Button disabled={isUploading}>{kitTexts("common.cancel")}</Button>
          </DialogClose>
          <Button variant="primary" loading={isUploading} onClick={() => void confirm()}>
            {isUploading ? t("avatar.uploading", "上传中…") : t("avatar.confirm", "确认裁剪")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Steps in screen pixels for the picture, not for the section: ArrowRight pushes the picture to
 * the right, just as a drag does.
 */
const ARROWS: Record<string, [right: number, down: number]> = {
  ArrowLeft: [-8, 0],
  ArrowRight: [8, 0],
  ArrowUp: [0, -8],
  ArrowDown: [0, 8],
};

async function draw(picture: HTMLImageElement, { left, top, side }: Section): Promise<Blob> {
  const canvas = new OffscreenCanvas(AVATAR, AVATAR);
  const context = canvas.getContext("2d")!;
  context.imageSmoothingQuality = "high";
  // The first four numbers cut the section out of the picture, the last four fill the whole
  // canvas; a section smaller than 512 is enlarged.
  context.drawImage(picture, left, top, side, side, 0, 0, AVATAR, AVATAR);
  return canvas.convertToBlob({ type: "image/png" });
}
