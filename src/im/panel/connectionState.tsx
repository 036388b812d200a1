/*
 * Shows a small notice once the connection has been other than "connected" for AWAY_MS on end, so
 * that short drops pass unseen. The status comes from a store, useIsLong turns it into a delayed
 * flag, and the status itself chooses the words and the colour.
 */
import { WifiOff } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { cx } from "#src/ui/className.ts";
import { AWAY_MS } from "../model/constants.ts";

/** Over the upper edge of the messages while nothing new can arrive. */
export function ConnectionState() {
  const { t } = useTranslation("kivchat");
  const status = useIMStatusStore((state) => state.status);
  const isAway = useIsLong(status !== "connected");
  // The flag falls only in the effect's cleanup, after the first render with the connection back.
  // The second check hides the notice already in that render.
  if (!isAway || status === "connected") return null;
  const isConnecting = status === "connecting";
  return (
    <p
      role="status"
      className={cx(
        "absolute top-2 left-1/2 z-(--layer-panel) flex -translate-x-1/2 items-center gap-2 rounded-full bg-raised px-3 py-1 text-sm shadow-floating",
        isConnecting ? "text-warning" : "text-danger",
      )}
    >
      {isConnecting ? (
        <span aria-hidden className="size-1.5 animate-pulse rounded-full bg-warning-mark" />
      ) : (
        <WifiOff size={14} aria-hidden />
      )}
      {isConnecting ? t("connecting", "正在连接…") : t("disconnected", "连接已断开")}
    </p>
  );
}

function useIsLong(isAway: boolean): boolean {
  const [isLong, setLong] = useState(false);
  // Going from "connecting" to another unconnected status leaves isAway true, so the timer runs on
  // instead of starting again.
  useEffect(() => {
    if (!isAway) return undefined;
    const timer = setTimeout(() => setLong(true), AWAY_MS);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [isAway]);
  return isLong;
}
