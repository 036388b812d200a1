/*
 * Tests organisations, their members and their invitations through HTTP requests to a running test
 * backend. One backend serves all tests, so each signs up its own people and makes its own teams
 * rather than relying on what another left behind. `team` sets the scene, `as` sends a request in
 * somebody's name, and `membersOf` and `linkTo` unwrap the answers that are needed most. Refusals
 * are checked by status or by error code, and events by subscribing to the backend directly.
 */
import { createHash } from "node:crypto";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import {
  INVITATION_PAGE,
  ORGANIZATION,
  ORGANIZATION_EVENT,
  ORGANIZATION_INVITATION,
  ORGANIZATION_MEMBER,
  type IdentityList,
  type InvitationInfo,
  type InvitationRecord,
  type OrganizationMemberRecord,
  type OrganizationRecord,
  type OrganizationRole,
  type ProfileRecord,
} from "#protocol/api/organization.ts";
import { HOUR } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
// `void` drops the assigned backend, since vitest would take a function returned from here for a
// cleanup.
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/** A team whose members hold one role each. */
async function team() {
  // The spread keeps `id`, `owner` and `add` at hand. With the three added below, a team starts
  // out with four members, which later counts build on.
  const team = await backend.createTeam();
  return {
    ...team,
    admin: await team.add("admin"),
    editor: await team.add("editor"),
    viewer: await team.add("viewer"),
  };
}

/**
 * Hands back the whole answer without checking it, so that a test can look at the status or code
 * of a refusal as well as at the data.
 */
const as = <Data = unknown>(person: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token: person.token, body });

/**
 * Meant for requests that succeed: `!` only quiets the type checker, and a refusal would show as
 * missing data in the test that called. `query` is appended as it is and must bring its own
 * question mark.
 */
const membersOf = async (id: string, person: TestPerson, query = "") =>
  (
    await as<{ members: OrganizationMemberRecord[]; total: number }>(
      person,
      "GET",
      ORGANIZATION_MEMBER.LIST(id) + query,
    )
  ).data!;

/**
 * An empty `offer` leaves role, uses and expiry to the backend's defaults.
 */
const linkTo = async (id: string, person: TestPerson, offer: object = {}) =>
  (await as<InvitationRecord>(person, "POST", ORGANIZATION_INVITATION.CREATE_LINK(id), offer)).data!;

describe("rights", () => {
  it("grow with the role", async () => {
    const { id, owner, admin, editor, viewer, add } = await team();
    const stranger = await backend.signUp();
    const newcomer = async (role: OrganizationRole) => ({ user_id: (await backend.signUp()).id, role });
    // Extra people to act upon, so that the changes below don't alter the rights of the five who
    // are asking.
    const secondAdmin = await add("admin");
    const victim = await add("viewer");

    // The order matters, in the rows as in the columns. The owner asks last, so the one call that
    // really removes the second admin or deletes the team comes after the refusals. Handing the
    // team on names its present owner, who therefore still has the right to delete it in the last
    // row.
    const cases: [string, string, string, object | undefined, number[]][] = [
      // who:                                                                 stranger viewer editor admin owner
      ["read it", "GET", ORGANIZATION.DETAIL(id), undefined, [403, 200, 200, 200, 200]],
      ["see members", "GET", ORGANIZATION_MEMBER.LIST(id), undefined, [403, 200, 200, 200, 200]],
      ["change it", "PATCH", ORGANIZATION.UPDATE(id), { description: "x" }, [403, 403, 403, 200, 200]],
      ["invite", "POST", ORGANIZATION_INVITATION.CREATE_LINK(id), {}, [403, 403, 403, 200, 200]],
      ["see invitations", "GET", ORGANIZATION_INVITATION.LIST(id), undefined, [403, 403, 403, 200, 200]],
      [
        "make editors",
        "PUT",
        ORGANIZATION_MEMBER.UPDATE(id, victim.id),
        { role: "editor" },
        [403, 403, 403, 200, 200],
      ],
      [
        "make admins",
        "PUT",
        ORGANIZATION_MEMBER.UPDATE(id, victim.id),
        { role: "admin" },
        [403, 403, 403, 403, 200],
      ],
      ["add owners", "POST", ORGANIZATION_MEMBER.ADD(id), await newcomer("owner"), [403, 403, 403, 403, 403]],
      [
        "remove an admin",
        "DELETE",
        ORGANIZATION_MEMBER.REMOVE(id, secondAdmin.id),
        undefined,
        [403, 403, 403, 403, 200],
      ],
      [
        "remove the owner",
        "DELETE",
        ORGANIZATION_MEMBER.REMOVE(id, owner.id),
        undefined,
        [403, 403, 403, 403, 403],
      ],
      ["hand it on", "POST", ORGANIZATION.TRANSFER(id), { user_id: owner.id }, [403, 403, 403, 403, 200]],
      ["delete it", "DELETE", ORGANIZATION.DELETE(id), undefined, [403, 403, 403, 403, 200]],
    ];
    for (const [what, method, path, body, expected] of cases) {
      const statuses = new Array<number>();
      // One after another, not at once: each request meets the state that the one before it left.
      for (const person of [stranger, viewer, editor, admin, owner])
        statuses.push((await as(person, method, path, body)).status);
      // `what` is compared along with the statuses only so that a failure names its row.
      expect({ what, statuses }).toEqual({ what, statuses: expected });
    }
  });

  it("pass to the new owner, who must have room for one more", async () => {
    const { id, owner, editor } = await team();
    const transfer = () => as(owner, "POST", ORGANIZATION.TRANSFER(id), { user_id: editor.id });
    // Uses up the number of teams that one owner may have, so that taking over another is refused.
    for (let i = 0; i < 10; i++) await as(editor, "POST", ORGANIZATION.CREATE, { name: `Own ${i}` });
    expect((await transfer()).code).toBe("ORGANIZATION_LIMIT_EXCEEDED");

    const { data } = await as<{ organizations: OrganizationRecord[] }>(editor, "GET", ORGANIZATION.LIST);
    // The list also holds the editor's personal organisation, which can't be deleted, and the team
    // in question, which isn't theirs yet.
    const owned = data!.organizations.filter(
      ({ owner_id, type }) => owner_id === editor.id && type === "team",
    );
    // With one team fewer there is room, and the very same request now succeeds.
    await as(editor, "DELETE", ORGANIZATION.DELETE(owned[0]!.id));
    expect((await transfer()).status).toBe(200);
    const roles = (await membersOf(id, owner)).members.map(({ user_id, role }) => [user_id, role]);
    // The former owner isn't put out but stays as an editor. The admin and the viewer are in the
    // list too, and `toMatchObject` passes over them.
    expect(Object.fromEntries(roles)).toMatchObject({ [owner.id]: "editor", [editor.id]: "owner" });
  });
});

describe("organizations", () => {
  it("come with every account as a personal one that stays its own", async () => {
    const ada = await backend.signUp();
    const eve = await backend.signUp();
    // Nothing was created beforehand: signing up alone has to bring this organisation about.
    const { data } = await as<OrganizationRecord>(ada, "GET", ORGANIZATION.DEFAULT);
    const { id } = data!;
    expect(data).toMatchObject({
      type: "personal",
      is_default: true,
      owner_id: ada.id,
      settings: { allow_member_yolo: true },
    });
    // Even the owner is refused here. Eve shares no organisation with Ada, so the second request
    // also shows that the kind of organisation is checked before their acquaintance.
    const refused = [
      as(ada, "DELETE", ORGANIZATION.DELETE(id)),
      as(ada, "POST", ORGANIZATION_MEMBER.ADD(id), { user_id: eve.id, role: "viewer" }),
      as(ada, "POST", ORGANIZATION_INVITATION.CREATE_LINK(id), {}),
    ];
    for (const answer of refused) expect((await answer).code).toBe("PERSONAL_ORGANIZATION");
  });

  it("have names that differ for one owner, whatever the letter case", async () => {
    const [ada, eve] = [await backend.signUp(), await backend.signUp()];
    const create = (person: TestPerson, name: string) => as(person, "POST", ORGANIZATION.CREATE, { name });
    expect((await create(ada, "Atelier")).status).toBe(200);
    // Differs from the first name in its letter case and in the spaces around it, and neither
    // makes it another name.
    expect(await create(ada, " atelier ")).toMatchObject({
      code: "ORGANIZATION_NAME_CONFLICT",
      message: expect.stringMatching(/organization with this name already exists/i),
    });
    expect((await create(eve, "Atelier")).status).toBe(200);
  });

  it("keep no settings that would stop others from reading their invitations", async () => {
    const { id, owner } = await team();
    // Puts 2,000 arrays inside each other, some 4,000 characters of JSON. The update has to refuse
    // this as invalid rather than store it.
    const settings = JSON.parse(`{"a":${"[".repeat(2_000)}${"]".repeat(2_000)}}`);
    expect((await as(owner, "PATCH", ORGANIZATION.UPDATE(id), { settings })).code).toBe("VALIDATION_ERROR");
  });

  it("keep the settings that two windows change at once, and forget what is taken back", async () => {
    const { id, owner } = await team();
    // Sends only the settings given and returns all that the organisation has afterwards.
    const save = async (settings: object) =>
      (await as<OrganizationRecord>(owner, "PATCH", ORGANIZATION.UPDATE(id), { settings })).data?.settings;
    await save({ allow_member_yolo: true });
    // The second request doesn't mention `allow_member_yolo`, and yet it stays: settings are
    // merged key by key, so a window can't wipe out what another one has just saved.
    expect(await save({ logo_url: "/logo.png" })).toEqual({ allow_member_yolo: true, logo_url: "/logo.png" });
    // Null takes a key away instead of being stored as its value.
    expect(await save({ allow_member_yolo: null })).toEqual({ logo_url: "/logo.png" });
  });

  it("tell people where they still belong when they lose one", async () => {
    const { id, owner, editor, viewer } = await team();
    // Holds the latest payload for each person, as a later event replaces an earlier one.
    const heard = new Map<string, unknown>();
    const stop = backend.events.subscribe(({ type, audience, payload }) => {
      // An audience can also be a whole organisation, and the check for `userId` leaves those
      // events out.
      if (type === ORGANIZATION_EVENT.MEMBERSHIP_CHANGED && "userId" in audience)
        heard.set(audience.userId, payload);
    });
    // The editor has to go before the team does. As somebody who no longer belongs to it, they
    // hear nothing of the deletion, and "removed" remains their last reason, while the viewer
    // hears "deleted".
    await as(owner, "DELETE", ORGANIZATION_MEMBER.REMOVE(id, editor.id));
    await as(owner, "DELETE", ORGANIZATION.DELETE(id));
    stop();
    for (const [person, reason] of [[editor, "removed"] as const, [viewer, "deleted"] as const]) {
      const { data } = await as<OrganizationRecord>(person, "GET", ORGANIZATION.DEFAULT);
      const own = data!.id;
      // `all_ids` is read after the change, so the lost team is missing from it and the personal
      // organisation is left as the primary one.
      expect(heard.get(person.id)).toEqual({
        added: [],
        removed: [id],
        all_ids: [own],
        primary_id: own,
        reason,
      });
    }
  });

  it("find members by name, number and role", async () => {
    const { id, owner, editor } = await team();
    // Of four members, offset 1 skips the owner and limit 2 takes two of the remaining three.
    expect((await membersOf(id, owner, "?offset=1&limit=2")).members).toHaveLength(2);
    expect((await membersOf(id, owner, "?role=admin")).total).toBe(1);
    // The search looks at phone numbers as well as names, and a whole number finds just the one
    // who has it.
    const found = await membersOf(id, owner, `?search=${editor.phone}`);
    expect(found.members.map(({ user_id }) => user_id)).toEqual([editor.id]);
  });
});

describe("invitations", () => {
  it("by link can be read by anyone, and join with a name of one's own", async () => {
    const { id, owner, admin } = await team();
    const { token } = await linkTo(id, admin, { role: "viewer", max_uses: 1 });
    // Letters, digits, underscores and hyphens can stand in a link's path without being encoded.
    expect(token).toMatch(/^[\w-]{16,64}$/);
    // Sent without anybody's token: a guest may read what they are invited to before they have an
    // account.
    const info = await backend.request<InvitationInfo>("GET", ORGANIZATION_INVITATION.INFO(token!));
    expect(info.data).toMatchObject({ organization_id: id, role: "viewer", already_member: false });

    const guest = await backend.signUp();
    const accept = () => as(guest, "POST", ORGANIZATION_INVITATION.ACCEPT(token!), { nickname: "Guest" });
    expect((await accept()).data).toMatchObject({ organization_id: id, accepted: true });
    // the link is used up, which is no news for whoever has come in by it
    expect((await accept()).code).toBe("ALREADY_MEMBER");
    // The same address as above, now asked by somebody signed in, so it can tell that they belong
    // already.
    const again = await as<InvitationInfo>(guest, "GET", ORGANIZATION_INVITATION.INFO(token!));
    expect(again.data?.already_member).toBe(true);

    // the name stays with what the guest wrote there
    await as(owner, "DELETE", ORGANIZATION_MEMBER.REMOVE(id, guest.id));
    // Asks for the guest, who has left, and for a new account that never belonged. Only the first
    // is answered, so profiles can't be used to look up just anybody.
    const profiles = await as<{ profiles: ProfileRecord[] }>(owner, "POST", ORGANIZATION.PROFILES(id), {
      user_ids: [guest.id, (await backend.signUp()).id],
    });
    expect(profiles.data?.profiles.map(({ nickname }) => nickname)).toEqual(["Guest"]);
    const all = await as<IdentityList>(owner, "GET", ORGANIZATION_MEMBER.IDENTITY_SNAPSHOTS(id));
    // Four from the team and the guest, whom `removeMember` keeps in `former_members` together
    // with the nickname.
    expect(all.data?.identities).toHaveLength(5);
    expect(all.data?.identities).toContainEqual({ user_id: guest.id, display_name: "Guest" });
  });

  it("let one of two people take the last place", async () => {
    const { id, owner } = await team();
    const { token } = await linkTo(id, owner, { max_uses: 1 });
    const people = [await backend.signUp(), await backend.signUp(), await backend.signUp()];
    // Sent at once, so that the requests compete for the single use of the link.
    const answers = await Promise.all(
      people.map((person) => as(person, "POST", ORGANIZATION_INVITATION.ACCEPT(token!))),
    );
    // The order of arrival is open, hence the sorting: one gets in, and the others find the link
    // used up.
    expect(answers.map(({ status }) => status).sort()).toEqual([200, 410, 410]);
    // Four members and the one who got in. A second guest let in by mistake would make it six.
    expect((await membersOf(id, owner)).total).toBe(5);
  });

  it("bring nobody back who was put out", async () => {
    const { id, owner, add } = await team();
    const guest = await backend.signUp();
    const toNumber = ORGANIZATION_INVITATION.CREATE_PHONE(id);
    // Left unanswered at first. It offers more than the link that the guest will use, so it must
    // not remain open behind their back.
    const { data: older } = await as<InvitationRecord>(owner, "POST", toNumber, {
      phone: guest.phone,
      role: "admin",
    });
    const pending = async (person: TestPerson, path: string) =>
      (await as<{ invitations: InvitationRecord[] }>(person, "GET", path)).data!.invitations;
    const { token } = await linkTo(id, owner, { role: "viewer" });
    await as(guest, "POST", ORGANIZATION_INVITATION.ACCEPT(token!));
    // Coming in by the link has settled the invitation to the guest's number through
    // `settleInvitationsOf`. The link itself is addressed to nobody and stays open for others.
    expect(await pending(owner, ORGANIZATION_INVITATION.LIST(id))).toMatchObject([{ invite_type: "link" }]);

    await as(owner, "DELETE", ORGANIZATION_MEMBER.REMOVE(id, guest.id));
    expect(await pending(guest, ORGANIZATION_INVITATION.MY_PENDING)).toEqual([]);
    const respond = ORGANIZATION_INVITATION.RESPOND(older!.id);
    // Knowing the id of the old invitation doesn't help either: it was settled when the guest
    // joined, and the removal didn't open it again.
    expect((await as(guest, "POST", respond, { accept: true })).status).toBe(410);

    // The link still works for others, but it is older than the removal and so no longer lets this
    // guest in.
    expect((await as(guest, "POST", ORGANIZATION_INVITATION.ACCEPT(token!))).status).toBe(410);
    // A link made after the removal counts as a new decision by the team, and brings the guest
    // back.
    const { token: newer } = await linkTo(id, owner);
    expect((await as(guest, "POST", ORGANIZATION_INVITATION.ACCEPT(newer!))).status).toBe(200);

    // nor by a way that they left open for themselves
    const admin = await add("admin");
    // Made by the admin while they still could. `removeMember` cancels it through
    // `endInvitationsBy`, or they could let themselves in again.
    const own = await linkTo(id, admin);
    await as(owner, "DELETE", ORGANIZATION_MEMBER.REMOVE(id, admin.id));
    expect((await as(admin, "POST", ORGANIZATION_INVITATION.ACCEPT(own.token!))).status).toBe(410);

    // nor does anybody let others in who may no longer invite
    const other = await add("admin");
    const open = await linkTo(id, other);
    // Here the inviter stays a member and only loses the right to invite, which ends their pending
    // invitations just the same.
    await as(owner, "PUT", ORGANIZATION_MEMBER.UPDATE(id, other.id), { role: "viewer" });
    // This link was made after the admin's own removal, so that removal isn't what stops them: the
    // link ended when its writer became a viewer.
    expect((await as(admin, "POST", ORGANIZATION_INVITATION.ACCEPT(open.token!))).status).toBe(410);
  });

  it("say nothing of whom a number belongs to, and only acquaintances are added without one", async () => {
    const { id, owner } = await team();
    const stranger = await backend.signUp();
    const { data } = await as<InvitationRecord>(owner, "POST", ORGANIZATION_INVITATION.CREATE_PHONE(id), {
      phone: stranger.phone,
    });
    expect(data).toMatchObject({ invite_phone: stranger.phone });
    // Searches the whole answer as text, so an id or name would be found in whichever field it
    // turned up.
    expect(JSON.stringify(data)).not.toContain(stranger.id);
    expect(JSON.stringify(data)).not.toContain(stranger.user.nickname);

    const add = (person: TestPerson) =>
      as(owner, "POST", ORGANIZATION_MEMBER.ADD(id), { user_id: person.id, role: "viewer" });
    expect((await add(stranger)).code).toBe("INVITE_INSTEAD");
    // A second team of the same owner. Sharing it makes the two acquainted, which is enough to be
    // added to the first team without an invitation.
    const colleague = await (await backend.createTeam(owner)).add("viewer");
    expect((await add(colleague)).status).toBe(201);
  });

  it("end when they expire or are withdrawn", async () => {
    const { id, owner } = await team();
    // The two end in different ways, and each has to report its own reason.
    const [short, withdrawn] = [await linkTo(id, owner, { expires_hours: 1 }), await linkTo(id, owner)];
    await as(owner, "DELETE", ORGANIZATION_INVITATION.CANCEL(id, withdrawn.id));
    backend.skip(HOUR);
    const codeOf = async (token: string) =>
      (await backend.request("GET", ORGANIZATION_INVITATION.INFO(token))).code;
    expect(await codeOf(withdrawn.token!)).toBe("INVITATION_CANCELLED");
    expect(await codeOf(short.token!)).toBe("INVITATION_EXPIRED");
    // Has the form of a real token, 43 characters from the permitted set, so it is refused as
    // unknown and not as malformed.
    expect(await codeOf("a".repeat(43))).toBe("INVITATION_NOT_FOUND");
  });

  it("lead from a browser into the window, with nothing in the page that its writer slipped in", async () => {
    const { owner } = await team();
    // The organisation's name is text that its owner chose and that the page shows, so markup in
    // it has to come out as plain characters.
    const { data } = await as<OrganizationRecord>(owner, "POST", ORGANIZATION.CREATE, {
      name: "<img src=x>",
    });
    const { token, id } = await linkTo(data!.id, owner);
    const address = backend.url + INVITATION_PAGE(token!);
    // French is preferred although a region is attached to it, so the page is expected in French
    // and not in German.
    const read = () => fetch(address, { headers: { "Accept-Language": "fr-CA,de;q=0.9" } });

    const page = await read();
    const text = await page.text();
    expect(text).toContain("vous invite à rejoindre «\u00a0&lt;img src=x&gt;\u00a0»");
    expect(text).not.toContain("<img src=x>");
    // The `s` flag lets the dot cross line breaks, and the lazy match ends each block at its own
    // closing tag.
    for (const [tag, code] of text.matchAll(/<(?:script|style)>(.*?)<\/(?:script|style)>/gs)) {
      // The policy allows inline code by the hash of its exact text. A single changed space gives
      // another hash, and the browser would refuse the block.
      const hash = createHash("sha256").update(code!).digest("base64");
      expect(page.headers.get("Content-Security-Policy"), tag.slice(0, 8)).toContain(`'sha256-${hash}'`);
    }

    await fetch(`${address}/open`, { method: "POST" });
    // The notice may arrive after the answer to the POST, hence the polling.
    await expect.poll(() => backend.notices.at(-1)?.invitation).toBe(token);
    await as(owner, "DELETE", ORGANIZATION_INVITATION.CANCEL(data!.id, id));
    // The same address after the withdrawal still answers with a readable page, in the visitor's
    // language and with the reason, under status 410.
    const over = await read();
    expect([over.status, await over.text()]).toEqual([410, expect.stringContaining("Elle a été annulée.")]);
  });

  it("by number wait for whoever registers it, and for nobody else", async () => {
    const { id, owner } = await team();
    const phone = "13400000001";
    const invite = () =>
      as<InvitationRecord>(owner, "POST", ORGANIZATION_INVITATION.CREATE_PHONE(id), { phone });
    // Inviting the same number twice withdraws the first invitation, so only the second can be
    // accepted.
    const withdrawn = (await invite()).data!;
    const { id: invitationId } = (await invite()).data!;
    // Signs up after the invitations were sent: they are tied to the number and find the account
    // once it exists.
    const [invited, other] = [await backend.signUp(phone), await backend.signUp()];

    const respond = (person: TestPerson, invitation: string, accept = true) =>
      as(person, "POST", ORGANIZATION_INVITATION.RESPOND(invitation), { accept });
    expect((await respond(other, invitationId)).code).toBe("INVITATION_NOT_FOR_YOU");
    expect((await respond(invited, withdrawn.id)).code).toBe("INVITATION_CANCELLED");

    const pending = () =>
      as<{ invitations: InvitationRecord[] }>(invited, "GET", ORGANIZATION_INVITATION.MY_PENDING);
    expect((await pending()).data?.invitations.map(({ id }) => id)).toEqual([invitationId]);
    expect((await respond(invited, invitationId)).status).toBe(200);
    // Accepting again and declining afterwards are told apart: the first is answered by the
    // membership, the second by the invitation having been settled.
    expect((await respond(invited, invitationId)).code).toBe("ALREADY_MEMBER");
    expect((await respond(invited, invitationId, false)).code).toBe("INVITATION_ANSWERED");
    expect((await pending()).data?.invitations).toEqual([]);
  });
});
