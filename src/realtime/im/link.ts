/*
 * Turns the client's events into the status that the interface shows, telemetry about
 * interruptions, and calls to the two reactions. A loss is timed from its first event until the
 * next connect, and presence is emptied only if it outlasts a short delay. Failed attempts are
 * counted while connecting, so that a long struggle ends up shown as disconnected although the
 * client goes on.
 */
import type { Centrifuge } from "centrifuge";
import { IM_ERROR } from "#protocol/im.ts";
import { setIMStatus, useIMStatusStore } from "../imStatus.ts";
import { logTelemetry } from "../telemetry.ts";
import { AUTH_FAILURE_CODES, HOPEFUL_ATTEMPTS, PRESENCE_RESET_MS } from "./constants.ts";
import { log } from "./log.ts";
import { useSpacePresenceStore } from "./spacePresence.ts";

interface LinkReactions {
  onConnected(): void;
  onAuthFailure(): void;
}

/**
 * Says how the connection stands. A lost link shows as "connecting", because the client tries again at once;
 * "disconnected" only comes when it has given up or was told to.
 */
export function followLink(client: Centrifuge, { onConnected, onAuthFailure }: LinkReactions): () => void {
  // Stays 0 until the first connect, which is how a first attempt is told from a lost link.
  let connectedAt = 0;
  /** When the connection was lost; 0 while nothing is. */
  let disconnectedAt = 0;
  let attempts = 0;
  /** How many attempts have failed since somebody asked for the connection. */
  let failures = 0;
  let presenceReset: ReturnType<typeof setTimeout> | undefined;

  function lose(code: number, reason: string): void {
    // One interruption may pass through "connecting" and then "disconnected"; only the first sets
    // the time and is reported.
    if (disconnectedAt !== 0) return;
    disconnectedAt = Date.now();
    const connectedDuration = connectedAt && disconnectedAt - connectedAt;
    logTelemetry("centrifugo", "disconnect", { code, reason, connectedDuration });
    clearTimeout(presenceReset);
    presenceReset = setTimeout(() => useSpacePresenceStore.getState().reset(), PRESENCE_RESET_MS);
  }

  client.on("connecting", ({ code, reason }) => {
    if (connectedAt !== 0) lose(code, reason);
    attempts++;
    failures = 0;
    setIMStatus({ status: "connecting" });
  });

  client.on("connected", (connection) => {
    log.info("connected, client:", connection.client);
    clearTimeout(presenceReset);
    if (disconnectedAt !== 0)
      logTelemetry("centrifugo", "reconnect", {
        attempt: attempts,
        reconnectDuration: Date.now() - disconnectedAt,
      });
    connectedAt = Date.now();
    disconnectedAt = attempts = 0;
    setIMStatus({ status: "connected" });
    onConnected();
  });

  client.on("disconnected", ({ code, reason }) => {
    log.info("disconnected:", code, reason);
    lose(code, reason);
    setIMStatus({ status: "disconnected" });
    if (AUTH_FAILURE_CODES.includes(code)) onAuthFailure();
  });

  client.on("error", ({ error }) => {
    log.warn("connection error:", error);
    if (error.code === IM_ERROR.TOKEN_EXPIRED.code || /unauthorized|forbidden/i.test(error.message))
      return onAuthFailure();
    // Once the status has turned to "disconnected", later errors no longer count. From a fresh
    // start, attempts is 1 on connecting and 6 after the fifth failure, then stays there until the
    // client connects or starts connecting anew.
    if (useIMStatusStore.getState().status !== "connecting") return;
    attempts++;
    if (++failures >= HOPEFUL_ATTEMPTS) setIMStatus({ status: "disconnected" });
  });

  // Call it after disconnecting the client, since that event can set the timer again.
  return () => clearTimeout(presenceReset);
}
