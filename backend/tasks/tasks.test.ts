/*
 * Runs the task feature through its HTTP interface against one test backend that the tests share.
 * setUp founds a new project for each test, with one task given by the owner to an editor, and
 * returns helpers that act for a person. Where a test needs an agent, begin prepares the run, and
 * report and say play the device that tells of its progress and its answer. Checks are made from
 * different people's sides, since what somebody sees depends on their part in the task.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { AGENT, type AgentActivity, type AgentList, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { CHAT, type ChatSession, type SessionList } from "#protocol/api/chat.ts";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import { type ActivityPage, PROJECT, type ProjectMemberRecord } from "#protocol/api/project.ts";
import {
  PROJECT_TASK,
  PROJECT_TASK_EVENT,
  type ProjectDeliverable,
  type ProjectTaskEvent,
  type ProjectTaskRecord,
} from "#protocol/api/projectTask.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { projectsIn } from "../projects/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
/**
 * Empty until beforeAll has run, so these functions can be used within tests and hooks but not
 * while the file loads.
 */
let { as, placeFor, found } = {} as ReturnType<typeof projectsIn>;
beforeAll(async () => {
  backend = await startTestBackend();
  // The parentheses are needed: a statement that starts with a brace would be read as a block.
  ({ as, placeFor, found } = projectsIn(backend));
});
afterAll(() => backend.close());

/** A task that the project's owner has given to one of its editors. */
async function setUp() {
  const founded = await found("editor", "viewer");
  const { team, owner, project, people } = founded;
  const { editor } = people;
  const { id } = project;
  // The owner is the maker and the editor the responsible person, so the task starts as "pending"
  // and needs the editor's answer.
  const body = { title: "Booking form", priority: "urgent", responsible_user_id: editor.id };
  const { data: task } = await as<ProjectTaskRecord>(owner, "POST", PROJECT_TASK.CREATE(id), body);
  // Fills in the ids of this project and this task, so that a test names only the person, the
  // method and the path.
  const ask = (
    person: TestPerson,
    method: string,
    path: (project: string, task: string) => string,
    request?: unknown,
  ) => as<ProjectTaskRecord>(person, method, path(id, task.id), request);
  const read = async (person: TestPerson) => (await ask(person, "GET", PROJECT_TASK.DETAIL)).data;

  /** Begins a task, and answers the conversation in which the agent will work. */
  async function begin(): Promise<string> {
    // The steps follow what startTaskRun demands: a workspace in the project, an accepted task and
    // an agent. Without any one of them the run would be refused and there would be no
    // conversation to return.
    const workspace = { body: await placeFor(editor, "/form") };
    await as<WorkspaceRecord>(editor, "POST", PROJECT.ENSURE_WORKSPACE(id), workspace.body);
    await ask(editor, "POST", PROJECT_TASK.RESPOND, { accept: true });
    const { data } = await as<AgentList>(editor, "GET", ORGANIZATION_AGENT.LIST(team.id));
    await ask(editor, "PATCH", PROJECT_TASK.UPDATE, { agent_id: data.agents[0]!.id });
    const started = await ask(editor, "POST", PROJECT_TASK.START_RUN);
    return started.data.latest_run!.chat_session_id;
  }

  // Counts up over all the reports of one setUp, because run_id and sequence stay the same and
  // couldn't tell a later report from an earlier one.
  let revision = 0;
  // The extra fields are spread last, so a test can override a default, as with queue_depth: 1.
  const report = (sessionId: string, status: string, more: object = {}) =>
    as(editor, "PUT", CHAT.RUN_STATE(sessionId), {
      run_id: "run",
      sequence: 1,
      revision: ++revision,
      status,
      queue_depth: 0,
      state_changed_at: new Date(backend.now()).toISOString(),
      ...more,
    });
  // Has to come before the report that ends the run, because the summary is taken from the last
  // answer at that moment.
  const say = (sessionId: string, content: string) =>
    as(editor, "PUT", CHAT.PUT_MESSAGE(sessionId, "answer"), {
      id: "answer",
      role: "assistant",
      created_at: new Date(backend.now()).toISOString(),
      content,
    });
  return { ...founded, editor, task, ask, read, begin, report, say };
}

test("whoever is asked to take a task finds it in their inbox; a refused one goes back to its maker", async () => {
  const { owner, editor, project, ask } = await setUp();
  // Reduces the inbox to assignment states: an empty list means that nothing waits for this
  // person.
  const inboxOf = async (person: TestPerson) => {
    const path = `${PROJECT_TASK.LIST(project.id)}?inbox=true`;
    const { data } = await as<{ tasks: ProjectTaskRecord[] }>(person, "GET", path);
    return data.tasks.map(({ assignment_status }) => assignment_status);
  };
  // The owner made the task but has nothing to do while the editor's answer is pending.
  expect([await inboxOf(owner), await inboxOf(editor)]).toEqual([[], ["pending"]]);
  const bell = await as<NotificationList>(editor, "GET", NOTIFICATIONS.LIST);
  expect(bell.data.notifications.map(({ type }) => type)).toContain("project_task");

  // Leading the project doesn't allow anyone to answer in the responsible person's place.
  expect(await ask(owner, "POST", PROJECT_TASK.RESPOND, { accept: true })).toMatchObject({
    status: 403,
    code: "NOT_RESPONSIBLE",
  });
  await ask(editor, "POST", PROJECT_TASK.RESPOND, { accept: false, reason: "On holiday" });
  expect([await inboxOf(owner), await inboxOf(editor)]).toEqual([["rejected"], []]);
  // Whoever gives a task to themselves needn't accept it as well: it goes from "rejected" to
  // "accepted" in one step.
  const taken = await ask(owner, "PATCH", PROJECT_TASK.UPDATE, { responsible_user_id: owner.id });
  expect(taken.data).toMatchObject({ assignment_status: "accepted", responsible_user: { id: owner.id } });
});

test("an agent's run moves its task on, and the others see its result when they may", async () => {
  const { team, owner, editor, project, task, ask, read, begin, report, say } = await setUp();
  // Collects the version that each invalidation carries, for the check on their order further
  // down.
  const versions = new Array<number>();
  const stop = backend.events.subscribe(({ type, payload }) => {
    if (type === PROJECT_TASK_EVENT.INVALIDATED) versions.push(Number(payload["version"]));
  });
  const sessionId = await begin();
  const session = await as<ChatSession>(editor, "GET", CHAT.SESSION(sessionId));
  expect(session.data).toMatchObject({
    title: "Booking form",
    space_id: project.id,
    task_run: { task_id: task.id },
  });
  // The conversation belongs to the editor alone; to the project's owner it looks as if it didn't
  // exist.
  expect((await as(owner, "GET", CHAT.SESSION(sessionId))).status).toBe(404);
  expect((await read(editor)).conversations).toMatchObject([{ kind: "preparation", is_active: true }]);
  // a second press doesn't make a second one
  const again = await ask(editor, "POST", PROJECT_TASK.START_RUN);
  expect(again.data.latest_run!.chat_session_id).toBe(sessionId);

  await report(sessionId, "running");
  // The others may know that an agent is at work, but the empty chat_session_id gives them no way
  // into the conversation.
  expect(await read(owner)).toMatchObject({
    work_status: "in_progress",
    latest_run: { status: "running", chat_session_id: "" },
  });
  expect(await ask(editor, "POST", PROJECT_TASK.START_RUN)).toMatchObject({ code: "TASK_RUN_ACTIVE" });

  // The header ties the document to the run's conversation, which is how it later turns up among
  // the run's results.
  const { document } = (
    await backend.request<DocumentAnswer>("POST", DOCUMENT.CREATE, {
      token: editor.token,
      body: { organization_id: team.id, space_id: project.id, title: "Form" },
      headers: { [AGENT_RUN_HEADER]: `run ${sessionId}` },
    })
  ).data!;
  // what lies in the person's own Drive is nothing that the project gets
  await backend.request("POST", DOCUMENT.CREATE, {
    token: editor.token,
    body: { organization_id: team.id, title: "Own notes" },
    headers: { [AGENT_RUN_HEADER]: `run ${sessionId}` },
  });
  await say(sessionId, "Three steps, all tested.");
  // a turn behind it still waits
  await report(sessionId, "completed", { queue_depth: 1 });
  expect((await read(owner)).work_status).toBe("in_progress");
  await report(sessionId, "completed");
  // The task is ready for review, yet its result is still private, so the owner sees the state and
  // an empty summary.
  expect(await read(owner)).toMatchObject({ work_status: "in_review", latest_run: { result_summary: "" } });
  await ask(editor, "POST", PROJECT_TASK.VISIBILITY, { result_visibility: "project_preview" });
  const { latest_run: run } = await read(owner);
  expect(run).toMatchObject({
    result_summary: "Three steps, all tested.",
    result_items: [{ resource_id: document.id, title: "Form" }],
  });

  // Two documents were made during the run, but only the one in the project counts, even for the
  // editor who made both.
  expect((await read(editor)).latest_run!.result_items).toHaveLength(1);
  // item_ids takes the ids of the result entries, not the ids of the documents behind them.
  const result = { result_summary: "Done", item_ids: [run!.result_items[0]!.id] };
  // Tried before the editor completes the task, so that the refusal can only be due to the person
  // and not to a task that is already done.
  expect((await ask(owner, "POST", PROJECT_TASK.COMPLETE, result)).status).toBe(403);
  await ask(editor, "POST", PROJECT_TASK.COMPLETE, result);
  expect(await read(owner)).toMatchObject({
    work_status: "done",
    result_summary: "Done",
    deliverables: [{ resource_id: document.id }],
  });
  const path = PROJECT_TASK.DELIVERABLES(project.id);
  const { data } = await as<{ deliverables: ProjectDeliverable[] }>(owner, "GET", path);
  // A deliverable keeps the agent's own summary; the "Done" that was given on completing belongs
  // to the task.
  expect(data.deliverables).toMatchObject([
    { task_id: task.id, summary: "Three steps, all tested.", assets: [{ title: "Form" }] },
  ]);
  // There is one deliverable, so a page that starts at offset 1 is empty rather than an error.
  const next = await as<{ deliverables: ProjectDeliverable[] }>(owner, "GET", `${path}?offset=1`);
  expect(next.data.deliverables).toEqual([]);
  // Sorting and removing duplicates must change nothing: the versions arrive in strictly rising
  // order, so 2, 3, 5 would pass and 2, 2, 3 or 3, 2 would not.
  expect(versions).toEqual([...new Set(versions)].toSorted((one, other) => one - other));
  // The backend outlives this test, and the subscription would go on collecting from the later
  // ones.
  stop();

  const { data: agents } = await as<AgentList>(editor, "GET", ORGANIZATION_AGENT.LIST(team.id));
  const doings = await as<{ activities: AgentActivity[] }>(
    editor,
    "GET",
    AGENT.ACTIVITIES(agents.agents[0]!.id),
  );
  expect(doings.data.activities).toMatchObject([{ kind: "project_task", task: { id: task.id } }]);
  const feed = await as<ActivityPage>(owner, "GET", PROJECT.ACTIVITIES(project.id));
  // The feed has the latest first and covers the project, so the document shows up between the
  // run's start and its end.
  expect(feed.data.activities.slice(0, 4).map(({ event_type }) => event_type)).toEqual([
    "task_completed",
    "task_review_requested",
    "asset_created",
    "agent_run_started",
  ]);
  const events = await as<{ events: ProjectTaskEvent[] }>(
    owner,
    "GET",
    PROJECT_TASK.EVENTS(project.id, task.id),
  );
  // The task's history runs the other way, oldest first, and has its own names: "run_completed"
  // here is "task_review_requested" in the feed. The document isn't part of it.
  expect(events.data.events.map(({ event_type }) => event_type)).toEqual([
    "created",
    "accepted",
    "execution_configured",
    "run_prepared",
    "run_started",
    "run_completed",
    "result_visibility_changed",
    "result_accepted",
  ]);
  expect(events.data.events.at(-1)!.payload).toMatchObject({ deliverables: 1, result_summary: "Done" });

  // opened again, it has its last conclusion until an agent works on it once more
  await as(editor, "PATCH", PROJECT_TASK.UPDATE(project.id, task.id), { work_status: "todo" });
  expect(await read(editor)).toMatchObject({ work_status: "todo", result_summary: "Done" });
  // Preparing the run is enough to clear the conclusion; the agent needn't have reported anything
  // yet.
  await ask(editor, "POST", PROJECT_TASK.START_RUN);
  expect((await read(editor)).result_summary).toBe("");
});

test("a run that fails says why without its words, and another one can follow", async () => {
  const { owner, editor, ask, read, begin, report } = await setUp();
  const sessionId = await begin();
  await report(sessionId, "running");
  await report(sessionId, "failed", { error_class: "NETWORK_ERROR" });
  // Only asks for some readable text, so the wording may change or be translated without breaking
  // the test.
  expect(await read(owner)).toMatchObject({
    work_status: "blocked",
    latest_run: { safe_failure_reason: expect.stringMatching(/\w/) },
  });
  // A blocked task still counts as open and its last run has ended, so nothing stands in the way
  // of a new one.
  const next = await ask(editor, "POST", PROJECT_TASK.START_RUN);
  expect(next.data.conversations).toHaveLength(2);
  // Conversations are listed with the latest first: of the two, index 1 is the failed run that the
  // new one follows.
  expect(next.data.latest_run!.rerun_of_id).toBe(next.data.conversations![1]!.run_id);
  // the conversation goes, and with it whatever ran there
  await as(editor, "DELETE", CHAT.DELETE(next.data.latest_run!.chat_session_id));
  expect((await read(editor)).latest_run).toMatchObject({ status: "cancelled", chat_session_id: "" });
});

test("a plan is written whole or not at all, and viewers neither make nor take tasks", async () => {
  const { owner, project, people } = await setUp();
  const path = PROJECT_TASK.CREATE_ALL(project.id);
  // A viewer can't be made responsible, so the second entry is refused, and the valid first one
  // must not be left behind.
  const tasks = [{ title: "One" }, { title: "Two", responsible_user_id: people.viewer.id }];
  expect((await as(owner, "POST", path, { tasks })).status).toBe(400);
  expect((await as(people.viewer, "POST", path, { tasks: [{ title: "One" }] })).status).toBe(403);
  const list = await as<{ tasks: unknown[] }>(people.viewer, "GET", PROJECT_TASK.LIST(project.id));
  // The one task is that of setUp: neither refused plan has added to it.
  expect(list.data.tasks).toHaveLength(1);
});

test("two who change a task at once don't overwrite each other", async () => {
  const { owner, editor, task, ask } = await setUp();
  // Both send the version they read at the start. The owner's change raises it, so the editor's no
  // longer fits.
  const change = { title: "Form", expected_version: task.version };
  expect((await ask(owner, "PATCH", PROJECT_TASK.UPDATE, change)).status).toBe(200);
  expect(await ask(editor, "PATCH", PROJECT_TASK.UPDATE, change)).toMatchObject({ code: "VERSION_CONFLICT" });
});

test("what somebody had taken goes back when they leave, and their conversations stay theirs", async () => {
  const { owner, editor, project, read, begin } = await setUp();
  const sessionId = await begin();
  const members = await as<{ memberships: ProjectMemberRecord[] }>(
    owner,
    "GET",
    PROJECT.MEMBERSHIPS(project.id),
  );
  // A membership has an id of its own, so it is looked up by the person's id first.
  const { id } = members.data.memberships.find(({ user_id }) => user_id === editor.id)!;
  await as(owner, "DELETE", PROJECT.MEMBERSHIP_REMOVE(project.id, id));
  // Leaving counts like a refusal: the task goes back to its maker, and the run that was being
  // prepared is cancelled.
  expect(await read(owner)).toMatchObject({
    assignment_status: "rejected",
    latest_run: { status: "cancelled" },
  });
  const { data } = await as<SessionList>(editor, "GET", CHAT.SESSIONS);
  // The conversation is still the editor's, only without its tie to the project.
  expect(data.sessions).toMatchObject([{ id: sessionId, project_id: null }]);
});

test("whoever takes a task over begins anew, and what goes on in the conversation of before is nobody else's", async () => {
  const { team, owner, editor, project, task, ask, read, begin, report, say } = await setUp();
  const sessionId = await begin();
  await report(sessionId, "running");
  await say(sessionId, "For my eyes only.");
  await report(sessionId, "failed", { error_class: "NETWORK_ERROR" });
  // Leaves two runs at the handover, one failed and one still in preparation, so that both kinds
  // are covered.
  await ask(editor, "POST", PROJECT_TASK.START_RUN);
  await ask(owner, "PATCH", PROJECT_TASK.UPDATE, { responsible_user_id: owner.id });

  const bell = await as<NotificationList>(editor, "GET", NOTIFICATIONS.LIST);
  expect(bell.data.notifications[0]).toMatchObject({ metadata: { event: "passed_on", task_id: task.id } });
  const taken = await read(owner);
  expect(taken.latest_run).toMatchObject({ status: "cancelled", chat_session_id: "" });
  // The new person learns that there were two conversations, but gets no id to open either.
  expect(taken.conversations!.map(({ session_id }) => session_id)).toEqual(["", ""]);
  expect((await read(editor)).conversations!.map(({ session_id }) => session_id)).toContain(sessionId);
  // the first one's device comes back
  await report(sessionId, "running");
  await report(sessionId, "completed");
  expect(await read(owner)).toMatchObject({ work_status: "todo", latest_run: { result_summary: "" } });

  const { data } = await as<AgentList>(owner, "GET", ORGANIZATION_AGENT.LIST(team.id));
  // The agent has to be chosen anew, as the editor's choice doesn't carry over to the owner.
  await ask(owner, "PATCH", PROJECT_TASK.UPDATE, { agent_id: data.agents[0]!.id });
  const { latest_run: run } = (await ask(owner, "POST", PROJECT_TASK.START_RUN)).data;
  const session = await as<ChatSession>(owner, "GET", CHAT.SESSION(run!.chat_session_id));
  expect(session.data.space_id).toBe(project.id);
});

test("a result that everybody may see goes along with its task, until an agent works on it again", async () => {
  const { team, owner, ask, read, begin, report, say, editor } = await setUp();
  const sessionId = await begin();
  await report(sessionId, "running");
  await say(sessionId, "Three steps.");
  await report(sessionId, "completed");
  await ask(editor, "POST", PROJECT_TASK.VISIBILITY, { result_visibility: "project_preview" });
  await ask(owner, "PATCH", PROJECT_TASK.UPDATE, { responsible_user_id: owner.id });
  // Checked twice, after the handover and after the owner's own start. A run that only waits for
  // its first message reports nothing, so the task stays in review and the earlier result stays in
  // view.
  const shown = { work_status: "in_review", latest_run: { result_summary: "Three steps." } };
  expect(await read(owner)).toMatchObject(shown);
  const { data } = await as<AgentList>(owner, "GET", ORGANIZATION_AGENT.LIST(team.id));
  await ask(owner, "PATCH", PROJECT_TASK.UPDATE, { agent_id: data.agents[0]!.id });
  await ask(owner, "POST", PROJECT_TASK.START_RUN);
  expect(await read(owner)).toMatchObject(shown);
});

test("a task whose workspace was deleted waits for its person, who can begin again elsewhere", async () => {
  const { editor, project, ask, read, begin, report } = await setUp();
  await report(await begin(), "running");
  const before = await read(editor);
  const deleted = await as(editor, "DELETE", WORKSPACE.DELETE(before.project_workspace!.id));
  expect(deleted.status).toBe(200);
  // The version is split off because it is compared by size, while the rest is matched by value.
  const { version, ...task } = await read(editor);
  expect(task).toMatchObject({
    work_status: "todo",
    project_workspace: null,
    latest_run: { status: "cancelled" },
  });
  // the windows hear of it
  expect(version).toBeGreaterThan(before.version);
  // The agent is still set, but the editor has no workspace left in this project, so there is
  // nowhere to work.
  expect(await ask(editor, "POST", PROJECT_TASK.START_RUN)).toMatchObject({ code: "TASK_NOT_CONFIGURED" });
  const place = await placeFor(editor, "/form-again");
  await as(editor, "POST", PROJECT.ENSURE_WORKSPACE(project.id), place);
  // The task itself wasn't changed: startTaskRun finds the new workspace by person and project.
  expect((await ask(editor, "POST", PROJECT_TASK.START_RUN)).data.latest_run!.status).toBe("preparing");
});

test("what nobody takes care of any more waits for those who lead the project, and who left hears no more", async () => {
  const { owner, editor, project } = await setUp();
  // The editor is both maker and responsible person here, so after leaving nobody is left to whom
  // it could go back.
  await as(editor, "POST", PROJECT_TASK.CREATE(project.id), { title: "Her own" });
  const forOwner = { title: "His", responsible_user_id: owner.id };
  const { data: his } = await as<ProjectTaskRecord>(
    editor,
    "POST",
    PROJECT_TASK.CREATE(project.id),
    forOwner,
  );
  const { data } = await as<{ memberships: ProjectMemberRecord[] }>(
    owner,
    "GET",
    PROJECT.MEMBERSHIPS(project.id),
  );
  const { id } = data.memberships.find(({ user_id }) => user_id === editor.id)!;
  await as(editor, "DELETE", PROJECT.MEMBERSHIP_REMOVE(project.id, id));
  const inbox = await as<{ tasks: ProjectTaskRecord[] }>(
    owner,
    "GET",
    `${PROJECT_TASK.LIST(project.id)}?inbox=true`,
  );
  // Each is there for a different reason: "His" waits for the owner's answer, "Her own" has lost
  // its maker and falls to those who lead, and "Booking form" returns to the owner who made it.
  expect(inbox.data.tasks.map(({ title }) => title)).toEqual(["His", "Her own", "Booking form"]);
  // Accepting would normally concern the maker, but the editor who made this task has left the
  // project.
  await as(owner, "POST", PROJECT_TASK.RESPOND(project.id, his.id), { accept: true });
  const bell = await as<NotificationList>(editor, "GET", NOTIFICATIONS.LIST);
  // Covers the earlier notifications as well: setUp had asked the editor to take a task, and that
  // one must be gone too.
  expect(bell.data.notifications.map(({ type }) => type)).not.toContain("project_task");
});

test("members talk about a task, and who is mentioned hears of it", async () => {
  const { owner, people, project, task, read } = await setUp();
  const path = PROJECT_TASK.COMMENT(project.id, task.id);
  // Sent by a viewer, who may not make or take tasks but may talk about them.
  const body = { body: "Which colours?", mention_user_ids: [owner.id] };
  const { data } = await as<{ id: string }>(people.viewer, "POST", path, body);
  expect((await read(owner)).comment_count).toBe(1);
  const heard = async () =>
    (await as<NotificationList>(owner, "GET", NOTIFICATIONS.LIST)).data.notifications.map(({ body }) => body);
  // The notification may arrive after the comment has been answered, so the check is repeated
  // until it holds.
  await vi.waitFor(async () => expect(await heard()).toContain("Which colours?"));
  await as(people.viewer, "DELETE", PROJECT_TASK.DELETE_COMMENT(project.id, task.id, data.id));
  // Deleting the comment takes its notification along, and this is checked at once, without
  // waiting.
  expect(await heard()).not.toContain("Which colours?");
});
