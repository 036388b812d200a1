/*
 * Shows the whole picture pale with the chosen part clear on top, and lets the mouse move that
 * part or its sides. Each drag changes only local state. The deck is written once, when the editor
 * leaves the page, unless the choice was given up. So the ways of finishing merely end the
 * editing, while giving up first sets a flag that the cleanup reads. The circle tool is the
 * exception: it writes at once and then takes the way of giving up.
 */
import { Check, Circle, RotateCcw, X } from "lucide-react";
import { type MouseEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { updatedElement } from "#protocol/slides/normalize.ts";
import { typedKey } from "#src/ui/ime.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { ToolbarLine } from "#src/ui/toolbar.tsx";
import { ElementToolbar, Tool } from "../elementToolbar.tsx";
import { followMouse } from "../followMouse.ts";
import {
  circleOf,
  type CropBox,
  type CropSide,
  croppedElement,
  movedPart,
  movedSide,
  shownPart,
  WHOLE,
  wholePicture,
} from "./crop.ts";
import { CropSideHandle } from "./cropSideHandle.tsx";
import { editInStep } from "../../store/editInStep.ts";

export interface ImageCropEditorProps {
  element: SlideImageElement;
  address: string;
}

/**
 * The whole picture, of which the person chooses a part. Enter and a press beside it keep the choice, Escape goes back to
 * what was there.
 */
export function ImageCropEditor({ element, address }: ImageCropEditorProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const frame = useRef<HTMLDivElement>(null);
  // Unknown until the pale picture has loaded. Until then `keep` writes nothing, since the choice
  // would be reckoned against a picture of unknown proportions.
  const [ratio, setRatio] = useState<number>();
  const whole = wholePicture(element, ratio);
  const before = shownPart(element, whole);
  // Undefined as long as nobody has dragged or reset anything. The part from before is shown then,
  // and `keep` leaves the deck untouched, without an empty step.
  const [chosen, setChosen] = useState<CropBox>();
  const crop = chosen ?? before;

  const end = () => deck.store.getState().setEditing(null);
  // The effect below runs once and would otherwise hold the values of the first render. As an
  // effect event this reads the latest choice, ratio and element when the cleanup calls it.
  const keep = useEffectEvent(() => {
    if (chosen && ratio)
      editInStep(deck, (edit) => edit.updateElement(element.id, croppedElement(element, whole, chosen)));
  });
  const isGivenUp = useRef(false);
  useEffect(() => {
    frame.current?.focus({ preventScroll: true });
    return () => {
      if (!isGivenUp.current) keep();
    };
  }, []);
  const giveUp = () => {
    // Must come before `end`: once the editor is taken away, the cleanup looks at this flag to
    // decide whether to write.
    isGivenUp.current = true;
    end();
  };

  const drag = (event: MouseEvent, change: (dx: number, dy: number) => CropBox) => {
    event.preventDefault();
    event.stopPropagation();
    const { zoom } = deck.store.getState();
    // Movements become shares of the whole picture, not of the visible part: 50 across a whole
    // width of 200 is 0.25. `change` works from the crop at the moment of the press.
    followMouse(event, element, zoom, (dx, dy) => setChosen(change(dx / whole.width, dy / whole.height)));
  };
  const isRound = element.clip?.shape === "ellipse";
  // In `crop`, right and bottom are measured from the left and top edges. Here each is the
  // distance from its own side, as CSS insets and the handles need it: a right of 0.8 becomes 0.2.
  const insets = { left: crop.left, top: crop.top, right: 1 - crop.right, bottom: 1 - crop.bottom };
  const cut = [insets.top, insets.right, insets.bottom, insets.left]
    .map((share) => `${share * 100}%`)
    .join(" ");
  const picture = { position: "absolute", width: "100%", height: "100%", maxWidth: "none" } as const;

  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the toolbar has the same for the keyboard */}
      <div
        ref={frame}
        tabIndex={-1}
        onMouseDown={(event) => drag(event, (dx, dy) => movedPart(crop, dx, dy))}
        onPointerDown={(event) => event.stopPropagation()}
        onDoubleClick={(event) => {
          event.stopPropagation();
          end();
        }}
        // before the canvas hears it, where Escape ends an edit but keeps it
        onKeyDownCapture={(event) => {
          event.stopPropagation();
          if (typedKey(event) === "Enter") end();
          if (typedKey(event) === "Escape") giveUp();
        }}
        style={{
          position: "absolute",
          left: whole.x,
          top: whole.y,
          width: whole.width,
          height: whole.height,
          zIndex: 5,
          outline: "none",
          cursor: "move",
        }}
      >
        <img
          src={address}
          alt=""
          draggable={false}
          referrerPolicy="no-referrer"
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setRatio(naturalWidth / naturalHeight)
          }
          style={{ ...picture, opacity: 0.35 }}
        />
        <img
          src={address}
          alt={element.altText ?? ""}
          draggable={false}
          referrerPolicy="no-referrer"
          style={{ ...picture, clipPath: `inset(${cut}${isRound ? " round 50%" : ""})` }}
        />
        <div
          style={{
            position: "absolute",
            left: `${insets.left * 100}%`,
            top: `${insets.top * 100}%`,
            right: `${insets.right * 100}%`,
            bottom: `${insets.bottom * 100}%`,
            outline: "1px solid #ffffff",
            boxShadow: "0 0 0 2px var(--accent-mark)",
          }}
        />
        {(["top", "bottom", "left", "right"] as const satisfies CropSide[]).map((side) => (
          <CropSideHandle
            key={side}
            side={side}
            crop={insets}
            onDrag={(event) =>
              drag(event, (dx, dy) =>
                movedSide(crop, side, side === "left" || side === "right" ? dx : dy, whole),
              )
            }
          />
        ))}
      </div>
      <ElementToolbar anchorRef={frame} label={t("image.crop")}>
        <Tool
          label={t("image.cropCircle")}
          icon={Circle}
          onClick={() => {
            // The circle is made from the element as already cropped, so a choice not yet written
            // goes into the same step. `giveUp` then keeps the cleanup from writing the plain crop
            // over it.
            const cropped = updatedElement(element, croppedElement(element, whole, crop));
            editInStep(deck, (edit) => edit.updateElement(element.id, { ...circleOf(cropped) }));
            giveUp();
          }}
        />
        <Tool label={t("image.reset")} icon={RotateCcw} onClick={() => setChosen(WHOLE)} />
        <ToolbarLine />
        <Tool label={t("image.cancel")} icon={X} onClick={giveUp} />
        <Tool label={t("image.confirm")} icon={Check} onClick={end} />
      </ElementToolbar>
    </>
  );
}
