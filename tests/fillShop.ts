import type { StoredMessage } from "#protocol/agent/messages.ts";
import { AUTH } from "#protocol/api/auth.ts";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { IM } from "#protocol/api/im.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { PROJECT, type ProjectInvitationRecord } from "#protocol/api/project.ts";
import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { SESSION_SHARE } from "#protocol/api/sessionShare.ts";
import { newId } from "#protocol/ids.ts";
import { projectsIn } from "../backend/projects/testing.ts";
import type { TestBackend, TestPerson } from "../backend/testing.ts";

/**
 * A shop of three for demonstrations: its owner finds what two colleagues have written, a task that one of them shares,
 * and a project in which each has something to do.
 */
export async function fillShop(backend: TestBackend) {
  const { as, placeFor } = projectsIn(backend);
  const need = async <Data>(person: TestPerson, method: string, path: string, body?: unknown) => {
    const { data, success, message } = await as<Data>(person, method, path, body);
    if (!success) throw new Error(`The demonstration can't be prepared: ${path}: ${message}`);
    return data;
  };
  const team = await backend.createTeam();
  const { id: organization_id, owner } = team;
  await need(owner, "PATCH", ORGANIZATION.UPDATE(organization_id), { name: "Corner Shop" });
  const [ben, mira] = [await team.add("editor"), await team.add("editor")];
  for (const [person, nickname] of [
    [ben, "Ben"],
    [mira, "Mira"],
  ] as const)
    await need(person, "PATCH", AUTH.UPDATE_PROFILE, { nickname });

  await writeInGroup();
  await shareTask();
  await planTogether();
  return team;

  async function writeInGroup() {
    const { conversation_id } = await need<{ conversation_id: string }>(ben, "POST", IM.CREATE, {
      organization_id,
      name: "Autumn sale",
      member_ids: [owner.id, mira.id],
      client_request_id: newId(),
    });
    const say = (person: TestPerson, content: string) =>
      need(person, "POST", IM.SEND(conversation_id), { client_request_id: newId(), content });
    await say(ben, "The poster is at the printer’s.");
    await say(mira, "Lovely! I’ve compared who delivers on Saturdays, see the task I shared with Ada.");
    await say(ben, "Ada, the test of the discount fails. Can your Agent have a look?");
  }

  async function shareTask() {
    const workspace = await backend.createWorkspace(mira, organization_id);
    const { id } = await need<ChatSession>(mira, "POST", CHAT.CREATE, {
      organization_id,
      workspace_id: workspace.id,
    });
    await need(mira, "PUT", CHAT.UPDATE(id), { title: "Who delivers on Saturdays?" });
    const keep = (role: "user" | "assistant", content: string) => {
      const message: StoredMessage = {
        id: newId(),
        role,
        content,
        content_blocks_json: [{ type: "text", text: content }],
        created_at: new Date(backend.now()).toISOString(),
        ...(role === "user" && { sender_user_id: mira.id, sender_display_name: "Mira" }),
      };
      return need(mira, "PUT", CHAT.PUT_MESSAGE(id, message.id), message);
    };
    await keep("user", "Compare the offers in my folder: who delivers on Saturdays, and for how much?");
    await keep(
      "assistant",
      `Two of three do, and **Swift Post** is cheaper from ten parcels on.

| | Saturdays | One parcel | Ten parcels |
| --- | --- | --- | --- |
| Swift Post | yes | 5.90 | 44.00 |
| City Bikes | yes | 4.50 | 45.00 |
| Parcel One | no | 4.20 | 39.00 |`,
    );
    await need(mira, "POST", SESSION_SHARE.CREATE, {
      session_id: id,
      grantee_user_id: owner.id,
      can_fork: true,
      can_chat: false,
      client_request_id: newId(),
    });
  }

  async function planTogether() {
    const { project } = await need<{ project: { id: string } }>(mira, "POST", PROJECT.CREATE, {
      organization_id,
      name: "Autumn sale",
      description: "Everything that has to be ready by 1 October",
      workspace: await placeFor(mira, "/autumn-sale"),
    });
    for (const person of [owner, ben]) {
      const body = { user_id: person.id, role: "editor" };
      const { id } = await need<ProjectInvitationRecord>(mira, "POST", PROJECT.INVITE(project.id), body);
      await need(person, "POST", PROJECT.RESPOND(id), { accept: true });
    }
    const give = (person: TestPerson, title: string, priority: string) =>
      need<ProjectTaskRecord>(mira, "POST", PROJECT_TASK.CREATE(project.id), {
        title,
        priority,
        responsible_user_id: person.id,
      });
    const poster = await give(ben, "Choose the poster", "medium");
    const bags = await give(ben, "Order the bags", "high");
    await give(mira, "Write to our regulars", "medium");
    await give(owner, "Check the discount from 100 on", "urgent");
    for (const { id } of [poster, bags])
      await need(ben, "POST", PROJECT_TASK.RESPOND(project.id, id), { accept: true });
    await need(ben, "POST", PROJECT_TASK.COMPLETE(project.id, poster.id), {
      result_summary: "The one with the blue tea pot. 50 copies come on Thursday.",
    });
  }
}
