import { useState } from "react";

/** So soon, a press was meant for what stood there before. */
const UNSEEN_MS = 500;

/** Whether what a component shows has been there long enough to be seen, and to be answered. */
export function useRipe(): () => boolean {
  const [shownAt] = useState(() => performance.now());
  return () => performance.now() - shownAt >= UNSEEN_MS;
}
