/*
 * Draws the bar above a folder's files from its props alone, apart from the short-lived "copied"
 * state that it takes from `useCopy`. Creating, searching, refreshing and folding the sidebar are
 * passed up to the owner, which holds that state and hands it back as flags. Copying the path and
 * opening the folder outside are done here, as they need nothing but `rootPath`. The sidebar
 * button and the git switch are left out when their props are undefined.
 */
import {
  Bot,
  Check,
  Copy,
  FilePlus,
  Folder,
  FolderOpen,
  FolderPlus,
  PanelLeft,
  RefreshCw,
  Search,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import { openOutside } from "#src/opening/openOutside.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useCopy } from "#src/ui/copy.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import type { GitFlowSwitch } from "./codeView.ts";

export interface FolderPaneHeaderProps {
  rootPath: string;
  /**
   * Changes the icon beside the title and nothing else here.
   */
  kind: "user" | "sandbox";
  title: string;
  /**
   * Disables the refresh button and turns its icon, so a second press can't start another read
   * while one runs.
   */
  isRefreshing: boolean;
  onRefresh: () => void;
  /**
   * Begins the creation without a name or a file yet; the owner opens a place in the tree where
   * the name is entered.
   */
  onStartNewFile: () => void;
  onStartNewFolder: () => void;
  /**
   * Whether the search is in sight, not merely switched on: with the sidebar hidden the owner
   * passes false, and the button doesn't look pressed.
   */
  searchActive: boolean;
  onToggleSearch: () => void;
  /**
   * Chooses the label of the sidebar button, so it has no effect while `onToggleSidebar` is
   * undefined.
   */
  sidebarCollapsed: boolean;
  /** Shows or hides the sidebar; missing while only the files show. */
  onToggleSidebar: (() => void) | undefined;
  /**
   * Undefined where the folder isn't treated as a repository, so there is no code view to switch
   * to.
   */
  gitFlowSwitch: GitFlowSwitch | undefined;
}

/** The head of a folder's pane: which folder it is, and what can be done with it. */
export function FolderPaneHeader({
  rootPath,
  kind,
  title,
  isRefreshing,
  onRefresh,
  onStartNewFile,
  onStartNewFolder,
  searchActive,
  onToggleSearch,
  sidebarCollapsed,
  onToggleSidebar,
  gitFlowSwitch,
}: FolderPaneHeaderProps) {
  const { t } = useTranslation("context");
  const { isCopied, copy } = useCopy();
  // Used twice: as the message that `copy` gets for success, and as the button's label while
  // `isCopied` holds.
  const copied = t("folder.labels.pathCopied", "路径已复制");
  const RootIcon = kind === "sandbox" ? Bot : Folder;
  return (
    <header className="flex h-10 shrink-0 items-center gap-0.5 border-b border-line pr-2 pl-2">
      {onToggleSidebar && (
        <IconButton
          label={
            sidebarCollapsed
              ? t("folder.labels.expandSidebar", "展开侧栏")
              : t("folder.labels.collapseSidebar", "折叠侧栏")
          }
          onClick={onToggleSidebar}
        >
          <PanelLeft size={16} />
        </IconButton>
      )}
      <span title={rootPath} className="flex min-w-0 flex-1 items-center gap-2 px-2">
        <RootIcon size={16} aria-hidden className="shrink-0 text-muted" />
        <span className="truncate font-semibold">{title}</span>
      </span>
      {gitFlowSwitch && (
        <Tooltip content={t("folder.labels.gitFlowModeHint", "以 git 代码项目的方式显示此文件夹")}>
          <label className="flex shrink-0 items-center gap-2 px-2 text-sm text-muted">
            {t("folder.labels.gitFlowMode", "代码项目视图")}
            <Switch size="sm" checked={gitFlowSwitch.checked} onCheckedChange={gitFlowSwitch.onChange} />
          </label>
        </Tooltip>
      )}
      <IconButton label={t("fileOps.newFile", "新建文件")} onClick={onStartNewFile}>
        <FilePlus size={16} />
      </IconButton>
      <IconButton label={t("fileOps.newFolder", "新建文件夹")} onClick={onStartNewFolder}>
        <FolderPlus size={16} />
      </IconButton>
      <IconButton label={t("folder.labels.search", "搜索")} pressed={searchActive} onClick={onToggleSearch}>
        <Search size={16} />
      </IconButton>
      <IconButton
        label={isCopied ? copied : t("folder.labels.copyPath", "复制路径")}
        onClick={() =>
          void copy(rootPath, { done: copied, failed: t("folder.labels.copyPathFailed", "复制路径失败") })
        }
      >
        {isCopied ? <Check size={16} /> : <Copy size={16} />}
      </IconButton>
      <IconButton
        label={t("folder.labels.openInFinder", "在文件管理器中打开")}
        onClick={() => void openOutside("openPath", rootPath)}
      >
        <FolderOpen size={16} />
      </IconButton>
      <IconButton label={t("folder.labels.refresh", "刷新")} disabled={isRefreshing} onClick={onRefresh}>
        <RefreshCw size={16} className={cx(isRefreshing && "animate-turn motion-reduce:animate-none")} />
      </IconButton>
    </header>
  );
}
