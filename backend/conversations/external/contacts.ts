import type { ExternalContactRecord } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { tellPeer } from "../changes.ts";
import { directKey, type Person } from "../people.ts";
import { type ContactRow, findBetween, standing } from "./standing.ts";

type Db = Backend["db"];

/** People of other organisations whom this person knows under this one, but for those who have left theirs. */
export function contactsOf(db: Db, { userId, organizationId }: Person): ExternalContactRecord[] {
  const rows = db.all<ContactRow & { peer_organization_name: string }>`SELECT external_contacts.*,
      organizations.name AS peer_organization_name
    FROM external_contacts JOIN organizations ON organizations.id = peer_organization_id
    WHERE user_id = ${userId} AND organization_id = ${organizationId} AND is_parted = 0
      AND EXISTS (SELECT 1 FROM members
        WHERE members.organization_id = peer_organization_id AND members.user_id = peer_user_id)`;
  return rows
    .map((row) => {
      const [profile] = profilesIn(db, row.peer_organization_id, [row.peer_user_id]);
      return {
        contact_id: row.id,
        peer_user_id: row.peer_user_id,
        display_name: profile?.nickname ?? "",
        avatar_url: profile?.avatar ?? "",
        peer_organization_id: row.peer_organization_id,
        peer_organization_name: row.peer_organization_name,
        is_blocked: Boolean(row.is_blocked),
      };
    })
    .toSorted((one, other) => one.display_name.localeCompare(other.display_name));
}

/** The contacts with whom somebody can have conversations: only those with whom both sides still want to talk. */
export function peopleOfContacts(db: Db, me: Person, contactIds: readonly string[]): Person[] {
  return contactIds.map((contactId) => {
    const contact = findContact(db, me, contactId);
    const peer = contact && peerOf(contact);
    if (!peer || !isThere(db, peer) || standing(db, me, peer) !== "open") throw failure("NOT_FOUND");
    return peer;
  });
}

/** The conversation of these two can be opened also when nothing can be written there. */
export function personOfContact(db: Db, me: Person, contactId: string): Person {
  const contact = findContact(db, me, contactId);
  if (!contact) throw failure("NOT_FOUND");
  return peerOf(contact);
}

/** Makes two people each other's contacts. */
export function connect(backend: Backend, one: Person, other: Person) {
  const { db, now } = backend;
  for (const [me, peer] of [
    [one, other],
    [other, one],
  ] as const)
    db.run`INSERT INTO external_contacts (id, user_id, organization_id, peer_user_id, peer_organization_id)
      VALUES (${newId(now())}, ${me.userId}, ${me.organizationId}, ${peer.userId}, ${peer.organizationId})
      ON CONFLICT DO UPDATE SET is_blocked = 0, is_parted = 0`;
  tellBoth(backend, one, other);
}

/** A contact is removed for both; a block concerns only whoever set it. */
export function changeContact(
  backend: Backend,
  me: Person,
  contactId: string,
  action: "block" | "unblock" | "remove",
) {
  const { db } = backend;
  const contact = findContact(db, me, contactId);
  if (!contact) throw failure("NOT_FOUND");
  const peer = peerOf(contact);
  db.transaction(() => {
    if (action === "remove")
      for (const row of [contact, findBetween(db, peer, me)])
        db.run`UPDATE external_contacts SET is_parted = 1 WHERE id = ${row?.id ?? null}`;
    else
      db.run`UPDATE external_contacts SET is_blocked = ${Number(action === "block")} WHERE id = ${contactId}`;
    tellBoth(backend, me, peer, { isQuiet: action !== "remove" });
  });
}

/**
 * Has both people's windows read the contacts again, and know whether they can write. Nobody hears of a block but who
 * set it.
 */
function tellBoth(backend: Backend, me: Person, other: Person, { isQuiet = false } = {}) {
  const { db } = backend;
  const direct = db.get<{
    no: number;
  }>`SELECT no FROM conversations WHERE direct_key = ${directKey(me, other)}`;
  for (const { userId } of isQuiet ? [me] : [me, other]) {
    tellContacts(backend, userId);
    if (direct) tellPeer(backend, direct.no, userId);
  }
}

/** Tells a person that their contacts or invitations are others now. */
export function tellContacts({ db, events }: Backend, userId: string) {
  db.afterCommit(() => events.publish({ type: "im.contacts.changed", payload: {}, audience: { userId } }));
}

const peerOf = ({ peer_user_id, peer_organization_id }: ContactRow): Person => ({
  userId: peer_user_id,
  organizationId: peer_organization_id,
});

const isThere = (db: Db, { userId, organizationId }: Person): boolean =>
  db.get`SELECT 1 FROM members WHERE organization_id = ${organizationId} AND user_id = ${userId}` !==
  undefined;

const findContact = (db: Db, { userId, organizationId }: Person, contactId: string) =>
  db.get<ContactRow>`SELECT * FROM external_contacts WHERE id = ${contactId} AND user_id = ${userId}
    AND organization_id = ${organizationId} AND is_parted = 0`;
