import { memo, useRef } from "react";
import type { SlideElement } from "#protocol/slides/model.ts";
import { useSlideEditorStore } from "../store/deckScope.tsx";
import { ElementContent } from "./elementContent.tsx";
import { type ElementMode, frameStyle } from "./frame.ts";
import { ImageToolbar } from "./pictures/imageToolbar.tsx";

export interface SlideElementViewProps {
  element: SlideElement;
  zIndex?: number;
  mode: ElementMode;
}

/** An element in its frame, which `data-element-id` names. On the canvas it shows that it is held or written in. */
export const SlideElementView = memo(function SlideElementView(props: SlideElementViewProps) {
  const { element, zIndex, mode } = props;
  if (mode === "edit") return <EditedElement {...props} />;
  return (
    <div data-element-id={element.id} style={frameStyle(element, zIndex)}>
      <ElementContent element={element} mode={mode} />
    </div>
  );
});

function EditedElement({ element, zIndex, mode }: SlideElementViewProps) {
  const { id, locked, type } = element;
  const isSelected = useSlideEditorStore(
    ({ selectedElementIds: [first, ...others] }) => first === id && others.length === 0,
  );
  const isEditing = useSlideEditorStore((deck) => deck.editingElementId === id);
  const frame = useRef<HTMLDivElement>(null);
  return (
    <>
      <div
        ref={frame}
        data-element-id={id}
        data-editing={isEditing || undefined}
        style={{
          ...frameStyle(element, isEditing ? IN_FRONT : zIndex),
          cursor: locked ? "not-allowed" : isEditing ? "auto" : "move",
          // a line is caught at its stroke, not wherever its box lies
          pointerEvents: type === "line" ? "none" : undefined,
        }}
      >
        <ElementContent element={element} mode={mode} isSelected={isSelected} isEditing={isEditing} />
      </div>
      {type === "image" && isSelected && !isEditing && !locked && (
        <ImageToolbar element={element} anchorRef={frame} />
      )}
    </>
  );
}

/** A place in front of all other elements, as whoever writes sees all of it. */
const IN_FRONT = 10_000;
