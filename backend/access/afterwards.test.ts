/*
 * Checks, as one table of letters, who can still read or write a project's things after each of
 * many events. For every column a new project with its people, documents, table, form and links is
 * built in the same backend, the event happens to it, and every way in is then really tried. The
 * letters are joined to rows and compared with the expected table as one text. Helpers that build
 * or change things throw when refused; only the probing at the end turns a refusal into "-".
 */
import { expect, it, onTestFinished } from "vitest";
import { DOCUMENT, DOCUMENT_COMMENT, documentTopic } from "#protocol/api/document.ts";
import { FORM, FORM_SHARE } from "#protocol/api/form.ts";
import { IM } from "#protocol/api/im.ts";
import { NOTIFICATIONS } from "#protocol/api/notifications.ts";
import { API_TOKEN } from "#protocol/api/openApi.ts";
import { ORGANIZATION, ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import { type Endpoint, withQuery } from "#protocol/api/path.ts";
import { PROJECT } from "#protocol/api/project.ts";
import { CONTEXT_ITEM, RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { FTS } from "#protocol/api/search.ts";
import { RECORD, VIEW } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { Hooks } from "../core/hooks.ts";
import type { ResourceChange } from "../core/resourceDesk.ts";
import { projectsIn } from "../projects/testing.ts";
import { createTableClient } from "../tables/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/**
 * Who can do what with a project's documents and table after each event, by every way that leads there: "w" writes, "r"
 * reads, "-" does neither. Decks and files are judged by the same judge.
 */
const TABLE = `
                     ABCDEFGHIJKLMNOPQRS
project's owner      wr-w-rrwwwwwwwww--w
author               wr-wwrrww-wrwww-w-w
member               wr-w-rrw-wrwwwww--w
guest, by name       wr-wwr-wwwww---ww-w
link for members     wr-w-r-wwwww-wwww-w
public link          rr-r-r-rrrrr-rrrr-r
form, for strangers  w--w---wwwwwwwwww-w
guest's program      wr-wwr-wwwww---ww-w
guest's search       rr-rrr-rrrrr---rr-r
guest's list         rr-rr--rrrrr---rr-r
guest's live line    rr-rrr-rrrrr---rr-r
author's own message wr-w-wwww-wwwww-w-w
guest's bell         rr-rrr-rrrrr---rr-r`;

/** The columns. */
const EVENTS: ((world: World) => Promise<unknown>)[] = [
  /* A nothing */ async () => {},
  /* B the project is archived */ ({ owner, ask, project }) => ask(owner, "POST", PROJECT.ARCHIVE(project)),
  /* C the project is trashed */ ({ owner, ask, project }) => ask(owner, "POST", PROJECT.TRASH(project)),
  /* D and comes back */ async ({ owner, ask, project }) => {
    // Trashing and restoring must cancel out: this column reads the same as A in every row.
    await ask(owner, "POST", PROJECT.TRASH(project));
    await ask(owner, "POST", PROJECT.RESTORE_FROM_TRASH(project));
  },
  /* E or is deleted for good */ async ({ owner, ask, project }) => {
    // The way to delete for good starts from the trash, so the project goes there first. The
    // things outlive it: the author and the guest invited by name still write, while both links
    // and the form are dead.
    await ask(owner, "POST", PROJECT.TRASH(project));
    await ask(owner, "DELETE", PROJECT.PERMANENT_FROM_TRASH(project));
  },
  /* F the things are archived */ async ({ author, ask, item_ids }) => {
    // Archiving has a path for each single thing, whereas trashing below takes all ids in one
    // request.
    for (const id of item_ids) await ask(author, "POST", CONTEXT_ITEM.ARCHIVE(id));
  },
  /* G the things are trashed */ ({ author, ask, item_ids }) =>
    ask(author, "POST", CONTEXT_ITEM.TRASH, { item_ids }),
  /* H and come back */ async ({ author, ask, item_ids }) => {
    // As with the project, the way back must restore everything, so this column equals A as well.
    await ask(author, "POST", CONTEXT_ITEM.TRASH, { item_ids });
    await ask(author, "POST", CONTEXT_ITEM.RESTORE_ALL, { item_ids });
  },
  /* I the member is put out of the project */ (world) => world.putOut(world.member),
  /* J the author is */ (world) => world.putOut(world.author),
  /* K the member may only read there */ (world) => world.lower(world.member),
  /* L the author may */ (world) => world.lower(world.author),
  /* M all shares end */ async ({ author, guest, ask, offer, rules, clients }) => {
    // Ends the grants by name and both links. The form is shared separately and isn't touched,
    // which is why its row still shows "w" in column M.
    await ask(author, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("kivdoc", offer, guest.id));
    await ask(author, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("kivdata", clients, guest.id));
    for (const id of [offer, rules]) await ask(author, "DELETE", RESOURCE_SHARING.REMOVE_LINK("kivdoc", id));
  },
  /* N the guest leaves the organisation */ (world) => world.leave(world.guest),
  /* O and comes back */ async (world) => {
    // Belonging again brings no old grants back: the guest's rows stay "-" in column O just as in
    // N.
    await world.leave(world.guest);
    await world.team.add("editor", world.guest);
  },
  /* P the author leaves it */ (world) => world.leave(world.author),
  /* Q the author takes the things into their Drive */ (world) => world.take(world.author),
  /* R the organisation is deleted */ ({ team, ask }) =>
    ask(team.owner, "DELETE", ORGANIZATION.DELETE(team.id)),
  /* S the project's owner tries to take the things, which are the author's */ (world) =>
    world.take(world.owner),
];

/**
 * The column in which a kind of event shows, or why it changes nobody's rights. A new kind is an error until it is
 * here.
 */
({
  created: "A",
  updated: "it changes what the resource says",
  archived: "F",
  trashed: "G",
  restored: "H",
  deleted: "nothing is left",
  projectMoved: "BCD",
  spaceGone: "E",
  projectRoleChanged: "IJKL",
  resourceShared: "A",
  memberGone: "NP",
  memberJoins: "O",
  organizationEnds: "R",
  memberRoleChanged: "whoever belongs to an organisation has what was shared, in any role",
  accountCreated: "it has nothing yet",
  organizationCreated: "it has nothing yet",
  organizationFounded: "it has nothing yet",
  profileChanged: "a name",
  projectRenamed: "a name",
  agentsBound: "how much agents do without asking changes nobody's rights",
  agentResting: "agents work in their person's name",
  agentGone: "agents work in their person's name",
  messageRecalled: "tasks alone are offered by a message",
  runChanged: "agents work in their person's name",
  workspaceMoved: "a device works in its person's name",
  deviceOnLine: "a device works in its person's name",
  devicesSilent: "a device works in its person's name",
}) satisfies Record<keyof Hooks | ResourceChange["change"], string>;

it("whatever happens later, everybody can do what they should with what lies in a project, and no more", async () => {
  // One backend serves all columns. That works because each world has its own team, project and
  // people.
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const columns = new Array<Record<string, string>>();
  // The columns run one after another, each in a new world, since an event such as deletion
  // couldn't be undone for the next one.
  for (const event of EVENTS) {
    const world = await build(backend);
    await event(world);
    columns.push(await look(backend, world));
  }
  // 65 is the code of "A", so the first event gets "A" and the nineteenth, at index 18, gets "S".
  const letters = EVENTS.map((_, at) => String.fromCharCode(65 + at)).join("");
  // Takes the order of the rows from the first column. The labels are filled up to 21 characters,
  // one more than the longest, "author's own message", and must match the blanks in the table.
  const rows = Object.keys(columns[0]!).map(
    (way) => `${way.padEnd(21)}${columns.map((column) => column[way]).join("")}`,
  );
  // The empty first entry stands for the line break with which the table's text begins. Comparing
  // one whole text makes a failure show the row and letter that differ.
  expect(["", `${"".padEnd(21)}${letters}`, ...rows].join("\n")).toBe(TABLE);
});

type World = Awaited<ReturnType<typeof build>>;

/**
 * Stands in the documents' text and in the comment, so that the public page, the search and the
 * bell can each be checked for it.
 */
const WORD = "Zebrafish";

/** A project with an offer, rules and clients, and everybody who can get at them. */
async function build(backend: TestBackend) {
  // Without a person no token is sent, which is how strangers use the form.
  const ask = async <Method extends string, Answer, Input>(
    person: TestPerson | undefined,
    method: Method,
    path: Endpoint<Method, Answer, Input>,
    body?: Input,
  ): Promise<Answer> => {
    const answer = await backend.request<Answer>(method, path, { token: person?.token, body });
    // A refusal while building or during an event stops the test, so a column can't come from a
    // world that was only half made.
    if (answer.status >= 300) throw new Error(`${method} ${path}: ${answer.status} ${answer.message}`);
    return answer.data as Answer;
  };
  // The person called "member" here is an admin of the project, and the author is an editor in it.
  const { team, owner, people, project: made } = await projectsIn(backend).found("editor", "admin");
  const { editor: author, admin: member } = people;
  // Both belong to the organisation but not to the project. The guest gets invitations by name and
  // the colleague nothing, so the row about the link for members can't be helped by a grant.
  const [guest, colleague] = [await team.add("editor"), await team.add("editor")];
  const project = made.id;
  const client = createTableClient(backend, team.id);

  const write = async (title: string) => {
    const request = { organization_id: team.id, space_id: project, title, markdown: WORD };
    return (await ask(author, "POST", DOCUMENT.CREATE, request)).document.id;
  };
  // Two documents keep the links apart: the offer gets the public one, the rules the one for
  // members.
  const [offer, rules] = [await write("Offer"), await write("Rules")];
  const table = await client.createTable(author, { name: "Clients", space_id: project });
  const clients = table.id;
  // The guest is invited to the offer and the table but not to the rules.
  const invitation = { user_ids: [guest.id], permission: "editor" } as const;
  await ask(author, "POST", RESOURCE_SHARING.INVITE("kivdoc", offer), invitation);
  await ask(author, "POST", RESOURCE_SHARING.INVITE("kivdata", clients), invitation);
  const link = await ask(author, "POST", RESOURCE_SHARING.SET_LINK("kivdoc", offer), {
    share_type: "public",
  });
  const forMembers = { share_type: "organization", permission: "edit" } as const;
  await ask(author, "POST", RESOURCE_SHARING.SET_LINK("kivdoc", rules), forMembers);
  // Mentioning the guest puts a notification with this text into their bell, which the last row
  // looks for.
  const remark = { body: WORD, mention_user_ids: [guest.id] };
  await ask(author, "POST", DOCUMENT_COMMENT.CREATE_THREAD(offer), remark);
  // The form is a view of the table, so the view has to exist before it can be shared with
  // strangers.
  const view = await ask(author, "POST", VIEW.CREATE, { table_id: clients, name: "Form", view_type: "form" });
  const form = await ask(author, "POST", FORM_SHARE.CREATE(view.id), {});
  // These cover what the program tries later: listing records and adding one.
  const scopes = ["recordRead", "recordCreate"] as const;
  const { plain_token } = await ask(guest, "POST", API_TOKEN.CREATE, { name: "CRM", scopes });

  // Looks up the id of the membership when an event needs it. It fails for somebody who is no
  // longer in the project.
  const membership = async ({ id }: TestPerson) => {
    const { memberships } = await ask(owner, "GET", PROJECT.MEMBERSHIPS(project));
    return memberships.find(({ user_id }) => user_id === id)!.id;
  };
  const { conversation_id: talk } = await ask(owner, "POST", IM.OF_PROJECT(project));
  const words = { content: "Hello", client_request_id: newId() };
  // The author sends it, because the row about messages tests editing one's own.
  const { message } = await ask(author, "POST", IM.SEND(talk), words);

  const item_ids = [offer, rules, clients];
  return {
    ask,
    team,
    owner,
    author,
    member,
    guest,
    colleague,
    project,
    offer,
    rules,
    clients,
    item_ids,
    talk,
    message: String(message.id),
    address: link.share.share_id,
    form: form.share.share_id,
    field: (await client.fieldsOf(author, table))[0]!.id,
    program: { ...guest, token: plain_token },
    putOut: async (person: TestPerson) =>
      ask(owner, "DELETE", PROJECT.MEMBERSHIP_REMOVE(project, await membership(person))),
    // The person stays in the project but becomes a viewer. The member then only reads; the
    // guest's rows don't change.
    lower: async (person: TestPerson) =>
      ask(owner, "PATCH", PROJECT.MEMBERSHIP_UPDATE(project, await membership(person)), { role: "viewer" }),
    // The team's owner removes the person; they don't go by themselves.
    leave: (person: TestPerson) => ask(team.owner, "DELETE", ORGANIZATION_MEMBER.REMOVE(team.id, person.id)),
    // With no collection and no project named, the things go to the Drive of whoever asks. When
    // the project's owner tries it in column S the request must still be answered without an
    // error, yet the rights remain those of column A.
    take: (person: TestPerson) =>
      ask(person, "POST", CONTEXT_ITEM.MOVE, { item_ids, collection_id: null, organization_id: team.id }),
  };
}

/** What each person can still do. */
async function look(backend: TestBackend, world: World): Promise<Record<string, string>> {
  const { ask, team, owner, author, member, guest, colleague, program, offer, rules, clients } = world;
  // Turns two attempts into one letter. Writing is tried even where reading failed, since that is
  // exactly the case the check below has to catch.
  const does = async (read: () => Promise<unknown>, write?: () => Promise<unknown>) => {
    // A thrown refusal counts as not done, and so does an empty or false answer. Attempts that end
    // in a yes or no, like the search, can therefore be judged the same way.
    const isDone = (work: () => Promise<unknown>) => work().then(Boolean, () => false);
    const mayRead = await isDone(read);
    // Ways without a write, such as the search or the bell, reach "r" at best.
    const mayWrite = write !== undefined && (await isDone(write));
    // nobody writes what they can't read
    expect(mayWrite && !mayRead).toBe(false);
    return mayWrite ? "w" : mayRead ? "r" : "-";
  };
  // Changes only the icon, so the word in the text is still there for the public page and the
  // search that are tried afterwards.
  const onDocument = (person: TestPerson, id = offer) =>
    does(
      () => ask(person, "GET", DOCUMENT.DETAIL(id)),
      () => ask(person, "PATCH", DOCUMENT.UPDATE(id), { icon: "📄" }),
    );
  // The index catches up after the change itself, so without waiting the search could still show
  // the state before the event.
  await backend.search.settled();
  return {
    "project's owner": await onDocument(owner),
    author: await onDocument(author),
    member: await onDocument(member),
    "guest, by name": await onDocument(guest),
    "link for members": await onDocument(colleague, rules),
    "public link": await does(async () =>
      (await (await fetch(`${backend.url}/shared/docs/${world.address}`)).text()).includes(WORD),
    ),
    "form, for strangers": await does(
      () => ask(undefined, "GET", FORM.DETAIL(world.form)),
      () => ask(undefined, "POST", FORM.SUBMIT(world.form), { fields: { [world.field]: "Ann" } }),
    ),
    "guest's program": await does(
      () => ask(program, "GET", RECORD.LIST(clients)),
      () => ask(program, "POST", RECORD.BULK_CREATE, { table_id: clients, records: [{}] }),
    ),
    "guest's search": await does(async () => {
      const query = { q: WORD, organization_id: team.id, types: "resource" };
      const { results } = await ask(guest, "GET", withQuery(FTS.SEARCH, query));
      // The rules contain the same word, so a hit counts only if it is the offer.
      return results.some(({ resource_id }) => resource_id === offer);
    }),
    "guest's list": await does(async () => {
      const query = { view: "shared", item_type: "kivdata" };
      const { items } = await ask(guest, "GET", withQuery(ORGANIZATION.CONTEXT_ITEMS(team.id), query));
      // The table is the one thing of this kind shared with the guest, so any entry is that table.
      // Archived things are left out of the list, hence "-" in column F where the search still
      // finds the offer.
      return items.length > 0;
    }),
    "guest's live line": await does(async () =>
      backend.gateway.mayHear({ userId: guest.id, sessionId: "" }, documentTopic(offer)),
    ),
    "author's own message": await does(
      () => ask(author, "GET", IM.MESSAGES(world.talk)),
      () => ask(author, "PATCH", IM.EDIT(world.talk, world.message), { content: "Good morning" }),
    ),
    "guest's bell": await does(async () =>
      (await ask(guest, "GET", NOTIFICATIONS.LIST)).notifications.some(({ body }) => body === WORD),
    ),
  };
}
