import { DEVICE, type DeviceRecord } from "#protocol/api/device.ts";
import {
  PROJECT,
  type ProjectInvitationRecord,
  type ProjectRecord,
  type ProjectRole,
} from "#protocol/api/project.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { TestBackend, TestPerson } from "../testing.ts";

/** People for tests who ask a backend, and projects in which they work. */
export function projectsIn(backend: TestBackend) {
  const as = async <Data>(person: TestPerson, method: string, path: string, body?: unknown) => {
    const answer = await backend.request<Data>(method, path, { token: person.token, body });
    return { ...answer, data: answer.data as Data };
  };

  /** A folder on a device of theirs. */
  async function placeFor(person: TestPerson, working_dir: string) {
    await backend.createWorkspace(person);
    const { data } = await as<{ devices: DeviceRecord[] }>(person, "GET", DEVICE.LIST);
    return { device_id: data.devices[0]!.id, working_dir };
  }

  /** A project in a new team, with one of its members in each of these roles. */
  async function found<Role extends Exclude<ProjectRole, "owner">>(...roles: Role[]) {
    const team = await backend.createTeam();
    const { owner } = team;
    const { data } = await as<{ project: ProjectRecord; workspace: WorkspaceRecord }>(
      owner,
      "POST",
      PROJECT.CREATE,
      { organization_id: team.id, name: "Launch", workspace: await placeFor(owner, "/launch") },
    );
    const people = {} as Record<Role, TestPerson>;
    for (const role of roles) {
      people[role] = await team.add("editor");
      const body = { user_id: people[role].id, role };
      const invitation = await as<ProjectInvitationRecord>(
        owner,
        "POST",
        PROJECT.INVITE(data.project.id),
        body,
      );
      await as(people[role], "POST", PROJECT.RESPOND(invitation.data.id), { accept: true });
    }
    return { team, owner, people, ...data };
  }

  return { as, placeFor, found };
}
