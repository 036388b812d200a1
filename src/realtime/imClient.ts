/**
 * The messaging connection: what happens in conversations, who is there, and what concerns the user. The
 * conversations' room says what becomes of it.
 */
export {
  disconnectCentrifugo,
  getCentrifugoClient,
  reconnectCentrifugo,
  subscribeChat,
  subscribeSpace,
  unsubscribeChat,
  unsubscribeSpace,
} from "./im/connection.ts";
export { fillIMPort, type IMPort } from "./im/port.ts";
export { useSpacePresenceStore } from "./im/spacePresence.ts";
