import { isRecord } from "#src/bridge/values.ts";

export interface MembershipChange {
  added: string[];
  removed: string[];
  /** Every organisation that the user still belongs to; nothing when the server did not say. */
  remaining: string[] | null;
  primaryId: string | null;
  reason: string | null;
}

export function readMembershipChange(payload: unknown): MembershipChange | null {
  if (!isRecord(payload)) return null;
  const { added, removed, all_ids, primary_id, reason } = payload;
  return {
    added: idsIn(added),
    removed: idsIn(removed),
    remaining: Array.isArray(all_ids) ? idsIn(all_ids) : null,
    primaryId: textOf(primary_id),
    reason: textOf(reason),
  };
}

/** Why the workbench can't stay. "own" is what the user has done themself, in whichever window. */
export type LossKind = "removed" | "deleted" | "access_denied" | "own";

export function lossKindOf({ reason }: MembershipChange, isOwner: boolean): LossKind {
  if (reason === "left" || (reason === "deleted" && isOwner)) return "own";
  return reason === "deleted" ? "deleted" : "removed";
}

/** Signing out is for a user of whom the server says so, not for a message that leaves the list out. */
export const isWithoutOrganization = ({ remaining, reason }: MembershipChange): boolean =>
  reason === "removed_from_all_organizations" || remaining?.length === 0;

const idsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((id): id is string => typeof id === "string" && id !== "") : [];

const textOf = (value: unknown) => (typeof value === "string" && value ? value : null);
