/*
 * Tells pages which paths agents may touch beside a workspace's working folder, and lets pages add
 * to them. A path counts through two records together: a grant that the owner holds, and an
 * allowance that ties it to a workspace or session. The snapshot and the request read both, while
 * allowing writes the grant first and then the allowance. The roots that pages name lie only in
 * memory, and both readers depend on them.
 */
import { isAbsolute } from "node:path";
import type { ApprovalMode, WorkspaceSnapshot } from "#protocol/agent/operations.ts";
import type { AllowedPathRequest, FolderNamed } from "#protocol/host/folders.ts";
import { isFolder, isInside, realPath } from "../../core/files.ts";
import type { Grants, Owner } from "../../files/grants.ts";
import { neverCounts } from "../../core/neverCounts.ts";
import type { AllowanceStore, Where } from "./allowances.ts";

export interface WorkspaceFolderOptions {
  grants: Grants;
  allowances: AllowanceStore;
  ownData: string;
  ownerOfPage(): Promise<Owner>;
  ceilingOf(owner: Owner, workspaceId: string): Promise<ApprovalMode>;
}

/** What agents may touch beside their working folder, as pages see and widen it. */
export function createWorkspaceFolders(options: WorkspaceFolderOptions) {
  const { grants, allowances, ownData, ownerOfPage } = options;
  /** The folders in which workspaces work, as this page named them. */
  const roots = new Map<string, string | null>();

  return {
    nameRoot: (spaceId: string, folder: string | null) => void roots.set(spaceId, folder),

    async snapshot(spaceId: string): Promise<WorkspaceSnapshot | null> {
      const root = roots.get(spaceId);
      // Undefined means that no page has named this workspace yet. A null root was named, and goes
      // out in the snapshot as it is.
      if (root === undefined) return null;
      const owner = await ownerOfPage();
      const { folders } = await allowances.of(whereOf(owner, { spaceId }));
      // An allowed folder for which no grant is found drops out of the paths below.
      const open = await Promise.all(folders.map((folder) => grants.find(owner, folder)));
      return {
        root,
        allowedPaths: open.flatMap((place) => (place ? [place.path] : [])),
        ceiling: await options.ceilingOf(owner, spaceId),
      };
    },

    /** Answers which folder to ask the person about, unless they have opened it already. */
    async request(request: AllowedPathRequest): Promise<FolderNamed & { error?: string }> {
      if (!isAbsolute(request.path)) return { success: false, error: "This is no whole path." };
      // Links are resolved first, because the comparisons below and the path that is handed back
      // need one spelling for one place.
      const path = await realPath(request.path);
      if ((await isFolder(path)) && (await neverCounts(path, ownData)))
        return { success: false, error: "Too much hangs on this folder to open all of it." };
      const owner = await ownerOfPage();
      const { folders } = await allowances.of(whereOf(owner, request));
      const root = roots.get(request.spaceId);
      // The list must hold exactly this path, while the root covers what lies inside it; either
      // way a grant must be found too. With /a listed and a root elsewhere, a request for /a/b
      // still comes back as unknown.
      const isOpen =
        (folders.includes(path) || (root && isInside(root, path))) && (await grants.find(owner, path));
      return isOpen ? { success: true } : { success: false, unknownFolder: path };
    },

    /** The person opens this folder to agents. */
    async allow(request: AllowedPathRequest) {
      const owner = await ownerOfPage();
      const path = await realPath(request.path);
      if (await isFolder(path)) {
        // A folder that gets no grant ends here, so no allowance is recorded for it.
        if (!(await grants.allowFolder(owner, path))) return;
      } else await grants.allowFile(owner, path);
      await allowances.addFolder(whereOf(owner, request), path);
    },
  };
}

function whereOf(
  { accountId: userId, organizationId }: Owner,
  { spaceId, sessionId }: Pick<AllowedPathRequest, "spaceId" | "sessionId">,
): Where {
  const session = { userId, organizationId: organizationId ?? "", ...(sessionId && { sessionId }) };
  return { session, workspaceId: spaceId };
}
