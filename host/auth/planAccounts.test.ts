/*
 * Signs people in to a plan through createPlanAccounts, against a test service that starts anew
 * for each test. start builds the accounts around a Map that plays the vault, and takes the Map of
 * an earlier start to act out a restart. The tests change server.state to make the service refuse
 * tokens or a plan, then check what pages see, what the service was asked, and what the vault and
 * the log contain.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type PlanServer, startPlanService } from "../../tests/models/planService.ts";
import type { Prompt } from "../agents/contracts.ts";
import { createModels } from "../agents/models/models.ts";
import type { Log } from "../core/log.ts";
import { BackendRefusal } from "../requests/ownRequests.ts";
import { createPlanAccounts } from "./planAccounts.ts";
import { readPlanService } from "./planSignIn.ts";

let server: PlanServer;
beforeEach(async () => void (server = await startPlanService()));
afterEach(() => server.close());

/** A person who presses "Allow" in their browser, and their vault. */
function start(vault = new Map<string, Record<string, string>>()) {
  const written: string[] = [];
  // Each line is kept as JSON, so a test can search everything logged for tokens.
  const log = { write: (...line: unknown[]) => void written.push(JSON.stringify(line)) } as unknown as Log;
  const onChanged = vi.fn();
  // Plays both vault calls: with a body it stores the values under their id, without one it looks
  // them up. An unknown id has to fail with a 404, since that is the one failure read takes for an
  // empty entry.
  const call = async (
    _userId: string,
    endpoint: unknown,
    { body }: { body?: { id: string; values: never } },
  ) => {
    if (body) return void vault.set(body.id, body.values);
    // The id is the part before the last: a path ending in /abc/values gives abc.
    const values = vault.get(/([^/]+)\/values$/.exec(String(endpoint))![1]!);
    if (values) return { values };
    throw new BackendRefusal(404, "NOT_FOUND", "");
  };
  const accounts = createPlanAccounts({
    service: readPlanService(server.settings),
    requests: { call: call as never },
    // Fixed, so that a second start over the same vault works out the same entry id.
    identity: async () => ({ fingerprint: "here" }),
    openAddress: async (address) => void fetch(address),
    onChanged,
    log,
  });
  const page = accounts.operationsFor(async () => "ann");
  const signIn = async () => {
    // loginBrowser returns before the sign-in is stored, and a test may sign in twice, so the wait
    // is for one call more than before.
    const before = onChanged.mock.calls.length;
    await page.loginBrowser();
    await vi.waitFor(() => expect(onChanged.mock.calls.length).toBeGreaterThan(before));
    return page.getStatus();
  };
  return { accounts, page, signIn, vault, onChanged, written };
}

const MODEL = { id: "codex:gpt-plan", displayName: "GPT Plan" };

it("a person signs in, also for the next start, and out again", async () => {
  const { page, signIn, vault, written } = start();
  expect(await page.getStatus()).toEqual({ connected: false, models: [] });
  expect(await signIn()).toEqual({ connected: true, models: [MODEL] });
  // A new start has nothing in memory, so being connected can only come from the vault.
  expect(await start(vault).page.getStatus()).toEqual({ connected: true, models: [MODEL] });

  const { refresh } = server.state;
  await page.logout();
  expect(await page.getStatus()).toEqual({ connected: false, models: [] });
  expect(server.state.revoked).toEqual([refresh]);
  expect(JSON.stringify([...vault.values()])).not.toContain("refresh-");
  // it knows the person by the id that it has given them
  await signIn();
  expect(server.state.asked.map((asked) => asked.get("client_id"))).toEqual([
    "dynamic_agent_client",
    "issued-1",
  ]);
  expect(written.join()).not.toMatch(/access-|refresh-/);
});

it("who hasn't allowed their plan is asked about it the next time", async () => {
  const { signIn } = start();
  server.state.allowsPlan = false;
  expect(await signIn()).toEqual({ connected: false, models: [], problem: "no_plan" });
  server.state.allowsPlan = true;
  expect(await signIn()).toMatchObject({ connected: true });
  // The first attempt left no_plan behind, which loginBrowser reads before clearing it.
  expect(server.state.asked[1]!.get("prompt")).toBe("consent");
});

it("a token that has ended is renewed once for all, and a sign-in that has ended is told", async () => {
  const { accounts, page, signIn, onChanged } = start();
  await signIn();
  server.state.access = "another";
  // All three can be refused with the same token. The first in the queue renews it; the others
  // find a stored token that differs from the refused one and take that.
  const answers = await Promise.all([1, 2, 3].map(() => accounts.send("ann", "/models")));
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200]);
  expect(server.state.renewals).toBe(1);

  // Now the renewal is refused as well, which ends the sign-in.
  Object.assign(server.state, { access: "another", refresh: "another" });
  // Forgets the call made by the sign-in, so that the check below sees only the ended session.
  onChanged.mockClear();
  await expect(accounts.send("ann", "/models")).rejects.toMatchObject({ code: "SIGNED_OUT" });
  expect(onChanged).toHaveBeenCalled();
  expect(await page.getStatus()).toEqual({ connected: false, models: [] });
});

it("its models answer agents, who ask in the form that the service wants", async () => {
  const { accounts, signIn } = start();
  await signIn();
  // the organisation has none, and nobody has chosen one
  const models = createModels({ call: async () => ({ models: [] }) } as never, {
    planAccounts: accounts,
    resultForModel: (_session, _name, text) => ({ text }),
    attachments: { pictures: async () => new Map(), needsTools: async () => [] } as never,
    log: null as never,
  });
  const session = { userId: "ann", organizationId: "o", sessionId: "s" };
  const model = await models.open({ session, runId: "r", scene: "main_chat" });
  expect(model.id).toBe(MODEL.id);
  // Holds a finished tool call, because the last check needs a function_call in what is sent.
  const prompt: Prompt = {
    system: "Be brief.",
    messages: [
      { id: "1", role: "user", created_at: "", content_blocks_json: [{ type: "text", text: "Hello" }] },
      {
        id: "2",
        role: "assistant",
        created_at: "",
        content_blocks_json: [
          { type: "tool_use", id: "c", name: "look", input: {} },
          { type: "tool_result", tool_use_id: "c", content: "Nothing", is_error: false },
        ],
      },
    ],
    tools: [{ name: "look", description: "Looks", parameters: { type: "object", properties: {} } }],
  };
  const events = [];
  for await (const event of model.stream(prompt, new AbortController().signal)) events.push(event);
  expect(JSON.stringify(events)).toContain("From your plan.");
  const [asked] = server.state.requests as {
    input: { type?: string; namespace?: string }[];
    tools: unknown;
  }[];
  // Tools go out grouped under one namespace, and earlier calls in the conversation have to name
  // the same one.
  expect(asked!.tools).toMatchObject([{ type: "namespace", name: "norvane", tools: [{ name: "look" }] }]);
  expect(asked!.input.find(({ type }) => type === "function_call")).toMatchObject({ namespace: "norvane" });
});

// Without a service, getStatus answers that nobody is connected and loginBrowser fails with
// NOT_OFFERED.
it("is offered only where the installation names the whole service", () => {
  expect(readPlanService({ ...server.settings, NORVANE_CODEX_ISSUER: "" })).toBeUndefined();
});
