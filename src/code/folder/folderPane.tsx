/*
 * Chooses what stands in the pane of one folder: a refusal notice, a missing-folder notice, a
 * spinner, the code view or the plain file view. Access comes first: git isn't asked until
 * `useFolderAccess` reports the folder as ready. The hooks stand above the early returns, so they
 * run in the same order in every render. Both views get `access.retry` as `onLost`, so a folder
 * that disappears while it shows leads back to the access check.
 */
import { FolderX } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { isSamePath, normalizeSlashPath } from "#src/services/paths.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { relocateFolderTab } from "../folderTabs.ts";
import { isUserFolderId, useContextFolderStore } from "../useContextFolderStore.ts";
import { codeView } from "./codeView.ts";
import { FolderPathMissingState } from "./folderPathMissing.tsx";
import { FolderView } from "./folderView.tsx";
import { useFolderAccess } from "./useFolderAccess.ts";
import { useIsRepository } from "./useIsRepository.ts";

export interface KivFolderPaneProps {
  rootPath: string;
  kind: "user" | "sandbox";
  title: string;
  /** The path of something in the folder to show first. */
  revealPath: string | undefined;
  /** The file that shows beside the tree. */
  shownFile: string | undefined;
  /**
   * Called with undefined to leave no file beside the tree, as when the shown one was deleted.
   */
  onShowFile: (path: string | undefined) => void;
  preferredView: "code" | "folder" | undefined;
  spaceId: string | null;
  /** The folder's id in `useContextFolderStore`. */
  resourceId: string;
  contextScopeKey: string;
  contextTabKey: string;
  isPaneActive: boolean;
}

/** A folder of this computer: as a place for code where it is a repository, else with its files alone. */
export default function KivFolderPane({ rootPath: writtenPath, preferredView, ...rest }: KivFolderPaneProps) {
  const { t } = useTranslation("context");
  const { spaceId, resourceId, contextScopeKey, contextTabKey, isPaneActive } = rest;
  const rootPath = normalizeSlashPath(writtenPath);
  const access = useFolderAccess(rootPath, spaceId);
  const isWorkspaceRoot = useSpaceStore(({ spaces }) =>
    spaces.some(({ id, working_dir }) => id === spaceId && working_dir && isSamePath(working_dir, rootPath)),
  );

  const drawCodeView = codeView();
  // With `preferredView` "folder" this is false, so the plain files show without a question to
  // git. With "code" it is true while `asksGit` is false, so the folder counts as a repository
  // unasked. With undefined git decides, and `isRepository` is undefined until it answers or its
  // 150 ms are over.
  const mayBeCode = drawCodeView !== undefined && access.state === "ready" && preferredView !== "folder";
  const asksGit = mayBeCode && preferredView !== "code";
  const answer = useIsRepository(rootPath, asksGit);
  const isRepository = asksGit ? answer : mayBeCode;
  // The list is searched for the exact string, so this lookup and `setGitFlowHidden` must both use
  // the normalized path.
  const isGitFlowHidden = useContextFolderStore(({ withoutGitFlow }) => withoutGitFlow.includes(rootPath));

  if (access.state === "refused")
    return (
      <EmptyState
        className="m-auto"
        icon={<FolderX size={28} strokeWidth={1.5} aria-hidden />}
        title={t("folder.errors.openFolderTitle", "打开文件夹失败")}
        description={access.error.message}
        action={<Button onClick={access.retry}>{t("folder.actions.retryAuthorization", "重试")}</Button>}
      />
    );
  // An id of a folder that the person added wins over the workspace root, so a folder that is both
  // is relocated as "user".
  if (access.state === "missing")
    return (
      <FolderPathMissingState
        rootPath={rootPath}
        relocateMode={isUserFolderId(resourceId) ? "user" : isWorkspaceRoot ? "workspace" : undefined}
        spaceId={spaceId}
        onRetry={access.retry}
        onRelocated={(path) => relocateFolderTab(resourceId, path, { spaceId, tabScopeKey: contextScopeKey })}
      />
    );
  if (access.state === "checking" || isRepository === undefined)
    return <Spinner late size={20} className="m-auto text-muted" />;

  // The store keeps what is hidden, the switch shows what is on, hence the two negations. Both
  // views get the switch, as it is the way back from either.
  const gitFlowSwitch = isRepository
    ? {
        checked: !isGitFlowHidden,
        onChange: (checked: boolean) => useContextFolderStore.getState().setGitFlowHidden(rootPath, !checked),
      }
    : undefined;
  if (drawCodeView && isRepository && !isGitFlowHidden)
    return drawCodeView({
      key: `code:${rootPath}`,
      rootPath,
      spaceId,
      resourceId,
      revealPath: rest.revealPath,
      gitFlowSwitch,
      assumeGitRepo: true,
      isPaneActive,
      tabScopeKey: contextScopeKey,
      contextTabKey,
      onLost: access.retry,
    });
  return (
    <FolderView
      key={`folder:${rootPath}`}
      {...rest}
      rootPath={rootPath}
      gitFlowSwitch={gitFlowSwitch}
      onLost={access.retry}
    />
  );
}
