/*
 * Decides what a code tab shows before the pane itself can. Without a root path it offers to
 * choose a working directory; with one, `useFolderAccess` says whether the folder is ready,
 * refused, still being checked or missing. Its `retry` serves the buttons and also `onLost`, so a
 * pane whose folder vanishes goes back through the same check.
 */
import { FolderX } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isSamePath, normalizeSlashPath } from "#src/services/paths.ts";
import { relocateSpace } from "#src/spaces/changeSpace.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { FolderPathMissingState } from "../folder/folderPathMissing.tsx";
import { useFolderAccess } from "../folder/useFolderAccess.ts";
import { openExecutionRootTab } from "../folderTabs.ts";
import CodePane, { type CodePaneProps } from "./codePane.tsx";

export interface KivCodePaneHostProps extends Omit<CodePaneProps, "rootPath" | "gitFlowSwitch" | "onLost"> {
  /**
   * An empty string counts as no path, just like undefined.
   */
  rootPath: string | undefined;
}

/** A folder with code in a tab of its own. */
export default function KivCodePaneHost({ rootPath, ...rest }: KivCodePaneHostProps) {
  // The key makes another folder start afresh, so no access state or pane state of the last one
  // carries over.
  return rootPath ? (
    <OpenRoot key={rootPath} {...rest} rootPath={normalizeSlashPath(rootPath)} />
  ) : (
    <NoWorkingDirState spaceId={rest.spaceId} />
  );
}

/**
 * After "ready", "refused" and "checking" are handled, whatever is left is drawn as a missing
 * folder.
 */
function OpenRoot(props: Omit<CodePaneProps, "gitFlowSwitch" | "onLost">) {
  const { t } = useTranslation("context");
  const { rootPath, spaceId, tabScopeKey } = props;
  const access = useFolderAccess(rootPath, spaceId);
  if (access.state === "ready")
    return <CodePane {...props} gitFlowSwitch={undefined} onLost={access.retry} />;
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
  if (access.state === "checking") return <Spinner late size={20} className="m-auto text-muted" />;
  // Only a missing folder that is the space's own working directory is relocated as "workspace";
  // any other, or a space without one, counts as "user". Paths are compared with `isSamePath`, so
  // spelling alone needn't decide.
  const workingDir = resolveSpaceWorkingDir(spaceId);
  return (
    <FolderPathMissingState
      rootPath={rootPath}
      relocateMode={workingDir && isSamePath(workingDir, rootPath) ? "workspace" : "user"}
      spaceId={spaceId}
      onRetry={access.retry}
      onRelocated={(path) => openExecutionRootTab({ workingDir: path, view: "code", tabScopeKey, spaceId })}
    />
  );
}

function NoWorkingDirState({ spaceId }: { spaceId: string | null }) {
  const { t } = useTranslation(["kivcode", "context"]);
  // Without a space there is nothing to relocate, so this does nothing and the button is left out
  // below. A failure shows as a toast, since nobody awaits the promise.
  const choose = () =>
    spaceId && void relocateSpace(spaceId).catch((error: unknown) => toast.error((error as Error).message));
  return (
    <EmptyState
      className="m-auto"
      tone="info"
      icon={<FolderX size={28} strokeWidth={1.5} aria-hidden />}
      title={t("empty.title", "Agent 还没设置工作目录")}
      description={t("empty.description", "到 Agent 设置面板配置一个本地目录，Norvane代码 就能开始工作了")}
      action={
        spaceId && (
          <Button variant="primary" onClick={choose}>
            {t("context:folder.pathMissing.gotoSettings", "重新选择工作目录…")}
          </Button>
        )
      }
    />
  );
}
