import { useCallback, useEffect, useRef, useState } from "react";

/** How long the server waits before it sends the same person another code. */
const RESEND_SECONDS = 60;

/** Counts seconds down to 0. */
export function useCountdown(seconds = RESEND_SECONDS) {
  const [countdown, setCountdown] = useState(0);
  const timer = useRef<ReturnType<typeof setInterval>>(undefined);

  /** Stops the countdown where it is. */
  const clear = useCallback(() => clearInterval(timer.current), []);
  const start = useCallback(
    (from = seconds) => {
      clear();
      let left = from;
      setCountdown(left);
      timer.current = setInterval(() => {
        left = Math.max(left - 1, 0);
        if (left === 0) clear();
        setCountdown(left);
      }, 1_000);
    },
    [clear, seconds],
  );
  useEffect(() => clear, [clear]);
  return { countdown, start, clear, isActive: countdown > 0 };
}
