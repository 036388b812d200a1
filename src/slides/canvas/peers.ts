/** Somebody else who has the deck open. */
export interface SlidePeer {
  userId: string;
  userName: string;
  /** The person's colour; missing, it is that of their avatar. */
  userColor?: string;
  userType: "user" | "agent";
  pageId: string;
  /** The elements that the person has selected there. */
  elementIds: readonly string[];
  /** The element in which they are writing. */
  editing?: string;
  /** The cell, if that is a table. */
  cell?: string;
  /** The page to whose notes they are writing. */
  notes?: string;
}
