import type { LossKind } from "./membership/readChange.ts";

/** What happened to the user's memberships, for whoever looks up only after the toast has gone. */
export interface MembershipNotice {
  kind: LossKind | "removed_all";
  title: string;
  description: string;
  organizationId?: string;
}

let keep: ((notice: MembershipNotice) => void) | undefined;

/** Names who keeps the notices about memberships: the notifications do. */
export function setMembershipNoticeKeeper(next: typeof keep): void {
  keep = next;
}

export const recordNotice = (notice: MembershipNotice): void => keep?.(notice);
