import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { writeFileSync } from "node:fs";
import type { BackgroundCommands, ToolNotice, ToolProgressNotice } from "#protocol/agent/events.ts";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ApprovalMode, RunOptions } from "#protocol/agent/operations.ts";
import type { ToolResult } from "#protocol/agent/toolResults.ts";
import { createCheckpoints } from "../../checkpoints/checkpoints.ts";
import { createGrants } from "../../files/grants.ts";
import type { Answer, FinishedCall, Interaction, RunRef, ToolSurroundings, WebSearch } from "../contracts.ts";
import { createAllowances } from "../permissions/allowances.ts";
import { createTools, type ToolOptions } from "./tools.ts";
import type { AgentLimits } from "../permissions/limits.ts";

/** One person's conversation with all tools, in a working folder of its own. Tests answer in the person's place. */
export async function startTestTools(more: Partial<ToolOptions> = {}) {
  const base = realpathSync(mkdtempSync(join(tmpdir(), "norvane-tools-")));
  const ownData = join(base, "data");
  const folder = join(base, "work");
  for (const each of [ownData, folder]) mkdirSync(each);
  const owner = { accountId: "ann", organizationId: "org" };
  const session = { userId: "ann", organizationId: "org", sessionId: randomUUID() };
  const grants = createGrants({
    file: join(ownData, "folders.json"),
    agentFolders: join(base, "Norvane"),
    ownData,
  });
  await grants.allowFolder(owner, folder);

  const state = {
    mode: "auto" as ApprovalMode,
    limits: {} as AgentLimits,
    messages: [] as StoredMessage[],
    search: undefined as WebSearch | undefined,
    /** What the person was asked, in order. */
    asked: [] as Interaction[],
    notices: [] as (ToolNotice | ToolProgressNotice)[],
    /** What goes on in the background, as it was told last. */
    background: undefined as BackgroundCommands | undefined,
    ended: [] as (FinishedCall & { message: string })[],
    answer: (_asked: Interaction): Answer | Promise<Answer> => ({
      kind: "dismissed",
      reason: "Nobody is here.",
    }),
  };
  const surroundings: ToolSurroundings = {
    modes: {
      approvalMode: () => state.mode,
      agentLimits: async () => [state.limits],
      askerOf: async ({ options }) => options.asker,
    },
    agentIdOf: ({ options }) => options.agentId,
    describeFile: async (_session, { filename }) => filename,
    interactions: {
      ask(_run, interaction, signal) {
        state.asked.push(interaction);
        const stopped = new Promise<Answer>((resolve) => {
          signal.addEventListener("abort", () => resolve({ kind: "dismissed", reason: "Stopped." }));
        });
        return Promise.race([state.answer(interaction), stopped]);
      },
    },
    messages: async () => state.messages,
    placeOf: () => ({}),
    subagents: {
      start: () => Promise.reject(new Error("There are no subagents.")),
      goOn: async () => undefined,
      wait: async () => [],
      look: async () => [],
    },
    searchOf: () => state.search,
    memoryOf: async () => null,
    notify: (_run, notice) => void state.notices.push(notice),
    commandsChanged: (_session, background) => void (state.background = background),
    commandEnded: async (_run, ended) => void state.ended.push(ended),
  };
  const runner = createTools({
    accounts: join(ownData, "accounts"),
    ownData,
    grants,
    allowances: createAllowances(join(ownData, "accounts")),
    requests: { call: noBackend, download: noBackend },
    checkpoints: createCheckpoints(join(ownData, "checkpoints"), ownData),
    // asking this computer's package managers takes a second
    registries: async () => [],
    ...more,
  })(surroundings);

  const runOf = (options: Partial<RunOptions> = {}, rest: Partial<RunRef> = {}): RunRef => ({
    session,
    runId: randomUUID(),
    messageId: randomUUID(),
    traceId: "trace",
    options: { clientMessageId: "m", organizationId: "org", workingDir: folder, ...options },
    agentMode: "agent",
    signal: new AbortController().signal,
    ...rest,
  });

  let calls = 0;
  const test = {
    base,
    folder,
    ownData,
    grants,
    owner,
    session,
    runner,
    state,

    run: runOf,

    /** The answers to all calls of one message, in the order of the calls. */
    async callAll(
      inputs: [name: string, input: Record<string, unknown>][],
      run?: RunRef,
    ): Promise<ToolResult[]> {
      const wanted = inputs.map(([name, input]) => ({ id: `call_${++calls}`, name, input }));
      const finished: FinishedCall[] = [];
      for await (const each of runner.runAll(wanted, run ?? runOf())) finished.push(each);
      return wanted.map(({ id }) => finished.find(({ call }) => call.id === id)!.result);
    },

    async call(name: string, input: Record<string, unknown>, run?: RunRef): Promise<ToolResult> {
      return (await test.callAll([[name, input]], run))[0]!;
    },

    write(path: string, content: string | Buffer) {
      const file = join(folder, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, content);
      return file;
    },

    async close() {
      await runner.endSession(session);
      rmSync(base, { recursive: true, force: true });
    },
  };
  return test;
}

export type TestTools = Awaited<ReturnType<typeof startTestTools>>;

const noBackend = () => Promise.reject(new Error("There is no backend."));

/** The person's word on everything they are asked. */
export const decideAll =
  (
    outcome: "approve" | "reject",
    more: { scope?: "thread" | "always"; reason?: string; addFolder?: boolean } = {},
  ) =>
  (asked: Interaction): Answer => ({
    kind: "decisions",
    decisions: actionsOf(asked).map(({ request_id: requestId }) => ({ requestId, outcome, ...more })),
  });

export const actionsOf = (asked: Interaction | undefined): ApprovalAction[] =>
  asked?.kind === "approval" ? asked.actions : [];
