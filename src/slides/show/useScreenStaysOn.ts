import { useEffect } from "react";

/** Keeps the screen on: nobody touches the machine while they speak, and it would go dark. */
export function useScreenStaysOn(): void {
  useEffect(() => {
    let isOver = false;
    let lock: WakeLockSentinel | undefined;
    // refused when the battery is low; the browser ends it whenever the window is out of sight
    const keep = async () => {
      if (document.visibilityState !== "visible" || (lock && !lock.released)) return;
      lock = await navigator.wakeLock?.request("screen").catch(() => undefined);
      if (isOver) await lock?.release();
    };
    void keep();
    const keepAgain = () => void keep();
    document.addEventListener("visibilitychange", keepAgain);
    return () => {
      isOver = true;
      document.removeEventListener("visibilitychange", keepAgain);
      void lock?.release();
    };
  }, []);
}
