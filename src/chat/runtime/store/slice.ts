import type { ChatState } from "../useChatStore.ts";

/**
 * The chat's store is made of slices: each has its own state and plain writers for it. What takes time (sending,
 * loading, selecting) is a function in the room that owns it.
 */
export interface SliceAccess {
  get(): ChatState;
  /** A function that returns its own argument changes nothing and tells nobody. */
  set(change: Partial<ChatState> | ((state: ChatState) => Partial<ChatState>)): void;
}
