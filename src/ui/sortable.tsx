import {
  type Active,
  type Announcements,
  DndContext,
  type DndContextProps,
  DragOverlay,
  KeyboardSensor,
  MouseSensor,
  type Over,
  TouchSensor,
  useDndContext,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import {
  SortableContext,
  type SortableContextProps,
  sortableKeyboardCoordinates,
  type SortableData,
  useSortable,
} from "@dnd-kit/sortable";
import { CSS } from "@dnd-kit/utilities";
import {
  type CSSProperties,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useEffect,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { useKitTexts } from "./kitTexts.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

/** A press held this long starts a drag, unless the finger is already scrolling. */
const HOLD = { delay: 250, tolerance: 5 };
/** From how far on a press drags: less is a click. */
const MOVE = { distance: 8 };
/** The keys for dragging. Enter stays free: it opens the item that has the focus. */
const DRAG_KEYS = { start: ["Space"], cancel: ["Escape"], end: ["Space", "Enter", "Tab"] };

/** Sensors for dragging by the pointer alone, for what has keys of its own. */
export const usePointerSensors = () =>
  useSensors(
    useSensor(TouchSensor, { activationConstraint: HOLD }),
    useSensor(MouseSensor, { activationConstraint: MOVE }),
  );

/** The area in which things are dragged; takes everything that the toolkit's context takes. */
export function DndProvider({ children, ...props }: DndContextProps) {
  const t = useKitTexts();
  const [isPressed, setPressed] = useState(false);
  const sensors = useSensors(
    useSensor(TouchSensor, { activationConstraint: HOLD }),
    useSensor(MouseSensor, { activationConstraint: MOVE }),
    useSensor(KeyboardSensor, {
      coordinateGetter: sortableKeyboardCoordinates,
      keyboardCodes: DRAG_KEYS,
      scrollBehavior: "auto",
    }),
  );
  return (
    <DndContext
      sensors={sensors}
      accessibility={{
        announcements: announcementsIn(t),
        screenReaderInstructions: { draggable: t("sortable.instructions") },
        // whoever has pressed elsewhere goes on there
        restoreFocus: !isPressed,
      }}
      {...props}
    >
      <PressLetsGo tell={setPressed} />
      {children}
    </DndContext>
  );
}

/** Puts back what somebody carries by the keys when they take the mouse: they have forgotten it. */
function PressLetsGo({ tell }: { tell: (isPressed: boolean) => void }) {
  const { activatorEvent } = useDndContext();
  const isByKeys = activatorEvent instanceof KeyboardEvent;
  useEffect(() => {
    if (!isByKeys) return undefined;
    tell(false);
    const letGo = () => {
      tell(true);
      // the toolkit lets go when the window is hidden, and has no other way to be told
      window.dispatchEvent(new Event("visibilitychange"));
    };
    window.addEventListener("pointerdown", letGo, true);
    return () => window.removeEventListener("pointerdown", letGo, true);
  }, [isByKeys, tell]);
  return null;
}

export interface DndOverlayContainerProps extends SortableContextProps {
  /** What follows the pointer; without it the child whose `id` is that of the dragged item. */
  overlayRender?: (active: Active) => ReactNode;
}

/** A list whose items change places. */
export function DndOverlayContainer({ overlayRender, children, ...rest }: DndOverlayContainerProps) {
  const { active } = useDndContext();
  const container = useOverlayContainer();
  const items = flatten(children);
  // a fixed element among the items: nothing tells what the overlay would have to show
  const hasFixedElement = Array.isArray(children) && items.some((item) => item.key === null);
  return (
    <SortableContext {...rest}>
      {children}
      {!hasFixedElement &&
        createPortal(
          <DragOverlay className="pointer-events-none cursor-grabbing">
            {active &&
              (overlayRender ? overlayRender(active) : items.find((item) => item.props.id === active.id))}
          </DragOverlay>,
          container ?? document.body,
        )}
    </SortableContext>
  );
}

type SortableState = ReturnType<typeof useSortable>;

export interface SortableItemProps {
  id: string | number;
  disabled?: boolean;
  style?: CSSProperties;
  /** Put `setNodeRef` and `style` on the item, `attributes` and `listeners` on what starts the drag. */
  children: (sortable: SortableState & { style: CSSProperties }) => ReactNode;
}

/** One item of the list. It moves, but never stretches while others move. */
export function SortableItem({ id, disabled, style, children }: SortableItemProps) {
  const sortable = useSortable({ id, disabled });
  const { transform, transition } = sortable;
  // a tab remains a tab for screen readers, which would else call it "sortable", and in English
  const attributes = { ...sortable.attributes, "aria-roledescription": undefined as never };
  const translation = transform && CSS.Transform.toString({ ...transform, scaleX: 1, scaleY: 1 });
  return children({
    ...sortable,
    attributes,
    style: { transition, transform: translation ?? undefined, ...style },
  });
}

type Item = ReactElement<{ id?: string | number }>;

function flatten(children: ReactNode): Item[] {
  if (Array.isArray(children)) return children.flatMap(flatten);
  return isValidElement(children) ? [children as Item] : [];
}

/** What a screen reader says during a drag. Positions mean something to a person, ids do not. */
function announcementsIn(t: ReturnType<typeof useKitTexts>): Announcements {
  const placeOf = (target: Active | Over | null) => {
    const place = (target?.data.current as SortableData | undefined)?.sortable;
    return place && { position: place.index + 1, total: place.items.length };
  };
  const say = (
    key: "sortable.lifted" | "sortable.moved" | "sortable.dropped",
    target: Active | Over | null,
  ) => {
    const place = placeOf(target);
    return place && t(key, place);
  };
  return {
    onDragStart: ({ active }) => say("sortable.lifted", active),
    onDragOver: ({ over }) => say("sortable.moved", over),
    onDragEnd: ({ active, over }) => say("sortable.dropped", over ?? active),
    onDragCancel: () => t("sortable.cancelled"),
  };
}
