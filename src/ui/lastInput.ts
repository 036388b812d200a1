/** How the person last acted. What opens or closes by the mouse marks no entry and leaves no ring behind. */
let isByPointer = true;

export const wasPointerUsedLast = (): boolean => isByPointer;

// heard before everyone else, for as long as the page lives
for (const type of ["pointerdown", "mousedown", "keydown"])
  globalThis.addEventListener?.(type, () => (isByPointer = type !== "keydown"), true);
