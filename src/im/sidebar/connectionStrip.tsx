/*
 * Warns once the connection has been missing for a full minute without a break, and offers to
 * reconnect by hand. The status store drives one effect, which starts the wait on a loss and
 * undoes it on return.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { reconnectCentrifugo } from "#src/realtime/imClient.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

/** The connection comes back by itself; after so long the person may help. */
const PATIENCE_MS = 60_000;

/** Tells above the conversations that their connection has been away for long. */
export function ConnectionStrip() {
  const { t } = useTranslation("auth");
  // Reduced to a yes or no, so moving between two unconnected states doesn't start the minute
  // again.
  const isConnected = useIMStatusStore(({ status }) => status === "connected");
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    if (isConnected) return undefined;
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    // Each loss gets its own full wait: two gaps of 40 seconds with a connection between them show
    // nothing.
    return () => {
      clearTimeout(timer);
      setLate(false);
    };
  }, [isConnected]);
  // On the first render after a reconnection isLate is still true, as the cleanup hasn't run yet;
  // isConnected hides the strip at once.
  if (isConnected || !isLate) return null;
  return (
    <StatusNotice
      tone="warning"
      title={t("connectionRecoveryFailed.title", "消息服务连接失败")}
      actions={
        <Button variant="secondary" onClick={() => void reconnectCentrifugo()}>
          {t("sessionKicked.reconnect", "重新连接")}
        </Button>
      }
      description={t(
        "connectionRecoveryFailed.description",
        "网络连接持续异常，消息服务无法恢复。请检查网络后重新连接。",
      )}
    />
  );
}
