/*
 * Drives one shared backend through requests to check two ways an agent's work meets a
 * conversation. The first test opens a task about a message and looks at whose session it becomes,
 * where it works and which prompt it gets. The second reports run states for a project task and
 * reads which messages the project's conversation gains from them. Both start from the same setup,
 * which yields an owner, an editor with a workspace in the project, an agent and the project's
 * conversation.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type AgentList, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { type AgentTaskOfMessage, IM } from "#protocol/api/im.ts";
import { PROJECT, type ProjectMemberRecord } from "#protocol/api/project.ts";
import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { projectsIn } from "../projects/testing.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";
import { createTalk } from "./testing.ts";

let backend: TestBackend;
beforeAll(async () => {
  backend = await startTestBackend();
});
afterAll(() => backend.close());

async function setUp() {
  const { found, placeFor } = projectsIn(backend);
  const { team, owner, project, people } = await found("editor");
  const talk = createTalk(backend, team.id);
  const { editor } = people;
  // The editor needs a workspace in this project, because a task about a message looks there
  // first. Without it the session would land in another workspace, or the request would end in
  // NOT_FOUND.
  await talk.need(editor, "POST", PROJECT.ENSURE_WORKSPACE(project.id), await placeFor(editor, "/form"));
  const { agents } = await talk.need<AgentList>(editor, "GET", ORGANIZATION_AGENT.LIST(team.id));
  const open = IM.OF_PROJECT(project.id);
  const { conversation_id: id } = await talk.need<{ conversation_id: string }>(owner, "POST", open);
  return { talk, owner, editor, project, agentId: agents[0]!.id, id };
}

it("a task about a message is the person's own, and works where they work for the project", async () => {
  const { talk, owner, editor, project, agentId, id } = await setUp();
  const { id: seq } = await talk.say(owner, id, "Is 42 too much?");
  // Returns the whole answer with its status, since the last call in this test expects a refusal.
  const ask = (message: number, question: string) =>
    talk.as<AgentTaskOfMessage>(editor, "POST", IM.AGENT_TASK(id, String(message)), {
      agent_id: agentId,
      additional_context: question,
    });
  // The spaces around the question are trimmed by the request schema, so the prompt comes back as
  // "Compare prices".
  const { data } = await ask(seq, " Compare prices ");
  expect(data).toMatchObject({
    default_prompt: "Compare prices",
    space_id: project.id,
    session: { agent_id: agentId },
  });
  // The session belongs to the editor who asked. The owner can't read it, although the message is
  // theirs.
  expect((await talk.as(owner, "GET", CHAT.SESSION(data!.session_id))).status).toBe(404);
  // in the language of the window, whatever somebody has chosen elsewhere
  const unasked = await backend.request<AgentTaskOfMessage>("POST", IM.AGENT_TASK(id, String(seq)), {
    token: editor.token,
    headers: { "Accept-Language": "de-DE" },
    body: { agent_id: agentId },
  });
  // Without additional_context the question defaults to an empty string, so the prompt is taken
  // from the localized texts, here the German one.
  expect(unasked.data!.default_prompt).toMatch(/^Worum geht es/);
  await talk.need(owner, "DELETE", IM.RECALL(id, String(seq)));
  expect((await ask(seq, "")).status).toBe(404);
});

it("the end of a run on a task is told once, and is no news to whoever is responsible", async () => {
  const { talk, owner, editor, project, agentId, id } = await setUp();
  const task = await talk.need<ProjectTaskRecord>(owner, "POST", PROJECT_TASK.CREATE(project.id), {
    title: "Booking form",
    responsible_user_id: editor.id,
  });
  // Only accepted tasks are told of in the conversation, and only runs of the responsible person,
  // so the editor both accepts the task and starts the run.
  await talk.need(editor, "POST", PROJECT_TASK.RESPOND(project.id, task.id), { accept: true });
  await talk.need(editor, "PATCH", PROJECT_TASK.UPDATE(project.id, task.id), { agent_id: agentId });
  const start = PROJECT_TASK.START_RUN(project.id, task.id);
  const { latest_run: run } = await talk.need<ProjectTaskRecord>(editor, "POST", start);
  const sessionId = run!.chat_session_id;
  // Counts on across calls, so a repeated status is still sent as a newer state: the first report
  // uses revisions 1 to 3, the second 4 and 5.
  let revision = 0;
  const report = async (run_id: string, ...states: string[]) => {
    for (const status of states)
      await talk.need(editor, "PUT", CHAT.RUN_STATE(sessionId), {
        run_id,
        sequence: 1,
        revision: ++revision,
        status,
        queue_depth: 0,
        state_changed_at: new Date(backend.now()).toISOString(),
      });
  };
  // "running" has no outcome to tell. The first "completed" writes the message under a ref of
  // session and run, and the second finds that ref and writes nothing.
  await report("run", "running", "completed", "completed");
  const { messages } = await talk.read(owner, id);
  // An array given to toMatchObject must also agree in length, so this proves that there is
  // exactly one message.
  expect(messages).toMatchObject([
    {
      sender_type: "agent",
      content: "Booking form",
      metadata: {
        team_space_agent_update: true,
        session_id: sessionId,
        task_id: task.id,
        task_outcome: "completed",
      },
    },
  ]);
  expect([(await talk.seen(owner, id)).unread_count, (await talk.seen(editor, id)).unread_count]).toEqual([
    1, 0,
  ]);

  // whoever is put out of the project goes on by themselves, which concerns nobody there
  const { memberships } = await talk.need<{ memberships: ProjectMemberRecord[] }>(
    owner,
    "GET",
    PROJECT.MEMBERSHIPS(project.id),
  );
  const { id: membership } = memberships.find(({ user_id }) => user_id === editor.id)!;
  // The removal takes the id of the membership, not that of the user.
  await talk.need(owner, "DELETE", PROJECT.MEMBERSHIP_REMOVE(project.id, membership));
  // Counted after the removal, so that only messages caused by the next report could change the
  // number.
  const before = (await talk.read(owner, id)).messages.length;
  // A new run id makes a new ref, so the silence can't come from the check for messages already
  // told.
  await report("own", "running", "completed");
  expect((await talk.read(owner, id)).messages).toHaveLength(before);
});
