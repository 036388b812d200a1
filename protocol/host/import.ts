/** Conversations that people had with agents of other programs, brought over as something to read. */
export interface ImportOperations {
  detect(): Promise<{ sources: DetectedImportSource[] }>;
  scan(request: { source: ProgramId; since?: string }): Promise<ScannedSource>;
  /** Begins to bring conversations over; `status` tells how it goes. */
  run(request: ImportJobRequest): Promise<void>;
  /** How an import goes; null for a job that this host doesn't know, as after a restart. */
  status(request: { jobId: string }): Promise<ImportJobStatus | null>;
  /** What has come over until then stays. */
  cancel(request: { jobId: string }): Promise<void>;
  /** Removes what a job has brought, once it has ended; what somebody goes on from stays. */
  discard(request: { jobId: string }): Promise<{ deleted: number }>;

  /** Keeps a conversation that somebody has sent. The same again takes its place. */
  keepReceived(request: ReceivedConversation): Promise<ExternalArchiveRef>;
  listArchives(organizationId: string): Promise<ExternalArchiveRef[]>;
  /** Reads the copy of another program's conversation; null when it isn't on this computer. */
  getArchive(archive: ArchiveName): Promise<ExternalArchive | null>;
  /** Agents that answer in this session know the archive from now on. */
  bindOpenedSession(request: ArchiveName & { sessionId: string }): Promise<void>;
  /** Deletes Norvane's copy of a conversation; the other program keeps its own. */
  deleteArchive(archive: ArchiveName): Promise<{ deleted: number }>;
  deleteArchivesForWorkspace(request: {
    organizationId: string;
    workspaceId: string;
  }): Promise<{ deleted: number }>;
}

/** Programs whose conversations are found on this computer. */
export const PROGRAM_IDS = ["claude_code", "codex"] as const;
export type ProgramId = (typeof PROGRAM_IDS)[number];
/** "file": one that the person has chosen themselves. "colleague": a task that was handed to them. */
export type ImportSource = ProgramId | "file" | "colleague";

export interface DetectedImportSource {
  source: ProgramId;
  /** Whether the program has left traces on this computer. */
  installed: boolean;
  sessionCount: number;
  /** ISO 8601. */
  newestActivityAt?: string;
}

export interface ScannedSource {
  workspaces: { cwd: string; isRepository: boolean; sessions: ScannedExternalSession[] }[];
  /** Conversations whose folder is gone, or too wide for a workspace. */
  orphanSessions: ScannedExternalSession[];
}

export interface ScannedExternalSession {
  sourceSessionId: string;
  title: string;
  /** ISO 8601. */
  updatedAt: string;
  /** Whether one agent has asked another in this conversation. */
  subagent: boolean;
  /** Whether the conversation was put away in the other program. */
  archived: boolean;
}

export interface ImportJobRequest {
  jobId: string;
  sources: { source: ImportSource; sessionRefs: ImportSessionRef[] }[];
  options: { targetOrganizationId: string };
}

export interface ImportSessionRef {
  /** The conversation's id, or the path of a chosen file. */
  sourceSessionId: string;
  workspaceId: string;
}

export interface ImportJobStatus {
  state: "running" | "completed" | "cancelled" | "error";
  progress: { done: number; total: number };
  report: ImportReport;
}

export interface ImportReport {
  archived: number;
  /** How many conversations in which nothing has been said in the other program since they were brought over. */
  unchanged: number;
  failures: { source: ImportSource; sourceSessionId: string; reason: ImportFailure }[];
}

/** "empty": nobody says anything in it, or it is written in a way that Norvane doesn't know. */
export type ImportFailure = "empty" | "too_large" | "unreadable";

export interface ArchiveName {
  organizationId: string;
  source: ImportSource;
  sourceSessionId: string;
}

export interface ExternalArchiveRef {
  source: ImportSource;
  sourceSessionId: string;
  title: string;
  messageCount: number;
  /** ISO 8601. */
  importedAt: string;
  /** ISO 8601: when something was last said there. */
  updatedAt: string;
  /** Where the other program worked; empty when it doesn't say. */
  cwd: string;
  /** What came with a task that was handed over, as paths from there. */
  files?: readonly string[];
  workspaceId: string;
  /** Conversations in Norvane that go on from this one, the newest last. */
  openedSessionIds: string[];
}

export interface ReceivedConversation {
  organizationId: string;
  /** The workspace in which the person goes on with the conversation. */
  workspaceId: string;
  sourceSessionId: string;
  title: string;
  messages: readonly ExternalArchiveMessage[];
}

interface ExternalArchive {
  meta: ExternalArchiveRef;
  messages: ExternalArchiveMessage[];
}

/** A message of a conversation from another program: words of a stranger, whoever they are said to come from. */
export interface ExternalArchiveMessage {
  role: "user" | "assistant";
  /** What the person or the agent is called, for a task that was handed over. */
  author?: string;
  /** ISO 8601; empty when the source doesn't say. */
  created_at: string;
  text: string;
  /** Names of what the agent used. */
  tools?: string[];
}
