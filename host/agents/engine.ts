/*
 * Joins sessions, models, tools, memory, limits and transcripts into one engine that keeps at most
 * one open session for a conversation. `open` makes a session and hands it callbacks: a run uses
 * them to claim its conversation, open its model, gather context and read its prompt. Tools reach
 * back through callbacks of their own, which look the session up when they are called. What
 * belongs to a run hangs on the run object in weak maps and goes away with it. Windows are
 * remembered by session id apart from the sessions, so they may come before a session exists.
 * Unfinished runs are opened again as soon as the engine is made.
 */
import type { CallElsewhere } from "#protocol/agent/elsewhere.ts";
import type { StartRunAnswer } from "#protocol/agent/operations.ts";
import { ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { deviceModelName, isDeviceModel } from "#protocol/host/openaiCodex.ts";
import type { PlanAccounts } from "../auth/planAccounts.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import { createQueues } from "../core/queue.ts";
import { findBox } from "../processes/box.ts";
import { personEnvironment } from "../processes/environment.ts";
import type { Offers } from "../skills/offers.ts";
import type { SendRequest } from "../requests/client.ts";
import { BackendRefusal, type OwnRequests } from "../requests/ownRequests.ts";
import { createAskers } from "./askers.ts";
import { createAgentRecords } from "./agentRecords.ts";
import { createCeilings, type Surroundings } from "./ceilings.ts";
import type { Archives } from "../imports/archives.ts";
import { readFitting } from "./compaction/compaction.ts";
import { readCompactionSettings } from "./compaction/settings.ts";
import type {
  RunRef,
  SessionRef,
  SubagentTask,
  ToolRunner,
  ToolSurroundings,
  Transcripts,
} from "./contracts.ts";
import { createContext } from "./context.ts";
import { tellingAll } from "./farWindows.ts";
import { createMemory } from "./memory.ts";
import { createProjectContext } from "./projects.ts";
import { createTeams, describeTeam, type Team } from "./teams.ts";
import { lineageOf, rootOf } from "./lineage.ts";
import { createAttachments } from "./models/attachments.ts";
import { createImportedHistory } from "./models/importedHistory.ts";
import { createReferences } from "./models/references.ts";
import { contextFor, instructionsFor, placeTold } from "./models/instructions.ts";
import { createModelRequests } from "./models/requests.ts";
import { createModels, type OpenModel } from "./models/models.ts";
import type { Worker } from "./runs/children.ts";
import { chooseModel, chooseRole } from "./runs/chooseWorker.ts";
import { atWork } from "./runs/atWork.ts";
import { unfinishedSessions } from "./runs/journal.ts";
import { createRunSkills } from "./runSkills.ts";
import { createRewinds } from "./rewind/rewinds.ts";
import { openSession, type Session } from "./runs/session.ts";
import { createStream, type Retelling, type WatchedStream } from "./runs/stream.ts";
import { skillsNamed } from "./tools/skills.ts";
import { wordsForModel } from "./tools/result.ts";
import { limitsIn } from "./permissions/limits.ts";

/** Where a run works, and who helps it there. */
interface Workplace extends Surroundings {
  /**
   * Null when no team was chosen or nobody of it is left; `subagents` then holds all those of the
   * workspace.
   */
  team: Team | null;
}

export interface EngineOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  pages: Pick<ConnectedPages, "emitTo">;
  requests: OwnRequests;
  send: SendRequest;
  /** The accounts by which people's own plans answer; missing where there are none. */
  planAccounts?: Pick<PlanAccounts, "send" | "listModels">;
  log: Log;
  transcripts: Transcripts;
  /** Conversations from other programs, from which people go on here. */
  archives?: Archives;
  createTools: (surroundings: ToolSurroundings) => ToolRunner;
  /** What agents are offered of skills; missing where there are none. */
  offers?: Offers;
  /** Whether to keep what models are sent, for whoever works on agents themselves. */
  keepsRequests?: boolean;
  /** How long a run waits for its notes; a moment, when it isn't said. */
  notesPatienceMs?: number;
}

/**
 * The limits from `ceilings.limitsOf` are spread over this one, so a number of steps given there
 * wins.
 */
const MAX_STEPS = 100;
/** Whether another device works in a conversation; without an answer nobody does. */
const CLAIM_PATIENCE_MS = 1_500;

export type Engine = ReturnType<typeof createEngine>;

/** Runs agents on this computer: one run a conversation at a time, for the account that is signed in. */
export function createEngine({
  accounts,
  pages: nearPages,
  requests,
  send,
  planAccounts,
  log,
  transcripts,
  archives,
  createTools,
  offers,
  keepsRequests = false,
  notesPatienceMs,
}: EngineOptions) {
  const pages = tellingAll(nearPages);
  const modelRequests = createModelRequests(accounts, log);
  // `context` is made on the next line and needs `ceilings` itself. The arrow function puts off
  // the lookup, so it may not be called before both exist.
  const ceilings = createCeilings(requests, log, (...read) => context.lower(...read));
  const context = createContext(ceilings);
  const askerOf = createAskers(transcripts);
  const agentOf = createAgentRecords(requests, context.turn);
  const teams = createTeams(requests, log);
  const describeProject = createProjectContext(requests, log);
  const memory = createMemory({ requests, agentOf, askerOf, log, patienceMs: notesPatienceMs });
  // Open sessions by conversation. A session stays here after a pause; `forgetAccount` takes it
  // out, and `open` replaces it when another person comes.
  const sessions = new Map<string, Session>();
  // Pages by the id they want to hear, which may be a session or a subagent's stream. An entry can
  // exist before either does, and `open` and `openStream` then attach the pages.
  const watching = new Map<string, Set<Page>>();
  const subagentStreams = new Map<string, WatchedStream>();
  // Openings of the same session wait for each other. Two at once would both find none and make
  // two sessions for one conversation.
  const opening = createQueues();
  /** Runs that have read their conversation once. */
  const begun = new WeakSet<RunRef>();
  // The model each run has opened, kept so that tools can use its web search. It is filled by
  // `openModel`.
  const opened = new WeakMap<RunRef, OpenModel>();
  const places = new WeakMap<RunRef, Record<string, unknown>>();
  // Holds promises and not results, so callers that come while the search is still going on share
  // it.
  const workplaces = new WeakMap<RunRef, Promise<Workplace>>();
  const attachments = createAttachments({ accounts, requests, send, log });
  const references = createReferences({ accounts, transcripts, log });
  const importedHistory = archives && createImportedHistory(accounts, archives, log);
  const models = createModels(requests, {
    resultForModel: (session, name, content) => wordsForModel(accounts, session, name, content),
    attachments,
    planAccounts,
    log,
  });
  const skills =
    offers &&
    createRunSkills({
      offers,
      requests,
      agentIdOf,
      // `tools` is declared further down, because it needs `skills` in turn. It is read when a
      // folder is asked for, not while the engine is put together.
      folderOf: async (run) => (await tools.whereabouts(run)).folder,
      log,
    });
  // The callbacks look up sessions, models and places at the moment of a call. So the tools can be
  // made before there is any session, and they keep working when one is replaced.
  const tools: ToolRunner = createTools({
    agentIdOf,
    ...(skills && { skills }),
    modes: {
      ...context.modes,
      askerOf,
      // Gathers the limits for each run that `lineageOf` gives, not just for this one, and keeps
      // their order.
      agentLimits: (run) => Promise.all(lineageOf(run).map(async (each) => limitsIn(await agentOf(each)))),
    },
    interactions: {
      // Without an open session nobody can answer, so the tool gets a dismissal in place of an
      // error.
      ask: async (run, interaction, signal) =>
        sessions.get(run.session.sessionId)?.ask(run, interaction, signal) ?? {
          kind: "dismissed",
          reason: "The conversation has ended.",
        },
    },
    describeFile: attachments.describeOne,
    // A subagent's messages are kept by its children object and the person's by the transcripts. A
    // conversation with no local transcript counts as empty.
    messages: async (run) =>
      run.child ? childrenOf(run).messages(run) : ((await transcripts.readLocal(run.session)) ?? []),
    // Filled by `contextOf` when a run begins; before that the place is empty.
    placeOf: (run) => places.get(run) ?? {},
    subagents: {
      start: (task, job) => childrenOf(job.run).start(task, job),
      goOn: (id, prompt, job) => childrenOf(job.run).goOn(id, prompt, job),
      wait: (ids, job) => childrenOf(job.run).wait(ids, job),
      look: (ids, run) => childrenOf(run).look(ids, run),
    },
    searchOf: (run) => opened.get(run)?.searchWeb,
    memoryOf: memory.accessOf,
    notify: (run, notice) => sessions.get(run.session.sessionId)?.notify(run, notice),
    commandsChanged: ({ sessionId }, background) => sessions.get(sessionId)?.commandsChanged(background),
    // A command may outlive its session, so the conversation is opened again if need be. A failure
    // is logged and not thrown.
    async commandEnded(run, ended) {
      try {
        const standing = sessions.get(run.session.sessionId);
        // one that is closing waits for this, and can't be opened
        const session = standing?.ref.userId === run.session.userId ? standing : await open(run.session);
        await session.commandEnded(run, ended);
      } catch (error) {
        log.write("error", "agents", `a command's end is lost: ${messageOf(error)}`);
      }
    },
  });
  const rewinds = createRewinds({ accounts, log, requests, transcripts, files: tools.files, open, find });
  transcripts.onUnseen(({ sessionId }) => {
    log.write(
      "info",
      "agents",
      "an agent is stopped: its person has put the conversation away, or goes on elsewhere",
    );
    void sessions.get(sessionId)?.abort({ entirely: true });
  });
  // Not awaited, so the engine can be used while old runs are still being looked for. The catch
  // keeps a failed search from becoming an unhandled rejection.
  void openUnfinished().catch((error) =>
    log.write("error", "agents", `unfinished runs can't be looked for: ${messageOf(error)}`),
  );

  return {
    context,
    ceilings,
    tools,
    transcripts,
    rewinds,
    modelRequests,
    open,
    find,
    all: () => [...sessions.values()],
    /** Whether a subagent works, by the id under which windows hear it. */
    isSubagentAtWork: (streamId: string) => subagentStreams.has(streamId),

    /** Finds out ahead what takes a moment, each thing once. */
    prewarm() {
      models.prepare();
      void personEnvironment();
      void findBox();
    },

    /** Has a page hear a session, also before its first run. */
    watch(page: Page, sessionId: string) {
      models.prepare();
      const pages = watching.get(sessionId) ?? new Set();
      // The page is noted first and then attached to whatever is open under this id. If nothing is
      // open yet, the note is what brings it in later.
      watching.set(sessionId, pages.add(page));
      (sessions.get(sessionId) ?? subagentStreams.get(sessionId))?.watch(page);
    },

    unwatch(page: Page, sessionId: string) {
      watching.get(sessionId)?.delete(page);
      // Empty sets are removed, or the map would grow with each conversation ever looked at.
      if (watching.get(sessionId)?.size === 0) watching.delete(sessionId);
      (sessions.get(sessionId) ?? subagentStreams.get(sessionId))?.unwatch(page);
    },

    /** Ends what runs in other organisations than this one, but for automations; without one, everything. */
    async keepOnly(organizationId: string | null) {
      // With null the first comparison holds for each session and the second condition is true, so
      // all are paused. With an id, sessions of that organisation go on, and so do automated ones
      // elsewhere.
      const others = [...sessions.values()].filter(
        ({ ref }) =>
          ref.organizationId !== organizationId &&
          (organizationId === null || !context.isAutomated(ref.sessionId)),
      );
      await Promise.all(others.map((session) => session.pause()));
    },

    /** Forgets an account before its folder in an organisation is removed. */
    async forgetAccount(account: Pick<SessionRef, "userId" | "organizationId">) {
      for (const [sessionId, session] of sessions) {
        const { userId, organizationId } = session.ref;
        if (userId !== account.userId || organizationId !== account.organizationId) continue;
        // A session is closed before it leaves the map, and the transcripts are forgotten last, so
        // no open session of this account is still at work when its folder goes. Deleting from a
        // map while walking through it is allowed and skips nobody.
        await session.close();
        sessions.delete(sessionId);
      }
      await transcripts.forget(account);
    },

    async close() {
      rewinds.close();
      await Promise.all([...sessions.values()].map((session) => session.close()));
    },
  };

  function agentIdOf({ options }: RunRef): string | undefined {
    // The agent named with the run comes first, then the one of the current turn. There may be
    // neither.
    return options.agentId ?? context.turn().agent?.id;
  }

  function find(sessionId: string) {
    return sessions.get(sessionId);
  }

  /** The workplace as it was when the person's run began, also for whoever works for it. */
  function workplaceOf(run: RunRef): Promise<Workplace> {
    // A subagent uses the entry of the run at its root. All who work for one request thus see the
    // same team and surroundings, even if these are changed meanwhile.
    const root = rootOf(run);
    const standing = workplaces.get(root) ?? findWorkplace(root.session);
    workplaces.set(root, standing);
    return standing;
  }

  async function findWorkplace(session: SessionRef): Promise<Workplace> {
    const [surroundings, team] = await Promise.all([ceilings.refresh(session), teams.chosen(session)]);
    // With a team of a and b and a workspace that has a and c, only a remains. Without a team the
    // list is empty, and the second branch below returns the unfiltered surroundings.
    const subagents = surroundings.subagents.filter(({ id }) => team?.ids.includes(id));
    // who was chosen may have gone since
    return team && subagents.length + team.agents.length > 0
      ? { ...surroundings, subagents, team }
      : { ...surroundings, team: null };
  }

  /** The agents that a run is told of besides those of its workspace. */
  async function helpersOf(run: RunRef) {
    // A chosen team takes precedence in each mode. Without one, other agents are named in group
    // mode only, and the run's own agent is left out.
    const { team } = await workplaceOf(run);
    if (team) return team.agents;
    return run.agentMode === "group" ? teams.others(run.session, agentIdOf(run)) : [];
  }

  /** Whoever runs here has a conversation that is open. */
  function childrenOf({ session }: RunRef) {
    // The assertion rests on the rule above: called for a session that isn't open, this throws.
    return sessions.get(session.sessionId)!.children;
  }

  function openStream(name: string, retell: Retelling): WatchedStream {
    const stream = createStream(name, pages, retell);
    subagentStreams.set(name, stream);
    // Windows may have asked for this id before the subagent began, so they are attached right
    // away.
    for (const page of watching.get(name) ?? []) stream.watch(page);
    return {
      ...stream,
      close() {
        // A later stream may have taken the same name. Closing the older one must not remove its
        // successor.
        if (subagentStreams.get(name) === stream) subagentStreams.delete(name);
        stream.close();
      },
    };
  }

  // Settles which role a subagent takes and which model it uses. A model named in the task comes
  // first, then the role's own if it is ready, then `subagentModelId` from the run. What is left
  // goes to `chooseModel`, along with the run's own model.
  async function chooseWorker(
    run: RunRef,
    { model, role }: Pick<SubagentTask, "model" | "role">,
  ): Promise<Worker> {
    const { session, options } = run;
    const { userId, organizationId } = session;
    // The organisation's agents are fetched only when the task names a role; without one, null
    // stands in their place.
    const [settings, { subagents, team }, roles] = await Promise.all([
      requests.call(userId, LLM_ORGANIZATION.MODELS(organizationId), { method: "GET" }),
      workplaceOf(run),
      role ? requests.call(userId, ORGANIZATION_AGENT.LIST(organizationId), { method: "GET" }) : null,
    ]);
    // Subagents of the workspace are offered first, followed by the team's agents, or by the whole
    // organisation's where there is no team. A chosen team therefore also limits who can be
    // called.
    const found = role && roles && chooseRole(role, [...subagents, ...(team ?? roles).agents]);
    // Comparing by identity tells the two kinds apart. A workspace subagent is passed on as `role`
    // with its description, any other as an `agentId`.
    const described = subagents.find((each) => each === found);
    // a model that is gone by now keeps nobody from working
    const own = settings.models.find(({ id, is_ready }) => is_ready && id === described?.model_id);
    const here = model || own ? undefined : options.subagentModelId;
    const chosen = here ? { id: here, name: "" } : chooseModel(model ?? own?.id, settings, options.modelId);
    return {
      // no list of the organisation has one of this computer
      modelName: isDeviceModel(chosen.id) ? deviceModelName(chosen.id) : chosen.name,
      ...(chosen.id && { modelId: chosen.id }),
      ...(found && { roleName: found.name }),
      ...(described ? { role: described } : found && { agentId: found.id }),
    };
  }

  function open(ref: SessionRef): Promise<Session> {
    return opening(ref.sessionId, async () => {
      const standing = sessions.get(ref.sessionId);
      if (standing && standing.ref.userId === ref.userId) return standing;
      // A session that another person left under this id is closed first, so that two never write
      // to the same conversation.
      await standing?.close();
      // Rewinds are settled before the session is opened, and the order has to stay so.
      await rewinds.settle(ref);
      const session = await openSession(ref, {
        accounts,
        pages,
        log,
        transcripts,
        tools,
        openStream,
        chooseWorker,
        claim: (runId, beginsItself) => claim(ref, runId, beginsItself),
        async passOn({ record, isHeld }) {
          // no other device has that model
          const { subagentModelId: _, ...options } = record.options;
          const body: CallElsewhere = { kind: "start", input: { message: record.message, options, isHeld } };
          const passed = requests.call(ref.userId, CHAT.REMOTE(ref.sessionId), { method: "POST", body });
          const answer = (await passed) as StartRunAnswer;
          // A refusal from the other side arrives as an ordinary answer. It is turned into an
          // error here, so that the caller gets a run id or a failure and nothing between.
          if (!answer.success) throw new Error(answer.error);
          return answer.runId;
        },
        async openModel(run: RunRef) {
          const { options, runId, child } = run;
          // Overrides are merged in order, so a role's thinking level wins over the effort set for
          // the conversation. Requests are noted only when `keepsRequests` is on.
          const model = await models.open({
            session: ref,
            runId,
            scene: child ? "sub_agent" : "main_chat",
            modelId: options.modelId,
            overrides: {
              ...context.overrides(ref.sessionId),
              ...(child?.role?.thinking_level && { reasoning_effort: child.role.thinking_level }),
            },
            note: keepsRequests ? (request) => modelRequests.note(ref, child?.id, request) : undefined,
          });
          opened.set(run, model);
          return model;
        },
        async contextOf(run, message) {
          // These three are started without waiting, to run beside the work below. `readPrompt`
          // asks for them again, and the workplace at least is then taken from its map.
          void agentOf(run);
          void skills?.of(run);
          void workplaceOf(run);
          // While a run answers somebody else, the person's place, the project and the helpers are
          // left out. Files and conversations attached to the message are still described.
          const isForOthers = (await askerOf(run)) !== undefined;
          const place = (!run.child && !isForOthers && context.place(ref.sessionId)) || {};
          // Kept for the tools, which ask through `placeOf` and so see what the model was told and
          // no more.
          places.set(run, placeTold(run.options, place));
          const surroundings = contextFor(run, place);
          const [project, notes, files, conversations, helpers] = await Promise.all([
            run.child || isForOthers ? "" : describeProject(run),
            memory.recall(run, message),
            attachments.describe(ref, run.options.attachments ?? []),
            references.describe(ref, run.options.contextBlocks ?? []),
            run.child || isForOthers ? [] : helpersOf(run),
          ]);
          // Parts with nothing to say are dropped, so they leave no blank paragraphs behind.
          return [surroundings, project, notes, describeTeam(helpers), files, conversations]
            .filter(Boolean)
            .join("\n\n");
        },
        async readPrompt({ run, tools: offered, ...reading }) {
          // `personal_rules` is split off here and put back below only when nobody else is asking.
          // Imported history is skipped for subagents and is an empty list where there is none.
          const [{ personal_rules, ...agent }, asker, workplace, takesNotes, imported = []] =
            await Promise.all([
              agentOf(run),
              askerOf(run),
              workplaceOf(run),
              memory.isOn(run),
              run.child ? undefined : importedHistory?.(ref, reading.model.contextWindow),
            ]);
          const settings = readCompactionSettings(agent.agent_config);
          // Reads the conversation so that it fits the model, condensing it where needed. Imported
          // messages are put before the result afterwards and are not part of this step.
          const messages = await readFitting({ ...reading, settings, signal: run.signal, log, atWork });
          // Attachments and references are brought in at a run's first reading only. The run is
          // marked after both have succeeded, so a failure leaves the next reading to try again.
          if (!begun.has(run))
            await Promise.all([attachments.bring(ref, messages), references.bring(ref, messages)]);
          begun.add(run);
          // A model that takes no tools has no use for a folder, so none is looked up or
          // mentioned.
          const place = reading.model.takesTools ? await tools.whereabouts(run) : null;
          const names = offered.map(({ name }) => name);
          // Skills are listed only when the tool that reads them is among those offered; otherwise
          // the model would be told of something it can't open.
          const readsSkills = names.includes("skills_read");
          return {
            system: instructionsFor(run, asker ? agent : { ...agent, personal_rules }, place, {
              ...workplace,
              takesNotes,
              tools: names,
              skills: readsSkills ? skillsNamed((await skills?.of(run)) ?? [], run) : [],
            }),
            messages: [...imported, ...messages],
          };
        },
        filesKept: rewinds.noteCheckpoint,
        readLimits: workplaceOf,
        // A function and not a value, so that limits changed during a run count from the next time
        // it is called.
        limitsOf: () => ({ steps: MAX_STEPS, ...ceilings.limitsOf(ref) }),
      });
      sessions.set(ref.sessionId, session);
      // Attaches the windows that began to watch before the session was there.
      for (const page of watching.get(ref.sessionId) ?? []) session.watch(page);
      return session;
    });
  }

  /** Asks the backend for the session. Whoever is away from the net works on by themselves. */
  async function claim({ userId, sessionId }: SessionRef, run_id: string, begins_itself: boolean) {
    const signal = AbortSignal.timeout(CLAIM_PATIENCE_MS);
    const body = { run_id, begins_itself };
    try {
      await requests.call(userId, CHAT.CLAIM(sessionId), { method: "POST", body, signal });
    } catch (error) {
      // Just this one refusal stops the run. A timeout after 1.5 seconds, a lost connection or any
      // other error is swallowed, and the run goes ahead without a claim.
      if (error instanceof BackendRefusal && error.code === "RUNS_ELSEWHERE") throw error;
    }
  }

  /** Puts them in order, and holds what waits in them until somebody sends it. */
  async function openUnfinished() {
    // Sessions are opened one after another. One that fails is logged and passed over, so it
    // doesn't keep the rest from being opened.
    for (const ref of await unfinishedSessions(accounts))
      await open(ref).catch((error) =>
        log.write("warn", "agents", `an unfinished run is left as it is: ${messageOf(error)}`, {
          session: ref.sessionId,
        }),
      );
  }
}
