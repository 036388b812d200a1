/*
 * Puts a tree of a remote folder beside a preview of the chosen file and decides which of the two
 * has room. The root listing is queried here to show a failure or a spinner in place of the tree;
 * the chosen file comes in as a prop, and a choice in the tree goes out through onShowFile. The
 * refresh button, the retry button and a change of device presence all invalidate the same
 * queries, on which the tree and the preview depend.
 */
import { useQuery } from "@tanstack/react-query";
import { CircleAlert, Monitor, PanelLeft, RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { onDevicePresenceChange } from "#src/accounts/deviceStore.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { WorkdirPaneShell } from "../folder/workdirPaneShell.tsx";
import { refreshRemoteFolder, remoteDirQuery, remoteFileQuery } from "./queries.ts";
import { RemoteFilePreview } from "./remoteFilePreview.tsx";
import { RemoteFolderTree } from "./remoteFolderTree.tsx";
import { useRemoteFolderErrorText } from "./useRemoteFolderErrorText.ts";

export interface RemoteFolderPaneProps {
  spaceId: string;
  /** The folder's path as the device writes it. */
  rootPath: string;
  title: string;
  /** The file that shows beside the tree. */
  shownFile: string | undefined;
  onShowFile: (path: string) => void;
  /** The name under which the window remembers how the folder was shown. */
  place: string;
}

/** The width below which the tree or a file has room, not both. */
const LEAST_FOR_BOTH_PX = 640;

/** The folder in which a workspace works on another device. Nothing can be changed there from here. */
export default function RemoteFolderPane({
  spaceId,
  rootPath,
  title,
  shownFile,
  onShowFile,
  place,
}: RemoteFolderPaneProps) {
  const { t } = useTranslation("space");
  const errorText = useRemoteFolderErrorText();
  const { controlDeviceName: device } = useRemoteViewerState(spaceId);
  // The tree asks for its root with the same query options, so both share one cache entry and the
  // tree finds the listing already there.
  const root = useQuery(remoteDirQuery(spaceId, rootPath));
  // Without a file the query is disabled; the empty path then only fills the key and is never
  // sent.
  const file = useQuery({ ...remoteFileQuery(spaceId, shownFile ?? ""), enabled: shownFile !== undefined });
  // What the person chose with the button, and for which file. It holds only while that file
  // shows: after folding the tree beside a.ts, opening b.ts goes back to what the width suggests.
  const [folding, setFolding] = useState<{ isFolded: boolean; file: string | undefined }>();
  const [isRefreshing, setRefreshing] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const { width } = useElementSize(box);
  // A width of 0 counts as not yet measured, not as narrow, so a wide pane doesn't start with its
  // tree folded. At 500 px it is narrow, at 640 no longer.
  const isNarrow = width > 0 && width < LEAST_FOR_BOTH_PX;
  // another file has the room that it needs, whoever has opened it
  const isFolded = folding?.file === shownFile ? folding?.isFolded : isNarrow;
  // Without a file the tree stays whatever the folding says, since there would be nothing else to
  // choose from; the button is disabled then, too.
  const isTreeShown = !isFolded || shownFile === undefined;

  // it has come, or gone
  useEffect(() => onDevicePresenceChange(() => void refreshRemoteFolder(spaceId)), [spaceId]);
  // The promise settles once the queries in use have been fetched again, and a failed fetch
  // doesn't reject it, so the button is freed in either case.
  const refresh = async () => {
    setRefreshing(true);
    await refreshRemoteFolder(spaceId);
    setRefreshing(false);
  };

  // A narrow pane shows either the tree or the content; a wide one always shows the content, with
  // or without the tree.
  return (
    <WorkdirPaneShell
      ref={box}
      isSidebarShown={isTreeShown}
      contentVisible={!(isNarrow && isTreeShown)}
      header={
        <header className="flex h-10 shrink-0 items-center gap-0.5 border-b border-line px-2">
          <IconButton
            label={
              isTreeShown
                ? t("remoteFolder.collapseSidebar", "折叠侧栏")
                : t("remoteFolder.expandSidebar", "展开侧栏")
            }
            pressed={!isTreeShown}
            disabled={shownFile === undefined}
            onClick={() => setFolding({ isFolded: isTreeShown, file: shownFile })}
          >
            <PanelLeft size={16} />
          </IconButton>
          <span title={rootPath} className="flex min-w-0 flex-1 items-center gap-2 px-2">
            <Monitor size={16} aria-hidden className="shrink-0 text-muted" />
            <span className="truncate font-semibold">{title}</span>
            <span className="min-w-0 flex-1 truncate text-sm text-muted">
              {device
                ? t("remoteFolder.subtitleWithDevice", "正在浏览「{{device}}」上的文件（只读）", { device })
                : t("remoteFolder.subtitle", "正在浏览执行设备上的文件（只读）")}
            </span>
          </span>
          <IconButton
            label={t("remoteFolder.refresh", "刷新")}
            disabled={isRefreshing}
            onClick={() => void refresh()}
          >
            <RefreshCw size={16} className={cx(isRefreshing && "animate-turn motion-reduce:animate-none")} />
          </IconButton>
        </header>
      }
      sidebar={
        root.error ? (
          <EmptyState
            className="m-auto p-4"
            icon={<CircleAlert size={24} strokeWidth={1.5} aria-hidden />}
            description={errorText(root.error)}
            action={
              <Button loading={root.isFetching} onClick={() => void refresh()}>
                {t("remoteFolder.retry", "重试")}
              </Button>
            }
          />
        ) : root.data ? (
          <RemoteFolderTree
            spaceId={spaceId}
            rootPath={rootPath}
            place={place}
            aria-label={t("context:folder.labels.files", { title, defaultValue: "「{{title}}」中的文件" })}
            selectedPath={shownFile}
            onSelect={({ path }) => {
              // Needed when the file that already shows is pressed again: at 500 px, with the tree
              // unfolded by the button, dropping that choice lets the width fold the tree and
              // uncover the file.
              setFolding(undefined);
              onShowFile(path);
            }}
          />
        ) : (
          <Spinner late size={16} className="m-auto text-muted" />
        )
      }
    >
      <RemoteFilePreview
        key={shownFile}
        name={shownFile && fileNameOf(shownFile)}
        preview={file.data}
        error={file.error ? errorText(file.error) : undefined}
      />
    </WorkdirPaneShell>
  );
}
