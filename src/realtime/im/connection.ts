import type { Centrifuge } from "centrifuge";
import type { IMConnectData } from "#protocol/im.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { setIMStatus } from "../imStatus.ts";
import { type AuthRecovery, createAuthRecovery } from "./authRecovery.ts";
import { hearChat, leaveChat } from "./chatChannels.ts";
import { followLink } from "./link.ts";
import { MAX_RECONNECT_DELAY_MS } from "./constants.ts";
import { log } from "./log.ts";
import { imPort } from "./port.ts";
import { SpaceChannels } from "./spaceChannels.ts";
import { useSpacePresenceStore } from "./spacePresence.ts";

/** One user's connection. The next user gets another one, so that nothing is left over for them. */
interface Connection {
  client: Centrifuge;
  spaces: SpaceChannels;
  recovery: AuthRecovery;
  end(): void;
}

let opening: Promise<Centrifuge> | undefined;
let connection: Connection | undefined;
/** Changes with the sign-out: what was asked before belongs to somebody else. */
let owner = {};
/** Conversations to follow as soon as there is a connection, and again after each interruption. */
const wantedChats = new Set<string>();

/** The window's one client. The protocol's library loads with the first use. */
const getCentrifugoClient = (): Promise<Centrifuge> => (opening ??= open());

export function subscribeChat(conversationId: string): void {
  wantedChats.add(conversationId);
  if (connection) hearChat(connection.client, conversationId);
  else log.warn("subscribeChat deferred until Centrifugo is ready", conversationId);
}

export function unsubscribeChat(conversationId: string): void {
  wantedChats.delete(conversationId);
  if (connection) leaveChat(connection.client, conversationId);
}

/** Watches who of a space's people is there, until each caller has called `unsubscribeSpace`. False: not yet. */
export function subscribeSpace(spaceId: string): boolean {
  connection?.spaces.acquire(spaceId);
  return connection !== undefined;
}

export function unsubscribeSpace(spaceId: string): void {
  connection?.spaces.release(spaceId);
}

/** Connects now rather than after the client's own wait. */
export async function reconnectCentrifugo(): Promise<void> {
  if (!accounts().userId()) return;
  const client = await getCentrifugoClient();
  if (client !== connection?.client || connection.recovery.hurry()) return;
  if (client.state === "connecting") client.disconnect();
  client.connect();
}

/** Ends the connection until somebody reconnects. */
export function disconnectCentrifugo(): void {
  connection?.client.disconnect();
}

async function open(): Promise<Centrifuge> {
  const askedBy = owner;
  const { Centrifuge } = await loadAgain(() => import("centrifuge")).catch((error) => {
    if (askedBy === owner) opening = undefined;
    throw error;
  });
  const client = new Centrifuge(buildEnvironment.BUILD_CENTRIFUGO_WS_URL, {
    data: { token: apiService.authToken ?? "" } satisfies IMConnectData,
    getData: async (): Promise<IMConnectData> => ({ token: await currentToken() }),
    // renews the sign-in of a connection that stays open
    getToken: currentToken,
    maxReconnectDelay: MAX_RECONNECT_DELAY_MS,
  });
  if (askedBy === owner) connection = start(client);
  return client;
}

function start(client: Centrifuge): Connection {
  const recovery = createAuthRecovery({ pause: () => client.disconnect(), resume: () => client.connect() });
  const stopFollowing = followLink(client, {
    onConnected() {
      for (const conversationId of wantedChats) hearChat(client, conversationId);
      imPort().onConnected();
    },
    onAuthFailure: recovery.start,
  });
  client.on("publication", ({ data }) => imPort().onPersonalPublication(data));
  return {
    client,
    recovery,
    spaces: new SpaceChannels(client),
    end() {
      recovery.end();
      client.disconnect();
      stopFollowing();
    },
  };
}

const currentToken = async (): Promise<string> => (await apiService.ensureAccessToken()) ?? "";

registerResetAction("im-connection", "reset", () => {
  owner = {};
  connection?.end();
  connection = opening = undefined;
  wantedChats.clear();
  useSpacePresenceStore.getState().reset();
  setIMStatus({ status: "disconnected", isSignInExpired: false });
});
