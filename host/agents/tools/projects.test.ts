/*
 * Follows a task on a project's board from its start to its review, with a scripted model that
 * calls one tool for each request. The script notes the last message and the offered tools of
 * every request, and the expectations read those two lists in order. A second run outside the
 * project then shows that the board's tools belong to projects.
 */
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { type AgentList, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { PROJECT, type ProjectRecord } from "#protocol/api/project.ts";
import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { type Script, textOf } from "../../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../../tests/startEngine.ts";
import { startWork } from "../../../tests/startWork.ts";

let test: TestEngine;
afterEach(() => test.close());

/**
 * The first task names somebody who isn't in the project, so a call with both is refused; the
 * script then tries again with the second alone.
 */
const PLAN = {
  tasks: [{ title: "Colours", priority: "high", responsible: "Nobody" }, { title: "Texts" }],
};

it("an agent works on a project's task, plans further ones, and hands over what it made", async () => {
  const words: string[] = [];
  const offered: string[][] = [];
  const script: Script = ({ messages, tools = [] }) => {
    // In the first request this is what the person's side has sent, and after that the result of
    // the call before.
    words.push(textOf(messages.at(-1)!.content));
    offered.push(tools.map((tool) => tool.function.name));
    const steps: [string, object][] = [
      ["project_members_list", {}],
      ["project_tasks_create", PLAN],
      ["project_tasks_create", { tasks: PLAN.tasks.slice(1) }],
      ["project_tasks_list", {}],
      ["create_document", { title: "Form", markdown: "Three steps" }],
    ];
    // The push above has already happened, so the first request has length 1 and takes step 0. The
    // sixth finds no step and ends the run with the sentence that becomes the summary.
    const [call, input] = steps[words.length - 1] ?? [];
    return call
      ? [{ call, input: input as Record<string, unknown> }]
      : [{ text: "The form has three steps." }];
  };
  const { test: engine, page, workingDir, approve } = await startWork(script);
  test = engine;
  const ask = async <Data>(method: string, path: string, body?: object) =>
    (await test.backend.request<Data>(method, path, { token: test.person.token, body })).data!;
  const { project, workspace } = await ask<{ project: ProjectRecord; workspace: WorkspaceRecord }>(
    "POST",
    PROJECT.CREATE,
    {
      organization_id: test.organizationId,
      name: "Launch",
      workspace: { device_id: test.workspace.device_id, working_dir: join(workingDir, "launch") },
    },
  );
  const { agents } = await ask<AgentList>("GET", ORGANIZATION_AGENT.LIST(test.organizationId));
  const { id } = await ask<ProjectTaskRecord>("POST", PROJECT_TASK.CREATE(project.id), {
    title: "Booking form",
    description: "In a few steps",
  });
  // The task gets its agent before its run is started.
  await ask("PATCH", PROJECT_TASK.UPDATE(project.id, id), { agent_id: agents[0]!.id });
  const { latest_run } = await ask<ProjectTaskRecord>("POST", PROJECT_TASK.START_RUN(project.id, id));
  const sessionId = latest_run!.chat_session_id;

  await page.ask.watchSession(sessionId);
  const place = { workingDir, spaceId: project.id, workspaceId: workspace.id };
  // The session of the task's run replaces the one that test.request brings, so the work happens
  // in the conversation that the board knows.
  await page.ask.startRun({ ...test.request("Begin", place), sessionId });
  // Two of the calls wait for the person's yes, and the run can't end before both are given.
  for (const count of [1, 2]) await approve(count, sessionId);
  await page.ended();

  expect(words[0]).toContain("Booking form\nIn a few steps");
  // One result for each of the five steps, in their order. In the fourth, the new task has to
  // stand before the one at work: a dot stays within a line, while [^]* runs across lines.
  expect(words.slice(1)).toEqual([
    expect.stringContaining("(owner, id "),
    expect.stringContaining('Nobody in the project is called "Nobody"'),
    expect.stringContaining("Texts"),
    expect.stringMatching(/Texts .*todo[^]*Booking form .*in_progress/),
    expect.stringContaining("Form"),
  ]);
  // The board learns of the end on its own, perhaps after the page does, so it is asked until it
  // agrees. The document from the last step appears among the results without being handed over by
  // a call.
  await expect
    .poll(() => ask<ProjectTaskRecord>("GET", PROJECT_TASK.DETAIL(project.id, id)))
    .toMatchObject({
      work_status: "in_review",
      latest_run: {
        status: "completed",
        result_summary: "The form has three steps.",
        result_items: [{ title: "Form", item_type: "kivdoc" }],
      },
    });

  // elsewhere there is no board
  await page.ask.watchSession(test.sessionId);
  // By now the script has used up its steps, so this run is a single request with a text for an
  // answer, and the last entry of offered belongs to it.
  await page.ask.startRun(test.request("Hello", { workingDir, spaceId: test.workspace.id }));
  await page.ended(2);
  expect(offered[0]).toContain("project_tasks_list");
  expect(offered.at(-1)).not.toContain("project_tasks_list");
});
