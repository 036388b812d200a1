import type { MaybeNorvane, RawChannels } from "#protocol/host/bridge.ts";
import type { PageStart } from "#protocol/host/environment.ts";
import { OPERATIONS, type OperationClass, SCRIPT_OPERATIONS } from "#protocol/host/operations.ts";
import { createCallLog } from "./callLog.ts";
import type { HostConnection } from "./connection.ts";
import { listenForDiagnosticsKeys } from "./diagnosticsKeys.ts";
import { createSaveBundle } from "./diagnosticsBundle.ts";
import { askAboutConnectors } from "./connectorQuestion.ts";
import { createContentAddresses } from "./contentAddresses.ts";
import { createFileDialogs } from "./fileDialogs.ts";
import { askAboutFolders } from "./folderQuestion.ts";
import { createInspector } from "./inspector.ts";
import { createInvoke, type InvokeWithEnvelope } from "./invoke.ts";
import { createOverlay } from "./overlay.ts";
import { checkPayload } from "./payloadChecks.ts";
import { bySpace } from "./spaceEvents.ts";
import { askAboutPrograms } from "./programQuestion.ts";
import { createUploads } from "./upload.ts";

export interface BridgeOptions {
  connection: HostConnection;
  start: PageStart;
  window: Window;
  isDevelopment: boolean;
}

/** Builds the bridge from the table of operations and from what the page answers itself. */
export function createBridge({ connection, start, window, isDevelopment }: BridgeOptions) {
  const callLog = createCallLog();
  const { devInspector, inspect } = createInspector(isDevelopment, connection);
  const invoke = createInvoke({
    call: connection.call,
    legacyHandlers: channelsOf("legacy"),
    secretChannels: channelsOf("secret"),
    callLog,
    inspect,
  });

  const fromHost: MaybeNorvane = operationsOfHost(connection, invoke);
  if (!start.drawsOfficePages) {
    delete fromHost.fileSystem?.renderOfficePreview;
    delete fromHost.fileSystem?.renderOfficePreviewData;
  }
  if (!start.showsWebPages) delete fromHost.browserView;
  const fileDialogs = createFileDialogs(invoke);
  const bridge: MaybeNorvane = {
    ...fromHost,
    ...fileDialogs,
    ...askAboutFolders(invoke, fromHost, fileDialogs.showOpenDialog),
    ...askAboutPrograms(invoke, fromHost.git),
    ...askAboutConnectors(invoke, fromHost.localMcp),
    getPlatform: () => start.platform,
    getArch: () => start.arch,
    content: { ...fromHost.content, ...createContentAddresses(start, connection.filesKey) },
    devInspector,
    diagnostics: {
      ...listenForDiagnosticsKeys(window),
      saveBundle: createSaveBundle(invoke, callLog),
    },
    oss: createUploads(connection, fromHost.oss?.cancelPresignedObject),
    overlay: createOverlay(window),
    system: { ...fromHost.system, onHostBack: connection.onHostBack, isHostHere: connection.isHostHere },
  };
  return bridge;
}

export function createRawChannels(connection: HostConnection): RawChannels {
  /** The subscriptions by listener and channel: they are forgotten with the listener. */
  const subscriptions = new WeakMap<object, Map<string, () => void>>();
  return {
    channel: {
      invoke: async (channel, ...args) => connection.call(offered(channel), args),
      send: (channel, ...args) => connection.post(offered(channel), args),
      on(channel, listener) {
        const end = connection.listen(channel, (payload) => listener({ channel }, payload));
        const ofListener = subscriptions.get(listener) ?? new Map<string, () => void>();
        subscriptions.set(listener, ofListener.set(channel, end));
        return end;
      },
      removeListener: (channel, listener) => subscriptions.get(listener)?.get(channel)?.(),
    },
    // browsers keep from pages where a file lies; callers read the file itself then
    files: { getPathForFile: () => "" },
  };
}

/** Some operations only this script asks for, after its person has chosen something. */
function offered(channel: string): string {
  const [owner = ""] = channel.split(":");
  if (owner in SCRIPT_OPERATIONS) throw new Error(`"${channel}" isn't offered to pages.`);
  return channel;
}

function operationsOfHost(connection: HostConnection, invoke: InvokeWithEnvelope) {
  const bridge: Record<string, unknown> = {};
  for (const { owner, member, channel, kind } of listOperations()) {
    if (kind === "page") continue;
    const operation = createOperation(connection, invoke, channel, kind);
    if (member) bridge[owner] = { ...(bridge[owner] as object), [member]: operation };
    else bridge[owner] = operation;
  }
  return bridge;
}

function createOperation(
  connection: HostConnection,
  invoke: InvokeWithEnvelope,
  channel: string,
  kind: OperationClass,
) {
  const [owner, member = ""] = channel.split(":");
  if (kind === "raw") return (...args: unknown[]) => connection.call(channel, args);
  if (kind === "event") {
    const listen = (listener: (payload: unknown) => void) => connection.listen(channel, listener);
    return owner === "pty" ? bySpace(listen) : listen;
  }
  if (owner !== "agentEngine") return (...args: unknown[]) => invoke(channel, ...args);
  return async (...args: unknown[]) => {
    checkPayload(member, args[0]);
    return invoke(channel, ...args);
  };
}

function channelsOf(wanted: OperationClass): ReadonlySet<string> {
  const operations = listOperations().filter(({ kind }) => kind === wanted);
  return new Set(operations.map(({ channel }) => channel));
}

interface TableLine {
  owner: string;
  /** The operation's name in its group; nothing for top-level operations. */
  member?: string;
  channel: string;
  kind: OperationClass;
}

function listOperations(): TableLine[] {
  return Object.entries<OperationClass | Record<string, OperationClass>>(OPERATIONS).flatMap(
    ([owner, entry]) => {
      if (typeof entry === "string") return [{ owner, channel: owner, kind: entry }];
      return Object.entries(entry).map(([member, kind]) => ({
        owner,
        member,
        channel: `${owner}:${member}`,
        kind,
      }));
    },
  );
}
