import { isRecord } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";

/** The names of sentences by the host's codes. */
const GIT_ERROR_CODE_KEYS = {
  WORKING_TREE_DIRTY: "workingTreeDirty",
  WORKING_TREE_UNKNOWN: "workingTreeUnknown",
  WORKTREE_REMOVE_BLOCKED: "worktreeRemoveBlocked",
  MAIN_WORKTREE: "mainWorktree",
  WORKTREE_LOCKED: "worktreeLocked",
  WORKTREE_NOT_FOUND: "worktreeNotFound",
  WORKTREE_IN_USE: "worktreeInUse",
  RUNTIME_UNAVAILABLE: "runtimeUnavailable",
  BINDING_CLEANUP_FAILED: "bindingCleanupFailed",
  DETACHED_HEAD: "detachedHead",
  NO_COMMITS_TO_PUSH: "noCommitsToPush",
  REMOTE_MISSING: "remoteMissing",
  REMOTE_URL_MISSING: "remoteUrlMissing",
  CLI_MISSING: "cliMissing",
  TARGET_BRANCH_NOT_CHECKED_OUT: "targetBranchNotCheckedOut",
  GIT_BUSY: "gitBusy",
  MERGE_CONFLICT: "mergeConflict",
  UNFINISHED_MERGE: "unfinishedMerge",
  AUTH_FAILED: "authFailed",
  PERMISSION_DENIED: "permissionDenied",
  INVALID_PATH: "invalidPath",
  INVALID_BRANCH_NAME: "invalidBranchName",
  BRANCH_REQUIRED: "branchRequired",
  WORKTREE_PATH_REQUIRED: "worktreePathRequired",
  SOURCE_WORKTREE_REQUIRED: "sourceWorktreeRequired",
  TARGET_BRANCH_REQUIRED: "targetBranchRequired",
  SAME_SOURCE_AND_TARGET: "sameSourceAndTarget",
  HEAD_MISSING: "headMissing",
  ALREADY_EXISTS: "alreadyExists",
  NETWORK_FAILED: "networkFailed",
  UPSTREAM_MISSING: "upstreamMissing",
  BEHIND_UPSTREAM: "behindUpstream",
  PUSH_REJECTED: "pushRejected",
  PROVIDER_UNSUPPORTED: "providerUnsupported",
  PR_URL_MISSING: "prUrlMissing",
  BASE_BRANCH_MISSING: "baseBranchMissing",
  HEAD_BRANCH_MISSING: "headBranchMissing",
  INVALID_REPOSITORY: "invalidRepository",
  GENERIC: "generic",
} as const;

type GitErrorCode = keyof typeof GIT_ERROR_CODE_KEYS;

/** Says before a text that it is written for the person already. */
const LOCALIZED = "__localized__:";

export const markLocalized = (text: string) =>
  text === "" || text.startsWith(LOCALIZED) ? text : LOCALIZED + text;

/** What went wrong, in git's words or the host's. */
export function gitErrorToText(error: unknown): string {
  if (typeof error === "string") return error;
  if (error instanceof Error) return error.message;
  if (!isRecord(error)) return "";
  const parts = ["code", "detail", "error", "message"].map((name) => error[name]);
  return parts.filter((part) => typeof part === "string" && part !== "").join("\n");
}

/** What went wrong, for the person. Takes the host's whole answer, since its code says most. */
export function formatGitError(error: unknown): string {
  const code = isRecord(error) ? error["code"] : undefined;
  if (isKnownCode(code))
    // whoever knows git, or asks somebody, needs its own words
    return code === "GENERIC" ? `${textOf(code)} ${reasonIn(error)}`.trim() : textOf(code);
  // a code that has no sentence says nothing to people
  const words = isRecord(error) && !(error instanceof Error) ? { ...error, code: undefined } : error;
  const text = gitErrorToText(words).replaceAll("\r\n", "\n").trim();
  for (const [start, say] of WARNINGS)
    if (text.toLowerCase().startsWith(start)) return say(localizeGitErrorText(text.slice(start.length)));
  return localizeGitErrorText(text);
}

/** The line that says why, of all that git has printed. */
function reasonIn(error: unknown): string {
  const lines = gitErrorToText({ ...(error as object), code: undefined })
    .trim()
    .split("\n");
  const line = lines.find((one) => /^(fatal|error): /.test(one)) ?? lines[0]!;
  return line.replace(/^(fatal|error): /, "");
}

const WARNINGS: [start: string, say: (reason: string) => string][] = [
  [
    "remove worktree failed:",
    (reason) =>
      i18n.t("kivcode:gitFlow.gitErrors.removeWorktreeWarning", "未能移除 worktree：{{reason}}", { reason }),
  ],
  [
    "delete source branch failed:",
    (reason) =>
      i18n.t("kivcode:gitFlow.gitErrors.deleteSourceBranchWarning", "未能删除来源分支：{{reason}}", {
        reason,
      }),
  ],
];

const isKnownCode = (code: unknown): code is GitErrorCode =>
  typeof code === "string" && Object.hasOwn(GIT_ERROR_CODE_KEYS, code);

const textOf = (code: GitErrorCode) => i18n.t(`kivcode:gitFlow.gitErrors.${GIT_ERROR_CODE_KEYS[code]}`);

/** Errors by what git says, in this order: some of its sentences hold the words of others. */
const WORDS: [RegExp, GitErrorCode][] = [
  [/branch is required/i, "BRANCH_REQUIRED"],
  [/\.lock': file exists|another git process/i, "GIT_BUSY"],
  [/unmerged|needs merge|conflict/i, "MERGE_CONFLICT"],
  [/would be overwritten|commit your changes or stash|uncommitted changes/i, "WORKING_TREE_DIRTY"],
  [/is locked/i, "WORKTREE_LOCKED"],
  [/already (checked out|used by worktree) at/i, "WORKTREE_IN_USE"],
  [/already exists/i, "ALREADY_EXISTS"],
  [/not a valid branch name/i, "INVALID_BRANCH_NAME"],
  [/permission denied|operation not permitted/i, "PERMISSION_DENIED"],
  [/not a git repository/i, "INVALID_REPOSITORY"],
  [/could not resolve host|connection (refused|timed out)/i, "NETWORK_FAILED"],
  [/authentication failed|could not read username/i, "AUTH_FAILED"],
];

/** Git's sentences in the person's language; what isn't known stays in git's own words. */
export function localizeGitErrorText(text: string): string {
  if (text.startsWith(LOCALIZED)) return text.slice(LOCALIZED.length);
  const code = WORDS.find(([words]) => words.test(text))?.[1];
  return code ? textOf(code) : text.trim() || i18n.t("kivcode:gitFlow.unknownError", "未知的 Git 错误");
}

/** `afterStash`: the person's changes have been put away before, and they must know where they are. */
export function formatCheckoutError(error: unknown, { afterStash }: { afterStash: boolean }): string {
  const reason = formatGitError(error);
  return markLocalized(
    afterStash
      ? i18n.t(
          "kivcode:gitFlow.gitErrors.checkoutAfterStashFailed",
          "变更已暂存到 stash，但分支未能切换：{{reason}}",
          { reason },
        )
      : reason,
  );
}
