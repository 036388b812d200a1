import { z } from "zod";
import { PROJECT, type ProjectMemberRecord } from "#protocol/api/project.ts";
import { PROJECT_TASK, type ProjectTaskRecord, TASK_PRIORITIES } from "#protocol/api/projectTask.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { Access, RunRef, Tool } from "../contracts.ts";
import { projectOf } from "../projects.ts";
import { ToolFailure } from "./failure.ts";
import { explainAs } from "./resources.ts";

const MOST_AT_ONCE = 50;

const nothing = z.object({});
const plan = z.object({
  tasks: z
    .array(
      z.object({
        title: z.string().trim().min(1).max(200),
        description: z
          .string()
          .max(20_000)
          .optional()
          .describe("What shall come of it, and what it waits for"),
        priority: z.enum(TASK_PRIORITIES).optional(),
        responsible: z.string().optional().describe("A member, by id or name; the person unless given"),
      }),
    )
    .min(1)
    .max(MOST_AT_ONCE),
});

const reading: Access = { kind: "object", name: "projects", writes: false };
/** The access of whoever plans: others are asked to take what stands there. */
const planning: Access = { kind: "object", name: "projects", writes: true, asks: "unlessFree" };

/** What agents do on the board of the project for which they work; none elsewhere. */
export function projectTools(requests: Pick<OwnRequests, "call">, run: RunRef): Tool[] {
  const projectId = projectOf(run);
  if (!projectId || run.child) return [];
  const { userId } = run.session;

  const members: Tool<z.infer<typeof nothing>> = {
    name: "project_members_list",
    description: "Lists who belongs to this project. Viewers take no tasks.",
    input: nothing,
    access: () => [reading],
    async run(_input, { signal }) {
      const all = await readMembers(signal);
      return {
        success: true,
        data: { members: all.map(({ user, role }) => ({ id: user.id, name: user.nickname, role })) },
      };
    },
  };

  const list: Tool<z.infer<typeof nothing>> = {
    name: "project_tasks_list",
    description: "Lists this project's tasks: who takes care of each, and how far it is.",
    input: nothing,
    access: () => [reading],
    async run(_input, { signal }) {
      const { tasks } = await requests
        .call(userId, PROJECT_TASK.LIST(projectId), { method: "GET", signal })
        .catch(explainAs("project"));
      return { success: true, data: { tasks: tasks.map(describe) } };
    },
  };

  const create: Tool<z.infer<typeof plan>> = {
    name: "project_tasks_create",
    description:
      "Puts tasks on this project's board, all at once. Agree with the person on the plan before; each member is then asked to take theirs.",
    input: plan,
    access: () => [planning],
    check: ({ tasks }, { signal }) => handOut(tasks, signal),
    async run({ tasks }, { signal }) {
      const body = { tasks: await handOut(tasks, signal) };
      const created = await requests
        .call(userId, PROJECT_TASK.CREATE_ALL(projectId), { method: "POST", body, signal })
        .catch(explainAs("project"));
      return { success: true, data: { tasks: created.tasks.map(describe) } };
    },
  };

  async function handOut(tasks: z.infer<typeof plan>["tasks"], signal: AbortSignal) {
    const all = await readMembers(signal);
    if (all.some(({ user_id, role }) => user_id === userId && role === "viewer"))
      throw new ToolFailure("permission_denied", "The person only reads in this project.");
    return tasks.map(({ responsible, ...task }) => ({
      ...task,
      ...(responsible && { responsible_user_id: findTaker(all, responsible) }),
    }));
  }

  async function readMembers(signal: AbortSignal) {
    const { memberships } = await requests
      .call(userId, PROJECT.MEMBERSHIPS(projectId!), { method: "GET", signal })
      .catch(explainAs("project"));
    return memberships;
  }

  return [members, list, create] as Tool[];
}

const describe = ({ id, title, priority, work_status, assignment_status, ...task }: ProjectTaskRecord) => ({
  id,
  title,
  description: task.description,
  priority,
  status: work_status,
  assignment: assignment_status,
  responsible: task.responsible_user.name,
});

function findTaker(members: readonly ProjectMemberRecord[], wanted: string): string {
  const found = members.filter(({ user }) => [user.id, user.nickname, user.username].includes(wanted));
  const takers = found.filter(({ role }) => role !== "viewer");
  if (takers.length === 1) return takers[0]!.user_id;
  const reason =
    found.length === 0
      ? `Nobody in the project is called "${wanted}".`
      : takers.length === 0
        ? `${wanted} only reads in this project and takes no tasks.`
        : `Several are called "${wanted}": name the id.`;
  throw new ToolFailure("invalid_param_format", `${reason} project_members_list names everybody.`);
}
