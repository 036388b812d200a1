import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import type { RunOptions, StartRunRequest } from "#protocol/agent/operations.ts";
import { CHAT, type ChatSession, type MessagePage } from "#protocol/api/chat.ts";
import { type CreatedProvider, LLM_ORGANIZATION, type UpdateModelRequest } from "#protocol/api/llm.ts";
import { type PresignAnswer, STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import type { MessageAttachment, StoredMessage } from "#protocol/agent/messages.ts";
import { PATIENCE_MS } from "./patience.ts";
import { startTestBackend } from "../backend/testing.ts";
import { type Script, startScriptedServer } from "./models/scriptedServer.ts";
import type { Page } from "../host/bridge/connectedPages.ts";
import { createLog } from "../host/core/log.ts";
import { createHttpClient } from "../host/requests/client.ts";
import { createOwnRequests, type OwnRequests } from "../host/requests/ownRequests.ts";
import { createConfirmations } from "../host/agents/automations.ts";
import type { ToolRunner, ToolSurroundings } from "../host/agents/contracts.ts";
import { createEngine, type Engine } from "../host/agents/engine.ts";
import { noTools } from "./models/noTools.ts";
import { createAgentOperations } from "../host/agents/operations.ts";
import type { Offers } from "../host/skills/offers.ts";
import { createArchives } from "../host/imports/archives.ts";
import { createTranscripts } from "../host/agents/transcripts/transcripts.ts";

interface RunningEngine {
  engine: Engine;
  transcripts: ReturnType<typeof createTranscripts>;
  heard: Map<Page, EngineStreamMessage[]>;
  /** Ends it for its backend, which hears no more of it. */
  die(): void;
}

export type TestEngine = Awaited<ReturnType<typeof startTestEngine>>;

/** The agent engine with a backend and a scripted model of its own, and one person's conversation in it. */
export async function startTestEngine(
  script?: Script,
  createTools: (surroundings: ToolSurroundings, dataDir: string, requests: OwnRequests) => ToolRunner = () =>
    noTools,
  createOffers?: (dataDir: string, requests: OwnRequests) => Offers,
) {
  const backend = await startTestBackend();
  const models = await startScriptedServer(script && { script });
  const person = await backend.signUp();
  const workspace = await backend.createWorkspace(person);
  const { token } = person;
  const organizationId = workspace.organization_id;
  const connected = await backend.request<CreatedProvider>(
    "POST",
    LLM_ORGANIZATION.CREATE_PROVIDER(organizationId),
    {
      token,
      body: {
        provider_name: "openai_compatible",
        provider_key: "scripted",
        display_name: "Scripted",
        base_url: models.url,
        discover_models: true,
      },
    },
  );
  const modelId = connected.data!.models[0]!.id;
  const sessionId = await newSession();

  const dataDir = mkdtempSync(join(tmpdir(), "norvane-engine-"));
  const accounts = join(dataDir, "accounts");
  const log = createLog(dataDir);
  const http = createHttpClient("test");
  const credentials = { accessToken: token, refreshToken: "", user: { id: person.id } };
  const own = createOwnRequests({
    send: http.send,
    apiBaseUrl: `${backend.url}/api`,
    headers: () => backend.headersOf(),
    auth: { credentials: async () => credentials as never, refreshAccessToken: () => Promise.reject() },
  });
  const people = join(dataDir, "people");
  const confirmations = createConfirmations({ people, requests: own });
  const archives = createArchives(people);
  const all = new Array<RunningEngine>();
  let running = startEngine();

  function startEngine(): RunningEngine {
    let isDead = false;
    const call = ((...request: Parameters<OwnRequests["call"]>) =>
      isDead
        ? Promise.reject(new Error("This host has crashed."))
        : own.call(...request)) as OwnRequests["call"];
    const requests = { ...own, call };
    const transcripts = createTranscripts({ accounts, requests, log });
    const heard = new Map<Page, EngineStreamMessage[]>();
    const pages = {
      emitTo: (page: Page, _channel: string, message: unknown) =>
        // as it crosses the bridge
        void heard.get(page)?.push(structuredClone(message) as EngineStreamMessage),
    };
    const engine = createEngine({
      accounts,
      pages,
      requests,
      send: http.send,
      log,
      transcripts,
      archives,
      createTools: (surroundings) => createTools(surroundings, dataDir, requests),
      // a busy machine may need more than the moment that people are kept waiting
      notesPatienceMs: PATIENCE_MS,
      ...(createOffers && { offers: createOffers(dataDir, requests) }),
    });
    all.push({ engine, transcripts, heard, die: () => void (isDead = true) });
    return all.at(-1)!;
  }

  async function newSession() {
    const body = { organization_id: organizationId, workspace_id: workspace.id };
    return (await backend.request<ChatSession>("POST", CHAT.CREATE, { token, body })).data!.id;
  }

  /** A window with what it can ask, and everything it is told. */
  function openPage() {
    const closing = new AbortController();
    const page: Page & { unsentBytes: number } = { signal: closing.signal, unsentBytes: 0 };
    const heard = new Array<EngineStreamMessage>();
    running.heard.set(page, heard);
    const ask = createAgentOperations({
      engine: running.engine,
      confirmations,
      accounts,
      accountId: async () => person.id,
      page,
    });
    return { page, ask, close: () => closing.abort(), ...readerOf(heard) };
  }

  return {
    backend,
    models,
    person,
    workspace,
    organizationId,
    sessionId,
    modelId,
    dataDir,
    requests: own,
    confirmations,
    archives,
    newSession,
    get engine() {
      return running.engine;
    },

    openPage,

    /** A window that shows the conversation. */
    async openConversation() {
      const page = openPage();
      await page.ask.watchSession(sessionId);
      return page;
    },

    request: (message: string, options: Partial<RunOptions> = {}): StartRunRequest => ({
      sessionId,
      message,
      options: { clientMessageId: crypto.randomUUID(), organizationId, modelId, ...options },
    }),

    /** Sets what the model can do, and how much it holds. */
    async setModel(body: UpdateModelRequest) {
      await backend.request("PUT", LLM_ORGANIZATION.MODEL_DETAIL(organizationId, modelId), { token, body });
    },

    /** Stores a file for the person, as their message names it. */
    async upload(filename: string, mime_type: string, content: string): Promise<MessageAttachment> {
      const body = { file_name: filename, file_size: content.length, content_type: mime_type };
      const { data } = await backend.request<PresignAnswer>("POST", STORAGE.PRESIGN, { token, body });
      const headers = { "content-type": mime_type };
      await fetch(data!.presigned_url, { method: "PUT", headers, body: Buffer.from(content, "latin1") });
      const confirmed = await backend.request<StoredFileRecord>("POST", STORAGE.CONFIRM, {
        token,
        body: { ...body, object_key: data!.object_key },
      });
      const type = mime_type.startsWith("image/") ? "image" : "file";
      return { type, filename, mime_type, size: content.length, file_id: confirmed.data!.file_id };
    },

    async storedMessages(): Promise<StoredMessage[]> {
      return (await backend.request<MessagePage>("GET", CHAT.MESSAGES(sessionId), { token })).data!.messages;
    },
    async storedSession(): Promise<ChatSession> {
      return (await backend.request<ChatSession>("GET", CHAT.SESSION(sessionId), { token })).data!;
    },

    /** Starts the engine anew as after a crash: nobody says goodbye. */
    restart() {
      running.die();
      running = startEngine();
    },

    async close() {
      for (const { engine, transcripts } of all) {
        await engine.close();
        await transcripts.close();
      }
      await log.flush();
      await http.close();
      await models.close();
      await backend.close();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/** What a window has heard, by its parts; types go without "agent.stream.". */
function readerOf(heard: EngineStreamMessage[]) {
  const events = () => heard.flatMap((one) => ("event" in one ? [one.event] : []));
  const payloadsOf = (type: string) =>
    events().flatMap((event) => (event.type === `agent.stream.${type}` ? [event.payload] : []));
  const terminals = () => heard.flatMap((one) => ("terminal" in one ? [one.terminal.reason] : []));
  return {
    heard,
    events,
    payloadsOf,
    terminals,
    typesOf: () => events().map(({ type }) => type.replace("agent.stream.", "")),
    text: () =>
      payloadsOf("content_block_delta")
        .map(({ delta }) => (delta as { text?: string }).text ?? "")
        .join(""),
    /** Waits for the end of so many runs, for as long as something happens. */
    async ended(runs = 1) {
      let late = Date.now() + PATIENCE_MS;
      for (let known = heard.length; terminals().length < runs;) {
        if (heard.length > known) {
          known = heard.length;
          late = Date.now() + PATIENCE_MS;
        }
        if (Date.now() > late) throw new Error(`The run has not ended: ${JSON.stringify(heard.slice(-3))}`);
        await sleep(5);
      }
    },
  };
}
