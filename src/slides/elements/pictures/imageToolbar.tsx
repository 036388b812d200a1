import { Circle, Crop, ImageUp, Square, Trash2 } from "lucide-react";
import { type RefObject, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { editElement } from "../editElement.ts";
import { ElementToolbar, Tool, ToolbarLine } from "../elementToolbar.tsx";
import { circleOf, uncropped } from "./crop.ts";
import { storePicture } from "./storePicture.ts";

export interface ImageToolbarProps {
  element: SlideImageElement;
  anchorRef: RefObject<Element | null>;
}

/** What can be done with a picture that is held by itself. */
export function ImageToolbar({ element, anchorRef }: ImageToolbarProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const chooser = useRef<HTMLInputElement>(null);
  const { id, clip } = element;
  const replace = async (file: File) => {
    const deckId = deck.store.getState().presentation?.id;
    if (!deckId) return;
    try {
      const src = await storePicture(deckId, file);
      editElement(deck, id, { src, clip: undefined, imageType: undefined, altText: undefined });
    } catch (error) {
      toastFailure(error, t("image.loadFailed"));
    }
  };
  const remove = () => {
    const { presentation, deleteElements } = deck.store.getState();
    if (presentation) deck.history.getState().pushSnapshot(presentation.pages);
    deleteElements([id]);
  };
  return (
    <ElementToolbar anchorRef={anchorRef} label={t("element.type.image")}>
      <Tool label={t("image.crop")} icon={Crop} onClick={() => deck.store.getState().setEditing(id)} />
      {clip ? (
        <Tool
          label={t("image.removeCrop")}
          icon={Square}
          onClick={() => editElement(deck, id, uncropped(element))}
        />
      ) : (
        <Tool
          label={t("image.cropCircle")}
          icon={Circle}
          onClick={() => editElement(deck, id, circleOf(element))}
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
          const file = target.files?.[0];
          if (file) void replace(file);
          target.value = "";
        }}
      />
    </ElementToolbar>
  );
}
