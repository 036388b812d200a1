import { useEffect, useState } from "react";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("SlideEditorHost");

/** The first moments of a connection belong to what people are looking at elsewhere. */
const AFTER_GATEWAY_MS = 1_500;
const AFTER_NETWORK_MS = 2_000;

/** Grows each time when what could not be loaded is worth another try: the server can be reached again. */
export function useReloadAfterRecovery({
  hasError,
  enabled = true,
}: {
  hasError: boolean;
  enabled?: boolean;
}) {
  const [count, setCount] = useState(0);
  const isConnected = useConnectionStateStore(({ phase }) => phase === "connected");
  const [wasDown, setWasDown] = useState(!isConnected);
  if (!isConnected && !wasDown) setWasDown(true);

  const isDue = enabled && hasError && isConnected && wasDown;
  useEffect(() => {
    if (!isDue) return undefined;
    log.info("Agent Gateway recovered with pending error, triggering reload");
    const timer = setTimeout(() => {
      setWasDown(false);
      setCount((before) => before + 1);
    }, AFTER_GATEWAY_MS);
    return () => clearTimeout(timer);
  }, [isDue]);

  useEffect(() => {
    if (!enabled || !hasError) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reload = () => {
      log.info("network online with pending error, triggering reload");
      clearTimeout(timer);
      timer = setTimeout(() => setCount((before) => before + 1), AFTER_NETWORK_MS);
    };
    window.addEventListener("online", reload);
    return () => {
      clearTimeout(timer);
      window.removeEventListener("online", reload);
    };
  }, [enabled, hasError]);
  return count;
}
