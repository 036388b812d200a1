import type { ResourceRole } from "#protocol/api/resource.ts";
import { isAtLeast } from "../access/roles.ts";
import type { Actor } from "../core/resourceDesk.ts";

/** What people comment on: a resource, or a part of it such as a record of a table. */
export interface CommentPlace {
  organization_id: string;
  type: string;
  id: string;
  /** The part of the thing that comments are about; empty for the whole. */
  part: string;
}

/** Somebody at a commented place. Whoever may read one comments on it. */
export interface Commenter {
  who: Actor;
  role: ResourceRole;
  /** Whether nothing is said there any more, as in an archived resource. */
  isClosed: boolean;
}

/** Whether somebody may delete a comment: authors and managers do, editors resolve. */
export const mayDelete = ({ who, role, isClosed }: Commenter, comment: { author_id: string }) =>
  !isClosed && (comment.author_id === who.userId || role === "manager");

/** Whether somebody may edit a comment: only what they have said themselves. */
export const mayEdit = ({ who, isClosed }: Commenter, comment: { author_id: string }) =>
  !isClosed && comment.author_id === who.userId;

export const mayResolve = ({ role, isClosed }: Commenter) => !isClosed && isAtLeast(role, "editor");
