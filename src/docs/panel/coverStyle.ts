import type { CSSProperties } from "react";
import type { DocumentRecord } from "#protocol/api/document.ts";

/** Which part of the picture shows, and how large. */
export interface CoverPlace {
  /** Where the picture stands from its left and upper edge, as parts of what doesn't fit. */
  positionX: number;
  positionY: number;
  /** How large the picture is drawn; 1 fills the cover. */
  scale: number;
}

export const MAX_COVER_SCALE = 3;

/** "cover_position" stands in the document itself, in percent; the rest in its properties. */
export function coverPlaceOf({
  cover_position,
  properties,
}: Pick<DocumentRecord, "cover_position" | "properties">): CoverPlace {
  return {
    positionX: clampCoverPosition(properties["cover_position_x"]),
    positionY: clampCoverPosition(cover_position / 100),
    scale: clampCoverScale(properties["cover_scale"]),
  };
}

export const coverFields = (
  { positionX, positionY, scale }: CoverPlace,
  properties: Record<string, unknown>,
) => ({
  cover_position: clampCoverPosition(positionY) * 100,
  properties: {
    ...properties,
    cover_position_x: clampCoverPosition(positionX),
    cover_scale: clampCoverScale(scale),
  },
});

export const clampCoverPosition = (value: unknown): number =>
  Number.isFinite(value) ? Math.min(Math.max(value as number, 0), 1) : 0.5;

const clampCoverScale = (value: unknown): number =>
  Number.isFinite(value) ? Math.min(Math.max(value as number, 1), MAX_COVER_SCALE) : 1;

/** The style of the picture within a document's cover, which it always fills. */
export function coverStyle({ positionX, positionY, scale }: CoverPlace): CSSProperties {
  const place = `${positionX * 100}% ${positionY * 100}%`;
  return { objectPosition: place, transformOrigin: place, transform: `scale(${scale})` };
}
