/*
 * Keeps one entry per connection for the session in view. An update sets or clears it and the end
 * of the connection removes it, so closed windows leave nothing behind.
 */
import { GATEWAY_MESSAGE } from "#protocol/gateway.ts";
import { z } from "zod";
import type { GatewayDesk } from "../core/gatewayDesk.ts";

const request = z.object({ session_id: z.string().max(200).nullable() });

/** Knows which chat session each window has before it. */
export function followPresence(gateway: GatewayDesk) {
  const inView = new Map<string, { userId: string; sessionId: string }>();

  gateway.answer(GATEWAY_MESSAGE.PRESENCE, ({ who, connectionId, payload }) => {
    const { session_id: sessionId } = request.parse(payload);
    if (sessionId) inView.set(connectionId, { userId: who.userId, sessionId });
    else inView.delete(connectionId);
    return { session_id: sessionId };
  });
  gateway.onConnectionEnd((connectionId) => inView.delete(connectionId));

  // A session that is open in two windows is listed twice.
  gateway.sessionsInView = (userId) =>
    [...inView.values()].filter((view) => view.userId === userId).map(({ sessionId }) => sessionId);
}
