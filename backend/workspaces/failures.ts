/*
 * Maps each workspace error code to an HTTP status and a message in Chinese and English, for
 * callers to throw by code.
 */
import type { WorkspaceErrorCode } from "#protocol/api/workspace.ts";
import { failuresOf } from "../core/failure.ts";

/**
 * All three are 409, since the request clashes with what is already stored.
 */
export const workspaceFailure = failuresOf<WorkspaceErrorCode>({
  WORKING_DIR_CONFLICT: {
    status: 409,
    zh: "工作目录已绑定到这台设备上的其他工作空间",
    en: "Another Workspace on this device already uses this folder.",
  },
  LAST_WORKSPACE: {
    status: 409,
    zh: "这是这台设备上的最后一个工作空间，需至少保留一个",
    en: "This is the last Workspace on this device, and one has to stay.",
  },
  SUBAGENT_NAME_TAKEN: {
    status: 409,
    zh: "这个工作空间已有同名的子 Agent",
    en: "This Workspace already has a sub-agent with this name.",
  },
});
