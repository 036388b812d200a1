/** A square section of a picture. Lengths are pixels of the picture itself. */

export interface Size {
  width: number;
  height: number;
}

export interface Section {
  left: number;
  top: number;
  side: number;
}

/** The largest square in the middle. */
export function wholeSection({ width, height }: Size): Section {
  const side = Math.min(width, height);
  return { left: (width - side) / 2, top: (height - side) / 2, side };
}

export function moveSection(picture: Size, section: Section, right: number, down: number): Section {
  return keepInside(picture, { ...section, left: section.left + right, top: section.top + down });
}

/** Shows the picture `zoom` times as large as the largest square does, around the same middle. */
export function zoomSection(picture: Size, section: Section, zoom: number): Section {
  const side = wholeSection(picture).side / zoom;
  const inset = (section.side - side) / 2;
  return keepInside(picture, { left: section.left + inset, top: section.top + inset, side });
}

function keepInside({ width, height }: Size, { left, top, side }: Section): Section {
  return {
    left: Math.min(Math.max(left, 0), width - side),
    top: Math.min(Math.max(top, 0), height - side),
    side,
  };
}
