/*
 * Runs automations from the backend's trigger to the device's answer, with a scripted model and a
 * real folder. `startDevice` prepares the workspace, its permissions and one automation, but
 * leaves the device unconnected, so a test decides what is confirmed or triggered before
 * `connect`. Results are read from the backend's last run and from whether `links.txt` exists. The
 * last test skips the link and calls the registered handler directly.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { TRACKER, type TrackerRecord } from "#protocol/api/tracker.ts";
import { createLog } from "../core/log.ts";
import { createLink } from "../link/link.ts";
import { startWork } from "../../tests/startWork.ts";
import type { Script } from "../../tests/models/scriptedServer.ts";
import { answerAutomations } from "./automations.ts";

/**
 * What a test has opened, in that order. It is closed in reverse, so a link goes before the engine
 * and backend it uses, and `splice` empties the list for the next test.
 */
const endings = new Array<() => unknown>();
afterEach(async () => {
  for (const end of endings.splice(0).toReversed()) await end();
});

/**
 * The model's first request is answered with a call that writes the file, later ones with the
 * closing words. So the file shows that the tool really ran, and the words show up as the report.
 */
const writes: Script = (_request, number) =>
  number === 0
    ? [{ call: "write_file", input: { path: "links.txt", contents: "two are broken" } }]
    : [{ text: "Two links are broken." }];

/** This device with an automation that writes into its workspace's folder, which its owner lets agents do. */
async function startDevice() {
  const { test, workingDir } = await startWork(writes);
  endings.push(() => test.close());
  const { person, workspace, organizationId, requests } = test;
  // Speaks to the backend as the person, past the device's own requests.
  const ask = async <Data>(method: string, path: string, body?: object) =>
    (await test.backend.request<Data>(method, path, { token: person.token, body })).data!;
  await ask("PATCH", WORKSPACE.UPDATE(workspace.id), { working_dir: workingDir });
  await ask("PATCH", WORKSPACE.APPROVAL_GRANT(workspace.id), { approval_grant: "full_access" });
  await ask("PATCH", ORGANIZATION.UPDATE(organizationId), { settings: { allow_member_yolo: true } });
  const { agents } = await requests.call(person.id, ORGANIZATION_AGENT.LIST(organizationId), {
    method: "GET",
  });
  const { id } = await ask<TrackerRecord>("POST", TRACKER.CREATE(organizationId, workspace.id), {
    name: "Check links",
    skill_params: { instructions: "Check all links." },
    agent_id: agents[0]!.id,
    activate_on_create: true,
  });
  const current = () => ask<TrackerRecord>("GET", TRACKER.DETAIL(id));

  // Kept apart from the preparation, as a run triggered before it has to wait for the device.
  const connect = async () => {
    const log = createLog(test.dataDir);
    const link = createLink({
      requests,
      accountId: async () => person.id,
      identity: async () => ({ fingerprint: `device of ${person.id}` }) as never,
      log,
    });
    // Handlers are registered before the link opens, so an order that comes at once finds its
    // answer.
    answerAutomations({ link, engine: test.engine, requests, confirmations: test.confirmations });
    await link.open();
    endings.push(() => link.close());
  };
  return {
    test,
    ask,
    current,
    connect,
    written: () => existsSync(join(workingDir, "links.txt")),
    automation: {
      id,
      organizationId,
      workspaceId: workspace.id,
      agentId: agents[0]!.id,
      instructions: "Check all links.",
    },
    trigger: () => ask("POST", TRACKER.TRIGGER(id)),
    // A run that waits for the person reads as "waiting", whatever its status says; without any
    // run the result is undefined.
    status: async () => {
      const { last_run } = await current();
      return last_run?.is_waiting ? "waiting" : last_run?.status;
    },
  };
}

it("works by itself in the words that its person has confirmed here", async () => {
  const device = await startDevice();
  // Confirms exactly the words, agent and workspace that the automation has, before any run
  // exists.
  await device.test.confirmations.confirm(device.test.person.id, device.automation);
  await device.trigger();
  expect(await device.status()).toBe("waiting_device");
  await device.connect();
  // Nothing is triggered again: the run that waited for the device is picked up once it connects.
  await expect.poll(device.status).toBe("completed");
  expect(device.written()).toBe(true);
  const { last_run } = await device.current();
  expect(last_run?.report).toBe("Two links are broken.");
  // a window that comes later shows how freely it works
  expect(await device.test.openPage().ask.watchSession(last_run!.session_id!)).toMatchObject({
    approvalMode: "auto",
  });
  // "what is new" begins there
  await device.trigger();
  await expect
    .poll(() => JSON.stringify(device.test.models.requests.at(-1)?.body.messages))
    .toContain("last_run: ");
});

it.each([
  ["nobody has confirmed it", undefined],
  ["its words were changed elsewhere", { instructions: "Check the links of our shop." }],
])("asks before it does anything when %s", async (_why, confirmed) => {
  const device = await startDevice();
  // In the first case nothing is confirmed. In the second, the spread puts other instructions over
  // the automation's, so the confirmed words and those that arrive differ.
  if (confirmed)
    await device.test.confirmations.confirm(device.test.person.id, { ...device.automation, ...confirmed });
  await device.connect();
  // Each try triggers first and then hands the status to `poll`, so the check doesn't hang on a
  // single trigger.
  await expect.poll(async () => (await device.trigger(), device.status())).toBe("waiting");
  // The scripted model would write the file with its first answer, so its absence shows that the
  // question came before any work.
  expect(device.written()).toBe(false);

  // it goes on while the person works in another organisation, and ends when they sign out
  const { ask } = device.test.openPage();
  // A change of organisation has to leave the waiting run alone; the sign-out below has to end it.
  await ask.initCapabilityIdentity({ reason: "switch", organizationId: "other" });
  expect(await device.status()).toBe("waiting");
  await ask.initCapabilityIdentity({ reason: "logout" });
  // Polled because the run's end reaches the backend on its own time, and any state but "waiting"
  // will do.
  await expect.poll(device.status).not.toBe("waiting");
});

it("never works in a conversation that its person has begun", async () => {
  const device = await startDevice();
  const { test } = device;
  await test.engine.transcripts.open({
    userId: test.person.id,
    organizationId: test.organizationId,
    sessionId: test.sessionId,
  });
  // Collects the handlers by kind instead of opening a link, so the test can send an order of its
  // own making and see how it is refused.
  const orders = new Map<string, (input: never, userId: string) => Promise<unknown>>();
  answerAutomations({
    link: { on: (kind, answer) => void orders.set(kind, answer) },
    engine: test.engine,
    requests: test.requests,
    confirmations: test.confirmations,
  });
  const page = test.openPage();
  await page.ask.watchSession(test.sessionId);
  await page.ask.startRun(test.request("Hello"));
  // The person's message has to be in the conversation before the order comes, as that is what
  // makes it theirs.
  await expect.poll(() => page.payloadsOf("user")).toHaveLength(1);
  const { id: tracker_id, organizationId, workspaceId, agentId, instructions } = device.automation;
  // Names the real automation, workspace and agent, but the session of the person's own
  // conversation, which is what the refusal is about.
  const order = {
    run_id: "stolen",
    tracker_id,
    organization_id: organizationId,
    session_id: test.sessionId,
    workspace_id: workspaceId,
    workspace_name: "Work",
    working_dir: null,
    agent_id: agentId,
    instructions,
  };
  await expect(orders.get("automation.run")!(order as never, test.person.id)).rejects.toMatchObject({
    code: "CONVERSATION_IN_USE",
  });
});
