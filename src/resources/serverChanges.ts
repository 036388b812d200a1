import { useEffect, useEffectEvent, useRef } from "react";
import { useResourceEventStream } from "#src/spaces/resourceEvents.ts";
import { useContextItemsStore } from "#src/spaces/useContextItemsStore.ts";

/** How often a list is read again at most, however much happens. */
const PAUSE_MS = 500;

/**
 * Reads a list again when something in it may have changed, at once and then after pauses. Not while it is held: nobody
 * looks at it, or somebody is in the middle of something that a new row would disturb. Folders of a space need its id:
 * what colleagues do to them is told there, and not to each person.
 */
export function useServerChanges(
  readAgain: () => void,
  isHeld: boolean,
  spaceId: string | null = null,
): void {
  useResourceEventStream({
    spaceId,
    enabled: spaceId !== null,
    onReconnected: ({ complete }) => complete || tellLists(),
  });
  const isDue = useRef(false);
  const read = useEffectEvent(readAgain);
  useEffect(() => {
    if (isHeld)
      return useContextItemsStore.subscribe(() => {
        isDue.current = true;
      });
    let pause: ReturnType<typeof setTimeout> | undefined;
    const next = () => {
      pause = undefined;
      if (!isDue.current) return;
      isDue.current = false;
      read();
      pause = setTimeout(next, PAUSE_MS);
    };
    next();
    const end = useContextItemsStore.subscribe(() => {
      isDue.current = true;
      if (!pause) next();
    });
    return () => {
      clearTimeout(pause);
      end();
    };
  }, [isHeld]);
}

/** Tells the lists that this window has changed something itself: the server's word would come a moment later. */
export const tellLists = (): void => useContextItemsStore.getState().noteMissed();
