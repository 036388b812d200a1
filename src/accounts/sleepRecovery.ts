/*
 * Ties the host's suspend and resume events to the window's two realtime connections and the
 * device heartbeat. On suspend the heartbeat stops, the connections close and the connection state
 * turns to disconnected. On resume the connections are reopened at once, while the heartbeat
 * follows after a delay.
 */
import { useEffect } from "react";
import { norvane } from "#src/bridge/host.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { getGateway, reconnectGateway } from "#src/realtime/gateway.ts";
import { disconnectCentrifugo, reconnectCentrifugo } from "#src/realtime/imClient.ts";
import { createLogger } from "#src/services/log.ts";
import { runResetActions } from "#src/services/resets.ts";
import { HEARTBEAT_AFTER_WAKE_MS } from "./connectionRecovery/constants.ts";
import { startDeviceHeartbeat, stopDeviceHeartbeat } from "./deviceHeartbeat.ts";
import { useDeviceStore } from "./deviceStore.ts";

const log = createLogger("SleepRecovery");

/** Closes the connections ahead of the machine's sleep, and opens them afterwards. Called once a window. */
export function useSleepRecovery(): void {
  useEffect(followSleep, []);
}

function followSleep(): () => void {
  const system = norvane()?.system;
  let heartbeat: ReturnType<typeof setTimeout> | undefined;
  // Without a host, or with one that lacks these events, the entries are undefined and the
  // clean-up skips them.
  const endings = [
    system?.onSuspend?.(fallAsleep),
    system?.onResume?.(() => {
      wakeUp();
      // A second resume within the delay replaces the timer, so the heartbeat is started once and
      // not twice.
      clearTimeout(heartbeat);
      heartbeat = setTimeout(showDevice, HEARTBEAT_AFTER_WAKE_MS);
    }),
  ];
  return () => {
    for (const end of endings) end?.();
    clearTimeout(heartbeat);
  };
}

function fallAsleep(): void {
  log.info("系统即将休眠，停止心跳并关闭连接");
  stopDeviceHeartbeat();
  // A failure here is only logged: the gateway must still be closed and the state still set to
  // disconnected.
  try {
    disconnectCentrifugo();
  } catch (error) {
    log.warn("Centrifugo disconnect failed:", error);
  }
  getGateway().close();
  // much may have happened until the next connection: what depends on it is then loaded anew
  useConnectionStateStore.getState().setDisconnected();
}

function wakeUp(): void {
  log.info("系统已唤醒，开始恢复连接");
  reconnectGateway();
  // Not awaited: the reset actions below start before either connection is known to be back.
  reconnectCentrifugo().catch((error) => log.warn("Centrifugo reconnect failed:", error));
  void runResetActions("awake", undefined);
}

/**
 * Reads the registration when the timer fires, not at the wake, so a device registered in between
 * just gets its heartbeat.
 */
function showDevice(): void {
  const { registered, registerDevice } = useDeviceStore.getState();
  if (registered) {
    startDeviceHeartbeat();
    log.info("心跳已重启");
  } else {
    void registerDevice();
    log.info("设备未注册，触发补注册");
  }
}
