/*
 * Shows a document's cover and lets those who can edit it change, adjust or remove it. During
 * adjusting, a local place stands in for the stored one: dragging, the arrow keys and the slider
 * write to it, and coverStyle draws it. Only saving passes it to onChange, so cancelling just
 * drops it. Which address may be loaded at all is decided apart from this, in useCoverAddress.
 */
import { useQuery } from "@tanstack/react-query";
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { DocumentRecord, UpdateDocumentRequest } from "#protocol/api/document.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { isOwnAddress } from "#src/ui/picture.tsx";
import { Slider } from "#src/ui/slider.tsx";
import type { DocumentScope } from "../blocks/documentScope.ts";
import {
  clampCoverPosition,
  type CoverPlace,
  coverFields,
  coverPlaceOf,
  coverStyle,
  MAX_COVER_SCALE,
} from "./coverStyle.ts";

export interface DocumentCoverProps {
  document: DocumentRecord;
  pictures: DocumentScope["pictures"];
  canEdit: boolean;
  /**
   * Gets only the fields that change; an empty cover_image removes the cover.
   */
  onChange(fields: UpdateDocumentRequest): void;
  onPick(): void;
}

/** The picture above the title. In the middle of adjusting it, the part that shows follows the hand. */
export function DocumentCover({ document, pictures, canEdit, onChange, onPick }: DocumentCoverProps) {
  const { t } = useTranslation("kivdoc");
  // Both the draft and the sign that somebody is adjusting: null means that the stored place is
  // shown.
  const [adjusted, setAdjusted] = useState<CoverPlace | null>(null);
  const url = useCoverAddress(document.cover_image, pictures);
  const place = adjusted ?? coverPlaceOf(document);
  const drag = useCoverDrag(place, setAdjusted);
  // Comes after the hooks, which React needs in the same order at each render. Without a cover the
  // query above is disabled.
  if (!document.cover_image) return null;
  const finish = () => {
    // The document's properties go along, because coverFields puts the cover's values among them
    // and sends the whole set; the others would be missing from it otherwise.
    if (adjusted) onChange(coverFields(adjusted, document.properties));
    setAdjusted(null);
  };
  return (
    <div className="group/cover relative h-30 overflow-hidden rounded-card bg-sunken">
      {url && (
        <img
          src={url}
          alt=""
          draggable={false}
          referrerPolicy="no-referrer"
          style={coverStyle(place)}
          className="size-full object-cover dark:brightness-[0.88]"
        />
      )}
      {adjusted && (
        <div
          {...drag}
          role="application"
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the arrow keys move the picture
          tabIndex={0}
          aria-label={t("cover.move", "拖动或用方向键移动封面")}
          className="absolute inset-0 cursor-move touch-none"
        />
      )}
      {canEdit && (
        <div
          className={cx(
            "absolute right-2 bottom-2 flex items-center gap-1 rounded-control bg-raised p-0.5 shadow-raised",
            !adjusted &&
              "opacity-0 group-hover/cover:opacity-100 focus-within:opacity-100 transition-opacity duration-(--motion-fast)",
          )}
        >
          {adjusted ? (
            <>
              <Slider
                title={t("cover.scale", "缩放")}
                value={adjusted.scale}
                min={1}
                max={MAX_COVER_SCALE}
                step={0.05}
                onChange={(scale) => setAdjusted({ ...adjusted, scale })}
                className="mx-2 w-28"
              />
              <Button size="small" variant="ghost" onClick={() => setAdjusted(null)}>
                {t("cancel", "取消")}
              </Button>
              <Button size="small" variant="primary" onClick={finish}>
                {t("save", "保存")}
              </Button>
            </>
          ) : (
            <>
              <Button size="small" variant="ghost" onClick={onPick}>
                {t("cover.change", "更换封面")}
              </Button>
              <Button size="small" variant="ghost" onClick={() => setAdjusted(place)}>
                {t("cover.adjust", "调整")}
              </Button>
              <Button size="small" variant="ghost" onClick={() => onChange({ cover_image: "" })}>
                {t("removeCover", "移除封面")}
              </Button>
            </>
          )}
        </div>
      )}
    </div>
  );
}

/** The address of a stored cover. One on another site would tell that site who reads. */
function useCoverAddress(cover: string, pictures: DocumentScope["pictures"]): string | undefined {
  // Null for a cover that isn't stored as a full address. Such a cover has to be looked up before
  // it can be shown.
  const address = URL.parse(cover);
  const { data } = useQuery({
    queryKey: ["document-cover", cover],
    queryFn: () => pictures.find(cover),
    enabled: cover !== "" && !address,
    // an address holds for a while only
    staleTime: 0,
    gcTime: 0,
  });
  // A full address is used directly if it is one of ours. For any other the query is disabled too,
  // so the result is undefined and no image is drawn.
  return address && isOwnAddress(address) ? cover : data?.url;
}

/**
 * How far one key press moves the picture, as parts of the whole range from 0 to 1. ArrowRight
 * takes positionX from 0.5 to 0.45, just as a drag to the right lowers it.
 */
const STEPS: Partial<Record<string, [right: number, down: number]>> = {
  ArrowLeft: [-0.05, 0],
  ArrowRight: [0.05, 0],
  ArrowUp: [0, -0.05],
  ArrowDown: [0, 0.05],
};

function useCoverDrag(place: CoverPlace, onMove: (place: CoverPlace) => void) {
  // Where the pointer was at the last event, or null while nothing is dragged. A ref is enough,
  // since nothing drawn depends on it.
  const last = useRef<{ x: number; y: number }>(null);
  /** Moves the picture. What is drawn to the right shows more of its left. */
  const moveBy = (right: number, down: number) =>
    onMove({
      ...place,
      positionX: clampCoverPosition(place.positionX - right),
      positionY: clampCoverPosition(place.positionY - down),
    });
  return {
    onPointerDown(event: PointerEvent) {
      // With the capture, the drag goes on when the pointer leaves the cover, and losing the
      // capture is the one place where it ends.
      event.currentTarget.setPointerCapture(event.pointerId);
      last.current = { x: event.clientX, y: event.clientY };
    },
    onPointerMove({ clientX: x, clientY: y, currentTarget }: PointerEvent) {
      // The pointer also moves over the cover without being pressed.
      if (!last.current) return;
      const { clientWidth, clientHeight } = currentTarget;
      // Pixels become parts of the cover's size, and the way down counts half. On a cover of 600
      // by 120 pixels, 60 to the right and 12 down give 0.1 and 0.05, so a place of 0.5 and 0.5
      // becomes 0.4 and 0.45.
      moveBy((x - last.current.x) / clientWidth, (y - last.current.y) / clientHeight / 2);
      // The next step is measured from here, not from where the drag began, because the place
      // already holds the steps so far.
      last.current = { x, y };
    },
    onLostPointerCapture: () => void (last.current = null),
    onKeyDown(event: KeyboardEvent) {
      const step = STEPS[event.key];
      // Other keys, such as Tab, keep their usual meaning.
      if (!step) return;
      // Otherwise the arrow keys would scroll the page as well.
      event.preventDefault();
      moveBy(...step);
    },
  };
}
