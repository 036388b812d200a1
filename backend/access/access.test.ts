/*
 * Starts a backend for each test, acts over HTTP as different people, and checks who may see,
 * change, share or ask for a single document, and which notices and events they get. The variables
 * below are filled anew before every test, and the helpers read them at the moment they are
 * called. Ann owns the document; Bob belongs to her team but has no right to it until a test gives
 * him one. Refusals come back as a status and a code instead of being thrown, so tests compare
 * them like any other answer.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import { ORGANIZATION, ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import { PROJECT, type ProjectMemberRecord } from "#protocol/api/project.ts";
import {
  ACCESS_REQUEST,
  COLLECTION,
  CONTEXT_ITEM,
  RESOURCE_CARD,
  RESOURCE_SHARING,
  RESOURCE_TRASH,
  type ShareLink,
  type ItemPage,
  type ResourceCollection,
} from "#protocol/api/resource.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_TOPIC } from "#protocol/gateway.ts";
import { projectsIn } from "../projects/testing.ts";
import { createPages } from "../resources/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ann: TestPerson;
let bob: TestPerson;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let pages: ReturnType<typeof createPages>;
let plan: string;

/**
 * The body is compared word for word when a link is opened, so a changed text here has to be
 * changed in the link tests too.
 */
const PAGE = { page: () => new Response("<p>The plan</p>", { headers: { "Content-Type": "text/html" } }) };

// The order matters: the team needs Ann, Bob needs the team, and the document needs the team's id
// and Ann's.
beforeEach(async () => {
  backend = await startTestBackend();
  ann = await backend.signUp();
  team = await backend.createTeam(ann);
  bob = await team.add("editor");
  pages = createPages(backend.resources, "kivdoc", PAGE);
  // It names no project, so Bob's being an editor in the team gives him nothing here. The preview
  // holds a word that a refusal can be searched for.
  plan = pages.add({ organization_id: team.id, owner_id: ann.id, title: "Plan", preview: "Secret" });
});
afterEach(() => backend.close());

/**
 * Sends the person's own token and hands back the whole answer, refused or not.
 */
const ask = <Data = unknown>(person: TestPerson, method: string, path: string, body?: unknown) =>
  backend.request<Data>(method, path, { token: person.token, body });
/**
 * Serves as the probe for the right to write. Where it succeeds the title really becomes "New",
 * which later lists in the same test then show.
 */
const rename = (person: TestPerson, title = "New") =>
  ask(person, "PATCH", CONTEXT_ITEM.DETAIL(plan), { title });
/**
 * Ann is the one who shares. The default person is looked up at each call, so it is the Bob of the
 * running test. The path says "doc" where the kind is called "kivdoc"; the routes take both words
 * for the same resource.
 */
const share = (permission: "viewer" | "editor", person = bob) =>
  ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", plan), { user_ids: [person.id], permission });
const cardOf = (person: TestPerson) =>
  ask(person, "GET", withQuery(RESOURCE_CARD, { card_type: "document", resource_id: plan }));
/**
 * Meant for people whose request succeeds: without data in the answer it throws and the test
 * fails.
 */
const bellOf = async (person: TestPerson) =>
  (await ask<NotificationList>(person, "GET", NOTIFICATIONS.LIST)).data!.notifications;
/**
 * Lists what the team's Drive shows this person, in the order of the answer; tests that expect
 * several titles sort them first.
 */
const titlesOf = async (person: TestPerson, query: object) => {
  const path = withQuery(ORGANIZATION.CONTEXT_ITEMS(team.id), query as never);
  return (await ask<ItemPage>(person, "GET", path)).data!.items.map(({ title }) => title);
};

describe("a document of one's own", () => {
  it("is nobody else's until it is shared, then as far as it is shared, also after a restart", async () => {
    const stranger = await backend.signUp();
    // Somebody outside the organisation gets 404, as though there were no such document, while a
    // member without rights gets 403.
    expect(await cardOf(stranger)).toMatchObject({ status: 404, code: "404" });
    expect(await cardOf(bob)).toMatchObject({ status: 403, code: "403" });
    // The refusal itself must not carry the title or the preview.
    expect(JSON.stringify(await cardOf(bob))).not.toMatch(/Plan|Secret/);
    expect(await rename(bob)).toMatchObject({ status: 403, code: "ACCESS_DENIED" });
    expect(await rename(stranger)).toMatchObject({ status: 404 });
    expect(await titlesOf(bob, {})).toEqual([]);

    // Four ids are sent. Bob's counts once although it is there twice, Ann owns the document and
    // the stranger is no member, which gives one notified and two skipped.
    const answer = await ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", plan), {
      user_ids: [bob.id, ann.id, stranger.id, bob.id],
      permission: "viewer",
    });
    expect(answer.data).toEqual({
      notified: 1,
      skipped: [
        { user_id: ann.id, reason: "is_owner" },
        { user_id: stranger.id, reason: "not_a_member" },
      ],
    });
    // What was shared must come from storage, not from memory. The restarted backend needs the
    // kind registered again before it can answer for the document.
    await backend.crash();
    backend.resources.add("kivdoc", pages.kind);
    expect((await cardOf(bob)).data).toMatchObject({ name: "Plan", current_user_role: "viewer" });
    expect(await titlesOf(bob, { view: "shared" })).toEqual(["Plan"]);
    expect(await titlesOf(bob, { view: "own" })).toEqual([]);
    expect(await rename(bob)).toMatchObject({ code: "ACCESS_DENIED" });
    // Inviting again is no way to raise a permission: Bob has a grant as viewer, so he is skipped
    // and stays one. The PATCH below is what raises him.
    expect((await share("editor")).data).toMatchObject({ skipped: [{ reason: "already_has_access" }] });

    await ask(ann, "PATCH", RESOURCE_SHARING.UPDATE_COLLABORATOR("doc", plan, bob.id), {
      permission: "editor",
    });
    expect(await rename(bob)).toMatchObject({ status: 200, data: { title: "New" } });
    // An editor changes the content but may not throw the document away.
    expect((await ask(bob, "POST", RESOURCE_TRASH.kivdoc.TRASH(plan))).status).toBe(403);

    await ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("doc", plan, bob.id));
    expect(await cardOf(bob)).toMatchObject({ status: 403 });
    // Sharing, raising and removing leave one notice about this document, not three, and it tells
    // the latest state.
    const [notice, ...others] = await bellOf(bob);
    expect(notice).toMatchObject({
      type: "resource_shared",
      metadata: { action: "removed", resource_id: plan },
    });
    expect(others).toEqual([]);
  });

  it("is opened by its owner for whoever asks", async () => {
    const request = (role: string) =>
      ask<{ id: string }>(bob, "POST", ACCESS_REQUEST.CREATE, {
        resource_type: "kivdoc",
        resource_id: plan,
        role,
      });
    // Asking again replaces the earlier question: the bell holds one entry, with the second id and
    // the second role, and the first id can no longer be approved.
    const first = await request("viewer");
    const second = await request("editor");
    const bell = await bellOf(ann);
    expect(bell.map(({ type }) => type)).toEqual(["resource_access_request"]);
    expect(bell[0]!.metadata).toMatchObject({ request_id: second.data!.id, role: "editor" });

    const approve = (person: TestPerson, id: string) => ask(person, "POST", ACCESS_REQUEST.APPROVE(id), {});
    expect((await approve(ann, first.data!.id)).status).toBe(404);
    // Bob can't approve his own question; he gets the same 404 as for one that doesn't exist.
    expect((await approve(bob, second.data!.id)).status).toBe(404);
    expect((await approve(ann, second.data!.id)).data).toEqual({ role: "editor", user_id: bob.id });
    expect((await rename(bob)).status).toBe(200);
    // An answered question disappears from the owner's bell.
    expect(await bellOf(ann)).toEqual([]);

    // an old question takes nothing away from whoever was given more meanwhile
    await ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("kivdoc", plan, bob.id));
    // Bob asks to read and is then made an editor directly. That settles the question, so
    // approving it gives 404 and can't lower him to viewer.
    const asked = await request("viewer");
    await share("editor");
    expect(await bellOf(ann)).toEqual([]);
    expect((await approve(ann, asked.data!.id)).status).toBe(404);
    expect((await rename(bob)).status).toBe(200);
  });

  it("is changed by nobody while it is archived, and only its manager brings it back", async () => {
    await share("editor");
    await ask(ann, "POST", CONTEXT_ITEM.ARCHIVE(plan));
    // The owner is refused like the editor, with 409: it is the state of the document that forbids
    // the change, not a missing right.
    for (const person of [ann, bob])
      expect(await rename(person)).toMatchObject({ status: 409, code: "RESOURCE_ARCHIVED" });
    // Bob's grant still says editor, but the role he is shown while the document is archived is
    // viewer.
    expect((await cardOf(bob)).data).toMatchObject({ current_user_role: "viewer" });
    expect(await titlesOf(ann, { view: "own" })).toEqual([]);
    expect(await titlesOf(ann, { view: "own", is_archived: true })).toEqual(["Plan"]);
    expect((await ask(bob, "POST", CONTEXT_ITEM.RESTORE(plan))).status).toBe(403);
    await ask(ann, "POST", CONTEXT_ITEM.RESTORE(plan));
    // The grant outlived the archive, so Bob writes again without being invited anew.
    expect((await rename(bob)).status).toBe(200);
  });
});

it("whoever leaves loses what was shared with them, and what they had shared stays with the others", async () => {
  // Two things of Bob's that differ in one point: Notes will be shared with Carl, Diary with
  // nobody.
  const notes = pages.add({ organization_id: team.id, owner_id: bob.id, title: "Notes" });
  const diary = pages.add({ organization_id: team.id, owner_id: bob.id, title: "Diary" });
  const carl = await team.add("viewer");
  await share("viewer");
  await ask(bob, "POST", RESOURCE_SHARING.INVITE("doc", notes), {
    user_ids: [carl.id],
    permission: "viewer",
  });

  const folder = { organization_id: team.id, name: "Own" };
  const { data: own } = await ask<ResourceCollection>(bob, "POST", COLLECTION.CREATE, folder);

  // Removing Bob separates the two. Notes passes to Ann, so Carl keeps reading it, while Diary
  // stays under Bob's id and doesn't show in Ann's list.
  await ask(ann, "DELETE", ORGANIZATION_MEMBER.REMOVE(team.id, bob.id));
  expect((await ask(bob, "PATCH", COLLECTION.UPDATE(own!.id), { name: "New" })).status).toBe(404);
  expect(pages.find(notes)!.owner_id).toBe(ann.id);
  expect(pages.find(diary)!.owner_id).toBe(bob.id);
  expect(await titlesOf(carl, { view: "shared" })).toEqual(["Notes"]);
  expect((await titlesOf(ann, {})).toSorted()).toEqual(["Notes", "Plan"]);
  // The count is 1 because only Notes changed its owner.
  expect((await bellOf(ann))[0]!.metadata).toMatchObject({ action: "owner_reassigned_summary", count: 1 });

  // Coming back restores neither the grant on Plan nor the ownership of Notes; Bob finds only what
  // had stayed his.
  await team.add("editor", bob);
  expect(await titlesOf(bob, {})).toEqual(["Diary"]);
});

it("whoever another way still lets in hears only what has really changed for them", async () => {
  // The link lets every member read, so Bob keeps that much whatever happens to his own grant.
  const link = { share_type: "organization", permission: "view" };
  await ask(ann, "POST", RESOURCE_SHARING.SET_LINK("doc", plan), link);
  const remove = () => ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("doc", plan, bob.id));
  const heard = async () => (await bellOf(bob)).map(({ metadata }) => metadata);
  // Grant and link both say viewer, so taking the grant away changes nothing for Bob. No notice of
  // a removal comes, and the one about sharing stays.
  await share("viewer");
  await remove();
  expect(await heard()).toMatchObject([{ action: "shared" }]);
  // This time the grant was worth more than the link: without it Bob falls from editor to viewer,
  // and he is told of that step instead of a removal.
  await share("editor");
  await remove();
  expect(await heard()).toMatchObject([
    { action: "permission_changed", permission_from: "editor", permission_to: "viewer" },
  ]);
  expect((await cardOf(bob)).data).toMatchObject({ current_user_role: "viewer" });
});

describe("a link", () => {
  const set = async (settings: object) =>
    (await ask<{ share: ShareLink }>(ann, "POST", RESOURCE_SHARING.SET_LINK("doc", plan), settings)).data!
      .share;
  // Sends no token, so it opens the link as somebody not signed in. Redirects aren't followed,
  // because a test has to see the 303 and its cookie.
  const open = (id: string, init?: RequestInit) =>
    fetch(`${backend.url}/shared/docs/${id}`, { redirect: "manual", ...init });

  it("for everybody reads without signing in, and is dead with its resource", async () => {
    // Bob belongs to the team but has no right to this document, so he can't publish it.
    expect(
      (await ask(bob, "POST", RESOURCE_SHARING.SET_LINK("doc", plan), { share_type: "public" })).status,
    ).toBe(403);
    const link = await set({ share_type: "public" });
    expect(await (await open(link.share_id)).text()).toBe("<p>The plan</p>");
    // The id is bound to its kind: under the path for tables the same id finds nothing.
    expect((await fetch(`${backend.url}/shared/tables/${link.share_id}`)).status).toBe(404);

    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(plan));
    expect((await open(link.share_id)).status).toBe(404);
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(plan));
    // Refreshing gives a new id. The old one stays dead although the document is back from the
    // trash.
    const { data } = await ask<{ share: ShareLink }>(ann, "POST", RESOURCE_SHARING.REFRESH_LINK("doc", plan));
    expect((await open(link.share_id)).status).toBe(404);
    expect((await open(data!.share.share_id)).status).toBe(200);
  });

  it("keeps its password when it changes, lets ten tries pass, and ends in time", async () => {
    const { share_id } = await set({ share_type: "public", password: "swordfish", expire_hours: 1 });
    // Settings without a password leave the existing one in force, and the address stays the same.
    expect(await set({ share_type: "public", expire_hours: 1, allow_copy: false })).toMatchObject({
      share_id,
      has_password: true,
    });
    // URLSearchParams makes fetch send the password as an ordinary HTML form would.
    const enter = (password: string) =>
      open(share_id, { method: "POST", body: new URLSearchParams({ password }) });
    expect(await (await open(share_id)).text()).not.toContain("The plan");
    expect((await enter("herring")).status).toBe(403);
    const opened = await enter("swordfish");
    expect(opened.status).toBe(303);
    // Only the part before the first semicolon goes back to the server; what follows it are
    // attributes meant for the browser.
    const headers = { Cookie: opened.headers.get("Set-Cookie")!.split(";")[0]! };
    expect(await (await open(share_id, { headers })).text()).toBe("<p>The plan</p>");

    // A new password also shuts out those who came in with the old one: the cookie from before no
    // longer opens the page.
    await set({ share_type: "public", expire_hours: 1, password: "other" });
    expect(await (await open(share_id, { headers })).text()).not.toContain("The plan");
    // Ten wrong passwords are each answered with 403. The eleventh try is refused with 429 even
    // though its password is right.
    for (let tries = 0; tries < 10; tries++) expect((await enter("herring")).status).toBe(403);
    expect((await enter("other")).status).toBe(429);
    // The link was set for one hour, so 61 minutes later it is gone.
    backend.skip(61 * 60_000);
    expect((await open(share_id)).status).toBe(404);
  });

  it("for the organisation lets its members in, and nobody else, and their windows hear of it", async () => {
    const heard = new Array<string>();
    // Not every audience has a topic, hence the check before comparing. The prefix keeps out other
    // events, such as the one the rename below may cause.
    backend.events.subscribe(({ type, audience }) => {
      const isToBob = "topic" in audience && audience.topic === RESOURCE_TOPIC.user(bob.id);
      if (isToBob && type.startsWith("resource_access_")) heard.push(type);
    });
    const { share_id } = await set({ share_type: "organization", permission: "edit" });
    // A link for members turns away whoever isn't signed in, with 403 and not 404.
    expect((await open(share_id)).status).toBe(403);
    await fetch(`${backend.url}/shared/docs/${share_id}/open`, { method: "POST", redirect: "manual" });
    // The notice may arrive after the answer to the request, so the test waits for it instead of
    // looking once.
    await vi.waitFor(() =>
      expect(backend.notices.at(-1)?.resource).toEqual({ type: "kivdoc", id: plan, organizationId: team.id }),
    );
    // The link's "edit" is enough for Bob to write; nobody shared the document with him by name.
    expect((await rename(bob)).status).toBe(200);
    expect(await titlesOf(bob, { view: "shared" })).toEqual(["New"]);
    await ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_LINK("doc", plan));
    expect((await rename(bob)).status).toBe(403);
    expect(heard).toEqual(["resource_access_granted", "resource_access_revoked"]);
  });

  it("that was changed is news to whoever may have it before their eyes, and to nobody else", async () => {
    const heard = new Array<string>();
    // Collects what goes to either person's own topic, with the name in front, so one comparison
    // shows both who heard and how often.
    backend.events.subscribe(({ type, audience }) => {
      const person = [ann, bob].find(
        ({ id }) => "topic" in audience && audience.topic === RESOURCE_TOPIC.user(id),
      );
      if (person) heard.push(`${person === ann ? "Ann" : "Bob"} ${type}`);
    });
    await set({ share_type: "public" });
    await ask(ann, "POST", RESOURCE_SHARING.REFRESH_LINK("doc", plan));
    await ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_LINK("doc", plan));
    // Setting, refreshing and removing the link make three events for Ann and none for Bob, whose
    // own rights a public link doesn't touch.
    expect(heard).toEqual(Array.from({ length: 3 }, () => "Ann resource_access_changed"));
  });

  it("for the organisation that ends by itself leaves its members' lists at once", async () => {
    // Only intervals are faked, so requests go on in real time. This has to come before the
    // restart, because an interval started earlier would still be a real one.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    onTestFinished(() => void vi.useRealTimers());
    await backend.crash();
    backend.resources.add("kivdoc", pages.kind);
    await set({ share_type: "organization", expire_hours: 1 });
    const heard = new Array<string>();
    backend.events.subscribe(({ type, audience }) => {
      const isToBob = "topic" in audience && audience.topic === RESOURCE_TOPIC.user(bob.id);
      if (isToBob) heard.push(type);
    });
    // Two clocks are moved by hand: skip moves the backend's time, and advancing the timers lets
    // its interval run. At 59 minutes of 60 nothing may be heard; one minute more and the link is
    // over.
    backend.skip(59 * 60_000);
    vi.advanceTimersByTime(10_000);
    expect(heard).toEqual([]);
    backend.skip(60_000);
    vi.advanceTimersByTime(10_000);
    expect(heard).toEqual(["resource_access_revoked"]);
  });

  it("needs no page for members, who open it in their own window", async () => {
    // This kind is registered without a page, unlike the documents above.
    const tables = createPages(backend.resources, "kivdata");
    const budget = tables.add({ organization_id: team.id, owner_id: ann.id, title: "Budget" });
    const link = (share_type: string) =>
      ask(ann, "POST", RESOURCE_SHARING.SET_LINK("table", budget), {
        share_type,
        acknowledge_public_exposure: true,
      });
    // A link of the type "data" is refused for a kind that has no page, while one for members is
    // accepted.
    expect((await link("data")).success).toBe(false);
    expect((await link("organization")).success).toBe(true);
    expect(await titlesOf(bob, { view: "shared" })).toEqual(["Budget"]);
  });
});

it("whoever hears what happens in a resource stops hearing it with the right", async () => {
  // Registers the kind again with a topic, so there is something to listen to in the document.
  backend.resources.add("kivdoc", { ...pages.kind, topics: ["doc.events"] });
  // The spy still calls the real method, so the gateway behaves as usual.
  const review = vi.spyOn(backend.gateway, "reviewTopics");
  await share("viewer");
  await ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("doc", plan, bob.id));
  // Ending the grant makes the gateway look again at who listens to this topic for this document.
  expect(review).toHaveBeenLastCalledWith("doc.events", plan);
});

it("in a project its owner is asked about what somebody made who has left, and who hears nothing more of it", async () => {
  const { as, found } = projectsIn(backend);
  // This team hides the one from the top of the file; Ann, Bob and the plan play no part here.
  const { team, owner, project, people } = await found("editor");
  const carl = await team.add("editor");
  const facts = { organization_id: team.id, space_id: project.id, owner_id: people.editor.id };
  const id = pages.add({ ...facts, title: "Left" });
  const { data } = await as<{ memberships: ProjectMemberRecord[] }>(
    owner,
    "GET",
    PROJECT.MEMBERSHIPS(project.id),
  );
  // Removal goes by the id of the membership, not of the person, so it has to be looked up first.
  const membership = data.memberships.find(({ user_id }) => user_id === people.editor.id)!;
  await as(owner, "DELETE", PROJECT.MEMBERSHIP_REMOVE(project.id, membership.id));

  const request = { resource_type: "kivdoc", resource_id: id, role: "viewer" };
  const asked = await as<{ id: string }>(carl, "POST", ACCESS_REQUEST.CREATE, request);
  // The maker still stands as owner of the document but has left the project, so the question goes
  // to the project's owner.
  expect((await bellOf(owner))[0]).toMatchObject({ metadata: { request_id: asked.data.id } });
  expect((await as(owner, "POST", ACCESS_REQUEST.APPROVE(asked.data.id), {})).status).toBe(200);

  // Listening starts after the approval, so what is collected belongs to the rename alone.
  const heard = new Array<string>();
  backend.events.subscribe(({ type, audience }) => {
    if ("topic" in audience) heard.push(`${type} ${audience.topic}`);
  });
  await as(owner, "PATCH", CONTEXT_ITEM.DETAIL(id), { title: "Kept" });
  // Carl hears of the change through the right he was just given; the maker gets nothing, although
  // the document was theirs.
  expect(heard).toContain(`resource_updated ${RESOURCE_TOPIC.user(carl.id)}`);
  expect(heard).not.toContain(`resource_updated ${RESOURCE_TOPIC.user(people.editor.id)}`);
});
