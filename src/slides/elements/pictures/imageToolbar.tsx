/*
 * Offers the actions for a single picture: cropping, a circle or the removal of its clip, another
 * file, deletion. Cropping only marks the element as being edited, and the other actions write to
 * the deck through `editInStep`. A new file comes from a hidden input that the replace tool
 * clicks; it is checked and stored before the element changes.
 */
import { Circle, Crop, ImageUp, Square, Trash2 } from "lucide-react";
import { type RefObject, use, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { validateUploadFile } from "#src/services/uploadRules.ts";
import { tellMediaError } from "../../host/tellMediaError.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { isImageFile, storeImage } from "../../canvas/images/insertImages.ts";
import { editInStep } from "../../store/editInStep.ts";
import { PictureUpload } from "../assets.ts";
import { ToolbarLine } from "#src/ui/toolbar.tsx";
import { ElementToolbar, Tool } from "../elementToolbar.tsx";
import { circleOf, uncropped } from "./crop.ts";

export interface ImageToolbarProps {
  element: SlideImageElement;
  anchorRef: RefObject<Element | null>;
}

/** What can be done with a picture that is held by itself. */
export function ImageToolbar({ element, anchorRef }: ImageToolbarProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const upload = use(PictureUpload);
  const chooser = useRef<HTMLInputElement>(null);
  const { id, clip } = element;
  const replace = async (file: File) => {
    const verdict = validateUploadFile(file, "IMAGE");
    // A refused file ends here with a message, before anything is stored or the element touched.
    if (!verdict.valid) return tellMediaError("validation", verdict.reason);
    const { src, fallback } = await storeImage(file, upload && (() => upload(file, element)));
    // Goes into the same update as `src`, so that the mark and the address it belongs to change
    // together. A false `fallback` is written as undefined.
    const offlinePendingUpload = fallback || undefined;
    editInStep(deck, (edit) => edit.updateElement(id, { src, offlinePendingUpload }));
  };
  const remove = () => editInStep(deck, (edit) => edit.deleteElements([id]));
  return (
    <ElementToolbar anchorRef={anchorRef} label={t("element.type.image")}>
      <Tool label={t("image.crop")} icon={Crop} onClick={() => deck.store.getState().setEditing(id)} />
      {clip ? (
        <Tool
          label={t("image.removeCrop")}
          icon={Square}
          onClick={() => editInStep(deck, (edit) => edit.updateElement(id, uncropped(element)))}
        />
      ) : (
        <Tool
          label={t("image.cropCircle")}
          icon={Circle}
          onClick={() => editInStep(deck, (edit) => edit.updateElement(id, circleOf(element)))}
        />
      )}
      <Tool label={t("image.replace")} icon={ImageUp} onClick={() => chooser.current?.click()} />
      <ToolbarLine />
      <Tool label={t("image.delete")} icon={Trash2} onClick={remove} />
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        hidden
        onChange={({ target }) => {
          // The file is taken out before the input is emptied. Without the emptying, choosing the
          // same file a second time would raise no change event.
          const file = target.files?.[0];
          if (file && isImageFile(file)) void replace(file);
          target.value = "";
        }}
      />
    </ElementToolbar>
  );
}
