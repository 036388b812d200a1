import { closestCenter, type CollisionDetection, pointerWithin } from "@dnd-kit/core";

/** Names of the places for fields: what the form asks for, and the list of what it doesn't. */
export const CANVAS = "form-canvas";
export const SIDEBAR = "form-sidebar";

/** The gap between two fields, in pixels. */
const GAP_PX = 12;

/** A field counts before the list in which it stands, also just beside it. */
export const findPlace: CollisionDetection = (args) => {
  const { active, pointerCoordinates: pointer, droppableContainers, droppableRects } = args;
  const isList = ({ id }: { id: string | number }) => id === CANVAS || id === SIDEBAR;
  const found = pointer ? pointerWithin(args) : closestCenter(args);
  const sorted = found.toSorted((one, other) => Number(isList(one)) - Number(isList(other)));
  if (!pointer || sorted[0]?.id !== CANVAS) return sorted;
  // a field takes the place of the one on which it lands: coming from above, that is the upper one
  const isFromAbove = (droppableRects.get(active.id)?.top ?? Infinity) < pointer.y;
  const beside = droppableContainers.find((container) => {
    const { top = Infinity, bottom = -Infinity } = droppableRects.get(container.id) ?? {};
    const distance = isFromAbove ? pointer.y - bottom : top - pointer.y;
    return !isList(container) && distance >= 0 && distance <= GAP_PX;
  });
  return beside ? [{ id: beside.id }, ...sorted] : sorted;
};
