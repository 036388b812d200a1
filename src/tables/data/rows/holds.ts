/** Keeps what shows as it is while somebody holds it, as by a card that is carried over a board. */
export function createHolds(onLetGo: () => void) {
  let count = 0;
  return {
    isHeld: () => count > 0,
    /** Holds what shows until the returned function is called; `onLetGo` when nobody holds it any more. */
    hold(): () => void {
      count++;
      let isHeld = true;
      return () => {
        if (!isHeld) return;
        isHeld = false;
        count--;
        if (count === 0) onLetGo();
      };
    },
  };
}
