/**
 * The messaging connection: what happens in conversations, who is there, and what concerns the user. The
 * conversations' room says what becomes of it.
 */
export {
  disconnectCentrifugo,
  reconnectCentrifugo,
  subscribeChat,
  subscribeSpace,
  unsubscribeChat,
  unsubscribeSpace,
} from "./im/connection.ts";
export { fillIMPort } from "./im/port.ts";
export { useSpacePresenceStore } from "./im/spacePresence.ts";
