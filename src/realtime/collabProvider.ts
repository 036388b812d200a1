/**
 * The connection of one collaborative document. It brings the document library with it: screens that only show
 * how documents stand use collabStatus.ts and collabServices.ts.
 */
export { CollabProvider } from "./collab/provider.ts";
export type { CollabPeer, CollabUser } from "./collab/presence.ts";
export {
  type CollabProviderOptions,
  type CollabProviderState,
  isNonRetryableCollabError,
} from "./collab/state.ts";
export type { StatelessMessage } from "./collab/listeners.ts";
