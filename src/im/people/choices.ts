import type { AddMembersRequest } from "#protocol/api/im.ts";

/** Somebody who was chosen for a group, and isn't in it yet. */
export interface Choice {
  kind: "user" | "contact" | "agent";
  /** The person's id; for a contact, the contact's. */
  id: string;
  name: string;
  avatar: string;
  /** Where an agent will work. */
  workspaceId?: string;
}

export function toMembers(choices: readonly Choice[]): Required<AddMembersRequest> {
  const idsOf = (kind: Choice["kind"]) =>
    choices.filter((choice) => choice.kind === kind).map(({ id }) => id);
  return {
    user_ids: idsOf("user"),
    external_contact_ids: idsOf("contact"),
    agents: choices.flatMap(({ kind, id, workspaceId }) =>
      kind === "agent" && workspaceId ? [{ agent_id: id, workspace_id: workspaceId }] : [],
    ),
  };
}

/** Agents and people of other organisations never meet in a group. */
export const mayChoose = (kind: Choice["kind"], choices: readonly Choice[]): boolean =>
  kind === "user" || !choices.some((choice) => choice.kind === (kind === "agent" ? "contact" : "agent"));
