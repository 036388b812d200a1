import { type PointerEvent, useRef, useState } from "react";

export interface PanOffset {
  x: number;
  y: number;
}

interface Drag {
  pointerId: number;
  from: PanOffset;
  offset: PanOffset;
}

const CENTRE: PanOffset = { x: 0, y: 0 };

/** Lets a picture that is larger than its place be moved. Another one (`resetKey`) begins in the middle. */
export function useLightboxImagePan(scale: number, resetKey: string) {
  const isEnabled = scale > 1;
  const [offset, setOffset] = useState(CENTRE);
  const [isDragging, setDragging] = useState(false);
  const drag = useRef<Drag | undefined>(undefined);

  const key = `${resetKey}/${isEnabled}`;
  const [shownKey, setShownKey] = useState(key);
  if (shownKey !== key) {
    setShownKey(key);
    setOffset(CENTRE);
    setDragging(false);
  }

  return {
    offset,
    isDragging,
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (!isEnabled || !event.isPrimary) return;
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = { pointerId: event.pointerId, from: { x: event.clientX, y: event.clientY }, offset };
      setDragging(true);
    },
    onPointerMove({ pointerId, clientX, clientY, currentTarget }: PointerEvent<HTMLElement>) {
      if (!isDragging || drag.current?.pointerId !== pointerId) return;
      const { from, offset: start } = drag.current;
      const moved = { x: start.x + clientX - from.x, y: start.y + clientY - from.y };
      const { offsetWidth: width, offsetHeight: height } = currentTarget;
      setOffset(clampPan(moved, scale, { width, height }));
    },
    /** Ends the movement, also when the pointer is taken away. */
    onPointerUp({ pointerId }: PointerEvent<HTMLElement>) {
      if (drag.current?.pointerId !== pointerId) return;
      drag.current = undefined;
      setDragging(false);
    },
  };
}

export type LightboxImagePan = ReturnType<typeof useLightboxImagePan>;

/** Keeps a picture from being moved too far: each edge can come to where it is at the original size, and no farther. */
export function clampPan(
  { x, y }: PanOffset,
  scale: number,
  size: { width: number; height: number },
): PanOffset {
  const within = (value: number, length: number) => {
    const most = (Math.max(0, scale - 1) * length) / 2;
    return Math.max(-most, Math.min(value, most));
  };
  return { x: within(x, size.width), y: within(y, size.height) };
}
