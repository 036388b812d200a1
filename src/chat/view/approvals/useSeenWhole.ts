import { useEffect, useRef, useState } from "react";

/** How near to its end a text counts as read: less than a line. */
const NEAR_END_PX = 8;
/**
 * How far one step scrolls, as a share of the page: as much of the last one stays in sight as one needs to go on
 * reading.
 */
const PAGE = 0.85;

/** How soon after it came in sight nobody has read a text. */
const UNREAD_MS = 500;

/** Whether a person has had all of a box in sight that scrolls, from its first line to its last. */
export function useSeenWhole() {
  const box = useRef<HTMLDivElement>(null);
  const seenAt = useRef(Infinity);
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    const element = box.current;
    if (!element || isSeen) return;
    const look = () => {
      if (element.scrollTop + element.clientHeight < element.scrollHeight - NEAR_END_PX) return;
      seenAt.current = performance.now();
      setSeen(true);
    };
    look();
    const watching = new ResizeObserver(look);
    watching.observe(element);
    element.addEventListener("scroll", look, { passive: true });
    return () => {
      watching.disconnect();
      element.removeEventListener("scroll", look);
    };
  }, [isSeen]);
  return {
    box,
    isSeen,
    isRead: () => performance.now() - seenAt.current >= UNREAD_MS,
    goOn: () => box.current?.scrollBy({ top: box.current.clientHeight * PAGE, behavior: "smooth" }),
  };
}
