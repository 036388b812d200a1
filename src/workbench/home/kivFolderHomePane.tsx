import { FolderCode, FolderPlus } from "lucide-react";
import { useEffect, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { FolderRows } from "#src/code/folderRows.tsx";
import { openFolderTab } from "#src/code/folderTabs.ts";
import { useSpaceFolders } from "#src/code/spaceFolders.ts";
import { useContextFolderStore } from "#src/code/useContextFolderStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { fileNameOf, isSamePath } from "#src/services/paths.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { chooseWorkFolder } from "#src/spaces/chooseFolder.ts";
import { resolveSpaceWorkingDir, useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { toast } from "#src/ui/toast.tsx";

interface BoundDirectory {
  key: string;
  title: string;
  rootPath: string;
  /** The workspaces that work in the folder: two organisations' may share one. */
  spaces: { id: string; name: string }[];
}

/** The folders of this computer: where the workspaces work, and those that the person has added. */
export function KivFolderHomePane({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  const { spaceId, tabScopeKey } = context;
  const scopeKey = spaceId ?? tabScopeKey;
  const bound = useBoundDirectories();
  const added = useSpaceFolders(scopeKey);
  useEffect(() => {
    // a folder in which a workspace has worked stays in sight after it got another one
    const own = bound.filter(({ spaces }) => spaces.some(({ id }) => id === spaceId));
    useContextFolderStore.getState().reconcileBoundDirs(
      scopeKey,
      own.map(({ rootPath }) => rootPath),
    );
  }, [bound, scopeKey, spaceId]);

  const add = async () => {
    if (!norvane()?.showOpenDialog)
      return void toast.error(t("folder.errors.openFolderTitle", "打开文件夹失败"), {
        description: t("folder.errors.openFolderDescription", "当前环境不支持文件夹选择。"),
      });
    try {
      const rootPath = (await chooseWorkFolder(resolveSpaceWorkingDir(spaceId)))?.path;
      if (!rootPath) return;
      const known = bound.find((directory) => isSamePath(directory.rootPath, rootPath));
      if (known) {
        const space = known.spaces[0]!.name;
        toast.info(t("folder.desktop.duplicateBoundTitle", "该目录已绑定 Space「{{space}}」", { space }));
      } else if (added.some(([, folder]) => isSamePath(folder.rootPath, rootPath)))
        toast.info(t("folder.desktop.duplicateUserTitle", "该目录已在列表中"));
      else {
        const title = fileNameOf(rootPath) || rootPath;
        useContextFolderStore.getState().addUserFolder(scopeKey, { rootPath, kind: "user", title });
        openFolderTab(rootPath, context);
      }
    } catch (error) {
      toast.error((error as Error).message);
    }
  };

  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto flex max-w-160 flex-col gap-1 px-4 pt-4 pb-20">
        <header className="mb-2 flex items-center justify-between gap-2 pl-2">
          <h2 className="text-lg font-semibold">{t("appName.kivfolder", "目录")}</h2>
          <Button icon={<FolderPlus size={16} aria-hidden />} onClick={() => void add()}>
            {t("folder.actions.add", "添加文件夹…")}
          </Button>
        </header>
        {bound.length === 0 && added.length === 0 && (
          <EmptyState
            className="mx-auto mt-10"
            title={t("folder.desktop.empty", "还没有文件夹")}
            description={t("folder.desktop.emptyHint", "添加这台电脑上的文件夹，随时在这里打开。")}
          />
        )}
        {bound.map((directory) => (
          <BoundDirectoryRow
            key={directory.key}
            directory={directory}
            isCurrent={directory.spaces.some(({ id }) => id === spaceId)}
            onOpen={() => openFolderTab(directory.rootPath, context)}
          />
        ))}
        <FolderRows place={context} except={bound.map(({ rootPath }) => rootPath)} />
      </div>
    </div>
  );
}

interface BoundDirectoryRowProps {
  directory: BoundDirectory;
  isCurrent: boolean;
  onOpen: () => void;
}

function BoundDirectoryRow({ directory, isCurrent, onOpen }: BoundDirectoryRowProps) {
  const { title, rootPath, spaces } = directory;
  return (
    <button
      type="button"
      data-testid="bound-dir-row"
      aria-current={isCurrent || undefined}
      onClick={onOpen}
      className="flex min-h-11 items-center gap-2 rounded-control px-2 py-1 text-left hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring aria-[current]:bg-selected"
    >
      <FolderCode size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-semibold">{title}</span>
          {spaces.map(({ id, name }) => (
            <Badge key={id}>{name}</Badge>
          ))}
        </span>
        <span className="block truncate text-sm text-muted">{rootPath}</span>
      </span>
    </button>
  );
}

/** The folders of the workspaces on this computer, each once, with all that work in it. */
function useBoundDirectories(): BoundDirectory[] {
  const spaces = useSpaceStore((state) => state.spaces);
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId()) ?? "";
  return useMemo(() => {
    const directories: BoundDirectory[] = [];
    for (const { id, name } of workspacesOf(spaces, organizationId)) {
      const rootPath = resolveSpaceWorkingDir(id);
      if (!rootPath) continue;
      const known = directories.find((directory) => isSamePath(directory.rootPath, rootPath));
      if (known) known.spaces.push({ id, name });
      else
        directories.push({
          key: rootPath,
          title: fileNameOf(rootPath) || rootPath,
          rootPath,
          spaces: [{ id, name }],
        });
    }
    return directories;
  }, [spaces, organizationId]);
}
