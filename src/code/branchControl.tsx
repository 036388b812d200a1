import { Suspense } from "react";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";

const BranchControl = late(() => import("./git/branches/branchControl.tsx"));

/** For the strip above what is open beside a conversation: nothing where that works in no repository. */
export function WorkBranch({ spaceId, tabScopeKey }: TabContext) {
  const rootPath = useWorkFolder(spaceId, tabScopeKey);
  if (!rootPath) return null;
  return (
    <Suspense>
      <BranchControl key={rootPath} rootPath={rootPath} spaceId={spaceId} tabScopeKey={tabScopeKey} />
    </Suspense>
  );
}
