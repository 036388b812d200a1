import type { WorkspaceErrorCode } from "#protocol/api/workspace.ts";
import { failuresOf } from "../core/failure.ts";

export const workspaceFailure = failuresOf<WorkspaceErrorCode>({
  WORKING_DIR_CONFLICT: {
    status: 409,
    zh: "工作目录已绑定到这台设备上的其他工作空间",
    en: "Another Workspace on this device already uses this folder.",
  },
});
