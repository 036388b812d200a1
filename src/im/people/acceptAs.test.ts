/*
 * Checks the order of preference between the chosen, the current and the first organisation, with
 * "theirs" as the inviting one in each row.
 */
import { expect, test } from "vitest";
import { organizationToAcceptAs } from "./acceptAs.ts";

const named = (...ids: string[]) => ids.map((id) => ({ id, name: id }));

// In the fourth row the chosen "theirs" is passed over because it invites, and the current "own"
// is taken.
test.each([
  [["own", "theirs", "third"], "third", undefined, "third"],
  [["own", "theirs", "third"], "third", "own", "own"],
  [["own", "theirs", "third"], "theirs", undefined, "own"],
  [["own", "theirs"], "own", "theirs", "own"],
  [["theirs"], "theirs", undefined, undefined],
])(
  "an invitation is accepted under another organisation than the inviting one (%#)",
  (ids, now, chosen, answer) => {
    const invitation = { peer_organization_id: "theirs" };
    expect(organizationToAcceptAs(invitation, named(...ids), now, chosen)?.id).toBe(answer);
  },
);
