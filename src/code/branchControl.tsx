/*
 * Chooses what stands for version control in the strip: the branch control when there is a local
 * work folder, or the git status card when the space has only a remote one.
 */
import { useRemoteFolder } from "#src/opening/remoteFolder.ts";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const BranchControl = late(() => import("./git/branches/branchControl.tsx"));
const GitStatusCard = late(() => import("./remote/gitStatusCard.tsx"));

/** The branch in the strip above what is open beside a conversation: nothing where that works in no repository. */
export function WorkBranch({ spaceId, tabScopeKey }: TabContext) {
  const rootPath = useWorkFolder(spaceId, tabScopeKey);
  const isElsewhere = useRemoteFolder(spaceId) !== undefined;
  // With neither kind of folder the expression is false, which React renders as nothing.
  if (!rootPath)
    return (
      isElsewhere &&
      spaceId && (
        <LateParts>
          <GitStatusCard spaceId={spaceId} sessionId={scopeSessionId(tabScopeKey)} />
        </LateParts>
      )
    );
  // The key mounts a fresh control when the folder changes, so state held for one repository
  // doesn't carry over to the next.
  return (
    <LateParts>
      <BranchControl key={rootPath} rootPath={rootPath} spaceId={spaceId} tabScopeKey={tabScopeKey} />
    </LateParts>
  );
}
