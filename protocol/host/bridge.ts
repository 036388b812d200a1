import type { AppCenterOperations, PersonalPluginOperations } from "./appCenter.ts";
import type { AgentEngineOperations } from "./agentEngine.ts";
import type { AuthOperations } from "./auth.ts";
import type { BrowserEnvironmentOperations, BrowserViewOperations } from "./browserView.ts";
import type { CheckpointOperations } from "./checkpoint.ts";
import type { CodeRootOperations } from "./codeRoots.ts";
import type { ContentOperations } from "./content.ts";
import type {
  AgentSecurityOperations,
  ClipboardOperations,
  ContextMenuOperations,
  DesktopOperations,
  DiagnosticsOperations,
  ExitGuardOperations,
  NetworkOperations,
  NotificationOperations,
  OrganizationOperations,
  SpaceOperations,
  SystemOperations,
  UpdaterOperations,
  WorkspaceOperations,
} from "./desktop.ts";
import type { Unsubscribe } from "./envelope.ts";
import type { FileSystemOperations, OpenDialogRequest, SaveDialogRequest } from "./files.ts";
import type { FolderOperations } from "./folders.ts";
import type { GitOperations } from "./git.ts";
import type { ApiProxyRequest, ApiProxyResponse, HttpCallNotice } from "./http.ts";
import type { ImportOperations } from "./import.ts";
import type { LocalMcpOperations } from "./localMcp.ts";
import type { OssOperations } from "./oss.ts";
import type { OverlayOperations } from "./overlay.ts";
import type { PtyOperations } from "./pty.ts";
import type { NimletOperations } from "./nimlets.ts";
import type { OpenaiCodexOperations } from "./openaiCodex.ts";
import type { RescueGameOperations } from "./rescueGame.ts";
import type { SkillOperations } from "./skills.ts";
import type { StorageManagerOperations } from "./storage.ts";
import type { WorkbenchOperations } from "./workbench.ts";

/**
 * The bridge object `Norvane` on every page's window. A namespace or operation may be missing in a build or
 * a window: callers test for it and fall back.
 */
export interface NorvaneBridge {
  apiRequest(request: ApiProxyRequest): Promise<ApiProxyResponse>;
  getPlatform(): string;
  getArch(): string;
  /** The chosen path; nothing when cancelled. */
  showSaveDialog(request: SaveDialogRequest): Promise<string | null>;
  /** The chosen paths; empty when cancelled. */
  showOpenDialog(request: OpenDialogRequest): Promise<string[]>;
  openExternal(url: string): Promise<{ success: boolean }>;
  /** Opens a file with the program that the person has for such ones. Programs themselves are not started. */
  openPath(path: string): Promise<{ success: boolean; error?: string }>;
  /** The same for a file that lies nowhere here: the program gets a copy, which can only be read. */
  openCopy(name: string, content: Uint8Array): Promise<{ success: boolean; error?: string }>;
  /** Shows a file in the system's own window for files. */
  showItemInFolder(path: string): Promise<{ success: boolean; error?: string }>;

  agent: CodeRootOperations;
  agentEngine: AgentEngineOperations;
  agentSecurity: AgentSecurityOperations;
  appCenter: AppCenterOperations;
  auth: AuthOperations;
  browserEnv: BrowserEnvironmentOperations;
  browserView: BrowserViewOperations;
  checkpoint: CheckpointOperations;
  clipboard: ClipboardOperations;
  content: ContentOperations;
  contextMenu: ContextMenuOperations;
  desktop: DesktopOperations;
  devInspector: DevInspector | null;
  diagnostics: DiagnosticsOperations;
  exitGuard: ExitGuardOperations;
  fileSystem: FileSystemOperations;
  folders: FolderOperations;
  git: GitOperations;
  import: ImportOperations;
  localMcp: LocalMcpOperations;
  network: NetworkOperations;
  notification: NotificationOperations;
  openaiCodex: OpenaiCodexOperations;
  organization: OrganizationOperations;
  oss: OssOperations;
  overlay: OverlayOperations;
  personalPlugins: PersonalPluginOperations;
  pty: PtyOperations;
  nimlets: NimletOperations;
  rescueGame: RescueGameOperations;
  skill: SkillOperations;
  space: SpaceOperations;
  storageManager: StorageManagerOperations;
  system: SystemOperations;
  updater: UpdaterOperations;
  workbench: WorkbenchOperations;
  workspace: WorkspaceOperations;
}

type Presence<Operations> = { [Name in keyof Operations]?: Operations[Name] };

/** The bridge as callers see it: anything may be missing. */
export type MaybeNorvane = {
  [Name in keyof NorvaneBridge]?: NorvaneBridge[Name] extends (...args: never[]) => unknown
    ? NorvaneBridge[Name]
    : Presence<NorvaneBridge[Name]>;
};

export interface InspectedIpcCall {
  channel: string;
  rawArgs: unknown[];
  rawResult?: unknown;
  rawError?: { code: string; message: string; detail?: unknown };
  status: "ok" | "legacy" | "error";
  trace_id?: string;
  duration_ms: number;
  startedAt: number;
}

export interface DevInspector {
  subscribeIpcCalls(listener: (call: InspectedIpcCall) => void): Unsubscribe;
  subscribeHttpCalls(listener: (call: HttpCallNotice) => void): Unsubscribe;
}

/** The second object of the bridge, for features that talk to the host on channels of their own. */
export interface RawChannels {
  channel: {
    invoke(channel: string, ...args: unknown[]): Promise<unknown>;
    on(channel: string, listener: (event: unknown, payload: unknown) => void): Unsubscribe;
    removeListener(channel: string, listener: (event: unknown, payload: unknown) => void): void;
    send(channel: string, ...args: unknown[]): void;
  };
  files: { getPathForFile(file: File): string };
}
