import type { NorvaneBridge } from "./bridge.ts";
import type { FileDialogOperations } from "./fileDialog.ts";
import type { ProgramAnswerOperations } from "./git.ts";
import type { ConnectorProgramOperations } from "./localMcp.ts";

/**
 * How the bridge treats an operation:
 * - "call": the host answers in an envelope; the page gets its data or a raised error.
 * - "legacy": as "call", but the host answers the bare result, which says itself whether it succeeded.
 * - "secret": as "call", and neither arguments nor result are ever logged.
 * - "raw": passed to the host and back untouched and unlogged.
 * - "event": a subscription to what the host sends.
 * - "page": answered on the page, by the bridge's own script.
 */
export type OperationClass = "call" | "legacy" | "secret" | "raw" | "event" | "page";

/**
 * Every operation of the bridge. A new one is a line here, its type in the namespace's file and its handler in
 * the host; the compiler asks for whichever is missing.
 */
export const OPERATIONS = {
  apiRequest: "secret",
  getPlatform: "page",
  getArch: "page",
  openExternal: "call",
  openPath: "legacy",
  openCopy: "secret",
  showItemInFolder: "legacy",
  showOpenDialog: "page",
  showSaveDialog: "page",

  agent: { bindSessionCodeRoot: "legacy", listSessionCodeRoots: "legacy" },
  // what people and agents say is logged nowhere
  agentEngine: {
    prewarmRuntime: "call",
    startRun: "secret",
    watchSession: "call",
    unwatchSession: "call",
    onStreamEvent: "event",
    getState: "secret",
    abortRun: "call",
    promoteRun: "call",
    cancelQueuedRun: "secret",
    resolveApproval: "secret",
    answerInteraction: "secret",
    cancelInteraction: "call",
    notifyApprovalModeChanged: "call",
    notifyModeSwitched: "call",
    executeModeSwitch: "call",
    compactSession: "secret",
    readModelRequests: "secret",
    setSessionModelParamOverrides: "call",
    setSessionContext: "call",
    readTranscript: "secret",
    retryTool: "call",
    previewRewind: "secret",
    // what people's files hold is logged nowhere
    readFileChange: "secret",
    rewindSession: "call",
    undoRewind: "call",
    forkLocalSession: "call",
    followFolder: "call",
    readTurnChanges: "secret",
    readMadePicture: "secret",
    readSubagentSession: "secret",
    cancelSubagent: "call",
    initCapabilityIdentity: "call",
    upsertHostTurnState: "call",
    invalidateAgentConfigCache: "call",
    confirmAutomation: "call",
    isAutomationConfirmed: "call",
    resetAccountSync: "call",
  },
  agentSecurity: {
    getWorkspaceSnapshot: "call",
    getCommandBox: "call",
    // commands may hold more than their programs
    listAnswers: "secret",
    forgetAnswer: "secret",
  },
  appCenter: {
    getSnapshot: "call",
    refresh: "call",
    install: "call",
    cancel: "call",
    uninstall: "call",
    ensureRunning: "call",
    onChanged: "event",
  },
  auth: {
    save: "secret",
    giveBack: "secret",
    load: "secret",
    get: "secret",
    getAccessToken: "secret",
    refreshAccessToken: "secret",
    isTokenExpiringSoon: "secret",
    clear: "secret",
    onChanged: "event",
  },
  browserEnv: { list: "call", bindSpace: "legacy", delete: "legacy" },
  // people sign in to pages
  browserView: {
    open: "raw",
    leave: "raw",
    act: "raw",
    input: "raw",
    close: "raw",
    onFrame: "event",
    onState: "event",
    onAsleep: "event",
    onNotice: "event",
  },
  checkpoint: {
    init: "raw",
    commit: "raw",
    writeTree: "raw",
    initial: "raw",
    restore: "raw",
    diff: "raw",
    diffSummary: "raw",
    listCommits: "raw",
    gc: "raw",
    destroy: "raw",
    diskUsage: "raw",
  },
  content: {
    frameAddress: "page",
    fileAddress: "page",
    openSite: "call",
    siteAddress: "page",
    storedFileAddress: "page",
  },
  clipboard: { writeFile: "legacy" },
  contextMenu: { setLocale: "call" },
  desktop: { getDeviceIdentity: "call", openWindow: "call", showWindow: "call" },
  devInspector: { subscribeIpcCalls: "page", subscribeHttpCalls: "page" },
  diagnostics: { onTriggerExport: "page", onTriggerCopy: "page", saveBundle: "call" },
  exitGuard: { onRequest: "event", sendResponse: "call" },
  fileSystem: {
    ensureDefaultAgentDir: "legacy",
    writeBinaryFile: "legacy",
    keepChosenFiles: "call",
    replaceInFiles: "legacy",
    pathExists: "legacy",
    // what people's files hold is logged nowhere
    readFilePreview: "raw",
    readBinaryFile: "secret",
    renderOfficePreview: "raw",
    renderOfficePreviewData: "raw",
    readDir: "raw",
    readText: "raw",
    writeText: "raw",
    createEntry: "legacy",
    moveEntry: "legacy",
    trashEntries: "legacy",
    deleteEntries: "legacy",
    watch: "legacy",
    unwatch: "call",
    onWatchEvent: "event",
    listFiles: "raw",
    searchText: "raw",
  },
  folders: { list: "call", forget: "call", history: "call" },
  git: {
    isGitRepo: "call",
    fullStatus: "raw",
    getStatus: "raw",
    getBranchMeta: "legacy",
    rawDiff: "raw",
    getFileAtHead: "raw",
    getFileAtStaged: "raw",
    getFileAtCommit: "raw",
    listBranches: "legacy",
    listWorktrees: "legacy",
    listCommits: "raw",
    stage: "legacy",
    unstage: "legacy",
    discard: "legacy",
    checkoutBranch: "legacy",
    stash: "legacy",
    createWorktree: "legacy",
    removeWorktree: "legacy",
  },
  // what people talked about is logged nowhere
  import: {
    detect: "call",
    scan: "secret",
    run: "call",
    status: "secret",
    cancel: "call",
    discard: "call",
    keepReceived: "secret",
    listArchives: "secret",
    getArchive: "secret",
    bindOpenedSession: "call",
    deleteArchive: "call",
    deleteArchivesForWorkspace: "call",
  },
  // configurations hold keys
  localMcp: {
    discover: "secret",
    listConnections: "secret",
    getConnectionDetail: "secret",
    saveManualConnection: "secret",
    importCandidate: "secret",
    attachConnection: "secret",
    setConnectionEnabled: "secret",
    deleteConnection: "call",
    probeConnection: "secret",
    cancelProbe: "call",
    upsertOrganizationMirror: "secret",
    shareConnectionToOrganization: "secret",
    authorizeWithGitHub: "secret",
    setReach: "secret",
    onChanged: "event",
  },
  network: { recoverStack: "call" },
  // what pages say may be private
  nimlets: { refresh: "call", tell: "secret", onCall: "event" },
  notification: { onNotice: "event" },
  // how far a sign-in is says who somebody is elsewhere
  openaiCodex: {
    getStatus: "secret",
    onStatusChanged: "event",
    loginBrowser: "call",
    cancelLogin: "call",
    logout: "call",
  },
  organization: { setSelected: "call", onSelected: "event" },
  oss: { putPresignedObject: "page", cancelPresignedObject: "call" },
  overlay: {
    push: "page",
    onConfirmResult: "page",
    whenReady: "page",
    subscribePush: "page",
    notifyReady: "page",
    sendConfirmResult: "page",
  },
  personalPlugins: {
    listInstalled: "call",
    installOfficial: "call",
    uninstall: "call",
    checkUpdate: "call",
    confirmUpdate: "call",
  },
  // people type passwords here
  pty: {
    attach: "raw",
    detach: "raw",
    taken: "raw",
    write: "raw",
    resize: "raw",
    kill: "raw",
    list: "raw",
    listWithStatus: "raw",
    has: "raw",
    getPaneStatuses: "raw",
    snapshotSave: "raw",
    snapshotSaveSync: "raw",
    pasteImage: "raw",
    onOutput: "event",
    onExit: "event",
    onUsedElsewhere: "event",
    onPaneStatus: "event",
    onAgentSessionCreated: "event",
    onAgentSessionClosed: "event",
    onAutoRespondTriggered: "event",
  },
  rescueGame: { read: "call", restart: "call" },
  skill: {
    list: "call",
    readContent: "secret",
    workspaceScan: "call",
    approve: "call",
    changesSince: "secret",
    take: "secret",
    keep: "call",
    leave: "call",
    changed: "call",
    missingPrograms: "call",
    files: "call",
    readFile: "secret",
    writeFile: "secret",
    removeFile: "call",
    collect: "secret",
    install: "call",
    remove: "call",
    onChanged: "event",
  },
  space: { setActive: "call" },
  storageManager: { measure: "call", clear: "call" },
  system: { onSuspend: "event", onResume: "event", onHostBack: "page", isHostHere: "page" },
  updater: { getAppVersion: "call", getState: "call", quitAndInstall: "call", onUpdateEvent: "event" },
  workbench: { use: "call", answer: "secret", onRequest: "event" },
  workspace: { notifyPathsChanged: "call", appendSessionAllowedPath: "call", openDroppedFolder: "page" },
} as const satisfies OperationTable<NorvaneBridge>;

/** What only the bridge's own script asks the host; the bridge doesn't offer it. */
export const SCRIPT_OPERATIONS = {
  // a command line may hold keys
  connectorPrograms: { read: "secret", allow: "secret" },
  fileDialog: {
    open: "call",
    list: "call",
    lookUp: "call",
    findDropped: "call",
    createFolder: "call",
    choose: "call",
    refuse: "call",
    allowForAgents: "call",
  },
  hostLog: { readRecent: "secret" },
  repositoryPrograms: { answer: "call" },
} as const satisfies OperationTable<ScriptOperations>;

export interface ScriptOperations {
  connectorPrograms: ConnectorProgramOperations;
  fileDialog: FileDialogOperations;
  /** The last lines of the host's log, for the diagnostics bundle. */
  hostLog: { readRecent(): Promise<string> };
  repositoryPrograms: ProgramAnswerOperations;
}

type OperationTable<Bridge> = {
  [Name in keyof Bridge]: Bridge[Name] extends (...args: never[]) => unknown
    ? OperationClass
    : { [Operation in keyof NonNullable<Bridge[Name]>]: OperationClass };
};

type Table = typeof OPERATIONS & typeof SCRIPT_OPERATIONS;

/** The name under which an operation crosses the bridge. */
export type Channel = {
  [Name in keyof Table]: Table[Name] extends string ? Name : `${Name}:${keyof Table[Name] & string}`;
}[keyof Table];

/** Every host operation by its owner, as the host implements them. */
export type HostOperations = {
  [Name in keyof Table as HasHostPart<Table[Name]> extends true ? Name : never]: Table[Name] extends string
    ? Implementation<Name>
    : Pick<Implementation<Name>, AnsweredByHost<Table[Name]> & keyof Implementation<Name>>;
};

type Implementation<Name> = NonNullable<
  (NorvaneBridge & ScriptOperations)[Name & keyof (NorvaneBridge & ScriptOperations)]
>;

type HostClass = "call" | "legacy" | "secret" | "raw";
type AnsweredByHost<Classes> = {
  [Operation in keyof Classes]: Classes[Operation] extends HostClass ? Operation : never;
}[keyof Classes];
type HasHostPart<Entry> = Entry extends string
  ? Entry extends HostClass
    ? true
    : false
  : [AnsweredByHost<Entry>] extends [never]
    ? false
    : true;
