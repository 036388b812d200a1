/*
 * Shows a note while the table is offline, and a short one once it is back. A hook turns the
 * online flag into a phase: it counts the seconds away, keeps brief cuts silent, and remembers for
 * a moment that a longer one has ended. The component only picks what to render for that phase.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";

/** How many seconds a connection is away before anybody hears of it. */
const SHORT_CUT_S = 3;
const RESTORED_MS = 3_000;

/** Says for how long the others can't be reached, and when they can again. */
export function ConnectionNote() {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  const isOnline = useTable((state) => state.isOnline);
  const { phase, seconds } = useDisconnection(isOnline);
  if (phase === "restored")
    return (
      <span role="status" className="whitespace-nowrap text-muted">
        {t("pane.restored", "已重新连接")}
      </span>
    );
  if (phase !== "disconnected") return null;
  return (
    <span className="flex items-center gap-1 whitespace-nowrap text-danger">
      <span role="status">{t("pane.offline", "连接已断开")}</span>
      <span aria-hidden className="tabular-nums">
        {t("pane.offlineSeconds", "{{count}} 秒", { count: seconds })}
      </span>
      <Button size="small" variant="ghost" onClick={() => session.reconnect()}>
        {t("common:retry", "重试")}
      </Button>
    </span>
  );
}

type Phase = "none" | "connecting" | "disconnected" | "restored";

/**
 * Away for 2 seconds, the phase is "connecting", which shows nothing, and coming back gives
 * "none". From 3 seconds on it is "disconnected", and coming back gives "restored" until the
 * second effect's timer clears it.
 */
function useDisconnection(isOnline: boolean): { phase: Phase; seconds: number } {
  const [seconds, setSeconds] = useState(0);
  const [isRestored, setIsRestored] = useState(false);
  useEffect(() => {
    if (isOnline) return undefined;
    // Seconds come from the clock, not from counted ticks, since browsers slow down timers in
    // background tabs.
    const since = Date.now();
    // Kept beside the state because the cleanup below would see the seconds of the render in which
    // the effect began, not the latest.
    let passed = 0;
    const timer = setInterval(() => setSeconds((passed = Math.floor((Date.now() - since) / 1_000))), 1_000);
    return () => {
      clearInterval(timer);
      setSeconds(0);
      if (passed >= SHORT_CUT_S) setIsRestored(true);
    };
  }, [isOnline]);
  useEffect(() => {
    if (!isRestored) return undefined;
    const timer = setTimeout(() => setIsRestored(false), RESTORED_MS);
    return () => clearTimeout(timer);
  }, [isRestored]);
  if (isOnline) return { phase: isRestored ? "restored" : "none", seconds: 0 };
  return { phase: seconds >= SHORT_CUT_S ? "disconnected" : "connecting", seconds };
}
