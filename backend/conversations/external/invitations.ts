import type { ExternalInvitationRecord } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { notify, withdraw } from "../../notifications/notify.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { conversationFailure } from "../failures.ts";
import type { Person } from "../people.ts";
import { connect, tellContacts } from "./contacts.ts";
import type { InvitationRow } from "./schema.ts";

/** What `discover` found: who the person is, and by which number. */
export interface Discovered {
  userId: string;
  number: string;
}

/** The invitations that came for this person, under whichever organisation, and those that they sent under this one. */
export function invitationsOf(
  { db }: Backend,
  { userId, organizationId }: Person,
): ExternalInvitationRecord[] {
  const rows = db.all<InvitationRow & { name: string }>`SELECT external_invitations.*, organizations.name
    FROM external_invitations JOIN organizations ON organizations.id = organization_id
    WHERE invited_user_id = ${userId} OR (user_id = ${userId} AND organization_id = ${organizationId})
    ORDER BY external_invitations.id DESC`;
  return rows.map((row) => {
    const { id: invitation_id, note } = row;
    if (row.user_id === userId)
      return {
        invitation_id,
        direction: "outgoing",
        peer_user_id: "",
        peer_organization_id: "",
        peer_organization_name: "",
        display_name: row.number,
        avatar_url: "",
        note,
      };
    const [profile] = profilesIn(db, row.organization_id, [row.user_id]);
    return {
      invitation_id,
      direction: "incoming",
      peer_user_id: row.user_id,
      peer_organization_id: row.organization_id,
      peer_organization_name: row.name,
      display_name: profile?.nickname ?? "",
      avatar_url: profile?.avatar ?? "",
      note,
    };
  });
}

/** A second one to the same person takes the place of the first. */
export function invite(backend: Backend, me: Person, { userId, number }: Discovered, note: string): string {
  const { db, now } = backend;
  // whoever was blocked can't begin anew
  const isRefused = db.get`SELECT 1 FROM external_contacts WHERE user_id = ${userId} AND peer_user_id = ${me.userId}
    AND is_blocked = 1`;
  if (isRefused) throw conversationFailure("BLOCKED");
  return db.transaction(() => {
    const { id } = db.get<{ id: string }>`INSERT INTO external_invitations (id, user_id, organization_id,
        invited_user_id, number, note)
      VALUES (${newId(now())}, ${me.userId}, ${me.organizationId}, ${userId}, ${number}, ${note})
      ON CONFLICT DO UPDATE SET note = excluded.note, number = excluded.number RETURNING id`!;
    const name = nameOf(backend, me);
    const organization = organizationOf(backend, me);
    notify(backend, userId, {
      type: "organization.invitation.external_contact",
      title: { zh: `${name} 想与你建立联系`, en: `${name} would like to be in touch` },
      body: note || organization,
      metadata: { invitation_id: id, by_name: name },
      key: keyOf(id),
    });
    for (const person of [me.userId, userId]) tellContacts(backend, person);
    return id;
  });
}

/** The first answer counts: whoever comes later hears that it is no longer open. */
export function resolve(
  backend: Backend,
  me: Person,
  invitationId: string,
  action: "accept" | "reject" | "cancel",
) {
  const { db } = backend;
  const found = db.get<InvitationRow>`SELECT * FROM external_invitations WHERE id = ${invitationId}`;
  if (!found || (action === "cancel" ? found.user_id : found.invited_user_id) !== me.userId)
    throw conversationFailure("INVITATION_ANSWERED");
  const sender = { userId: found.user_id, organizationId: found.organization_id };
  if (action === "accept" && me.organizationId === sender.organizationId) throw failure("VALIDATION_ERROR");
  db.transaction(() => {
    db.run`DELETE FROM external_invitations WHERE id = ${invitationId}`;
    withdraw(backend, found.invited_user_id, keyOf(invitationId));
    for (const person of [sender.userId, found.invited_user_id]) tellContacts(backend, person);
    if (action === "accept") accept();
    if (action === "reject")
      notify(backend, sender.userId, {
        type: "organization.invitation.external_contact.rejected",
        title: { zh: "联系人邀请被拒绝", en: "Your invitation was declined" },
        body: found.number,
        organizationId: sender.organizationId,
      });
  });

  function accept() {
    // what they had sent to each other at the same time is answered, too
    const crossed = db.all<{ id: string }>`DELETE FROM external_invitations
      WHERE user_id = ${me.userId} AND invited_user_id = ${sender.userId} AND organization_id = ${me.organizationId}
      RETURNING id`;
    for (const { id } of crossed) withdraw(backend, sender.userId, keyOf(id));
    connect(backend, sender, me);
    const name = nameOf(backend, me);
    notify(backend, sender.userId, {
      type: "organization.invitation.external_contact.accepted",
      title: { zh: `${name} 接受了你的邀请`, en: `${name} accepted your invitation` },
      body: organizationOf(backend, me),
      metadata: { by_name: name },
      organizationId: sender.organizationId,
    });
  }
}

const keyOf = (invitationId: string) => `external-contact/${invitationId}`;

const nameOf = ({ db }: Backend, { userId, organizationId }: Person) =>
  profilesIn(db, organizationId, [userId])[0]?.nickname ?? "";

const organizationOf = ({ db }: Backend, { organizationId }: Person) =>
  db.get<{ name: string }>`SELECT name FROM organizations WHERE id = ${organizationId}`?.name ?? "";
