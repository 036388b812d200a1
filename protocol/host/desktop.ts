import type { LocalNotice } from "../api/notice.ts";
import type { WorkspaceSnapshot } from "../agent/operations.ts";
import type { Unsubscribe } from "./envelope.ts";
import type {
  AllowedPathRequest,
  DroppedFolderAnswer,
  DroppedFolderRequest,
  FolderNamed,
} from "./folders.ts";

/** Small groups of operations of the desktop itself. */

export interface DesktopOperations {
  /** What identifies this installation to the backend, and what the device list shows of it. */
  getDeviceIdentity(): Promise<DeviceIdentity>;
  /** Opens another window of this installation; "im-detached" shows conversations alone, this one first. */
  openWindow(kind: "main" | "im-detached", conversationId?: string): Promise<{ success: boolean }>;
  /** Brings a window that shows more than conversations to the front. */
  showWindow(): Promise<{ success: boolean }>;
}

export interface ClipboardOperations {
  /** The file itself, for other programs to paste. */
  writeFile(path: string): Promise<{ success: boolean; error?: string }>;
}

export interface DeviceIdentity {
  fingerprint: string;
  name: string;
  platform: string;
  arch: string;
  osVersion: string;
}

export interface SpaceOperations {
  setActive(
    spaceId: string | null,
    organizationId: string | null,
    workingDir: string | null,
  ): Promise<FolderNamed>;
}

export interface OrganizationOperations {
  /** Says to the other windows in which organisation the user works from now on. */
  setSelected(organizationId: string): Promise<void>;
  onSelected(listener: (organizationId: string) => void): Unsubscribe;
}

export interface AgentSecurityOperations {
  /** What agents may touch in a workspace; null while no page has told where it works. */
  getWorkspaceSnapshot(spaceId: string): Promise<{ snapshot: WorkspaceSnapshot | null }>;
  /** Whether agents' commands are kept from the person's files outside of the opened folders. */
  getCommandBox(): Promise<CommandBox>;
  /** What the person has allowed or refused in a workspace for good, the newest first. */
  listAnswers(workspaceId: string): Promise<KeptAnswer[]>;
  /** Has agents ask again about what the person had answered. */
  forgetAnswer(workspaceId: string, key: string): Promise<{ success: boolean }>;
}

export interface KeptAnswer {
  key: string;
  /** What the answer is about, and what exactly: "command" and "npm", "write" and a folder. */
  kind: KeptAnswerKind;
  subject: string;
  isAllowed: boolean;
  createdAt: string;
}

export const KEPT_ANSWER_KINDS = [
  "command",
  "outside",
  "read",
  "write",
  "delete",
  "fetch",
  "connection",
  "object",
  "disclosure",
  "connector",
  "skillKeys",
  "asker",
  /** A folder beside the working one. */
  "folder",
  "other",
] as const;
type KeptAnswerKind = (typeof KEPT_ANSWER_KINDS)[number];

interface CommandBox {
  isThere: boolean;
  /** What would make a box for commands: the program "bubblewrap", or the system's permission for it. */
  needs?: "program" | "permission";
}

export interface WorkspaceOperations {
  /**
   * Opens a folder or file beside the working folder to the agents of a workspace, or of one conversation. The person
   * is asked, and `success` is false when they don't want it, or when too much hangs on the folder.
   */
  appendSessionAllowedPath(request: AllowedPathRequest): Promise<FolderNamed & { error?: string }>;
  /**
   * The same for a folder that the person drops on the page. Where it can't be found, they show it.
   */
  openDroppedFolder(request: DroppedFolderRequest): Promise<DroppedFolderAnswer>;
  notifyPathsChanged(change: { spaceId: string; workingDir: string | null }): Promise<FolderNamed>;
}

export interface SystemOperations {
  onSuspend(listener: () => void): Unsubscribe;
  onResume(listener: () => void): Unsubscribe;
  /**
   * The host is back after a break and may know nothing of this page any more. What a listener sends at once
   * arrives before everything that waited for the host.
   */
  onHostBack(listener: (back: HostBack) => void): Unsubscribe;
  /** What the page asks waits for an answer; otherwise for the host. */
  isHostHere(): boolean;
}

export interface HostBack {
  /** Whether the host was started again, and has forgotten whatever it doesn't keep on disk. */
  isNew: boolean;
}

export interface NetworkOperations {
  /** Drops the connections that the host keeps open, after the network changed under them. */
  recoverStack(request: { reason: string }): Promise<{ success: boolean }>;
}

export interface NotificationOperations {
  /** A short message outside the pages, such as a verification code that the local backend sent. */
  onNotice(listener: (notice: LocalNotice) => void): Unsubscribe;
}

export interface DiagnosticsOperations {
  onTriggerExport(listener: () => void): Unsubscribe;
  onTriggerCopy(listener: () => void): Unsubscribe;
  saveBundle(bundle: {
    fileName: string;
    content: string;
  }): Promise<{ success: boolean; path?: string; error?: string }>;
}

export interface ContextMenuOperations {
  setLocale(language: string): Promise<void>;
}

/** The host's own program. Whoever brings its files up to date does that outside of Norvane. */
export interface UpdaterOperations {
  getAppVersion(): Promise<string>;
  getState(): Promise<UpdateState>;
  /** Starts Norvane anew, once every window agrees; false when it goes on. */
  quitAndInstall(): Promise<boolean>;
  onUpdateEvent(listener: (event: UpdateEvent) => void): Unsubscribe;
}

interface UpdateState {
  currentVersion: string;
  /** "downloaded": other files lie here than those that run. */
  status: "idle" | "downloaded";
  updateInfo: UpdateInfo | null;
}

export interface UpdateInfo {
  /** The version's number; missing where it is still the same. */
  version?: string;
}

export interface UpdateEvent {
  event: "update-downloaded";
  data: UpdateInfo;
}

/** The question to each window before all of them close at once. */
export interface ExitGuardOperations {
  onRequest(listener: (request: ExitRequest) => void): Unsubscribe;
  /** Answers whether the window may close, exactly once for each request. */
  sendResponse(response: ExitResponse): Promise<void>;
}

export interface ExitRequest {
  requestId: string;
  reason: "app-quit";
  /** Whether this window asks about what ends for all of them, such as agents at work. */
  speaksForAll: boolean;
}

export interface ExitResponse {
  requestId: string;
  choice: "continue" | "cancel";
}
