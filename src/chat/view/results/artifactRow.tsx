import { ChartNoAxesCombined } from "lucide-react";
import type { MouseEvent } from "react";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import { useTranslation } from "react-i18next";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useResourceName } from "#src/opening/resourceName.ts";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { resolveRemoteFile } from "#src/opening/remoteFolder.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { pathBelow } from "#src/services/paths.ts";
import { isMessagesScopeKey } from "#src/shell/conversationScopes.ts";
import { LinkHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { localFileEntries, storedFileEntries } from "../tools/fileEntries.tsx";
import { openFile } from "../tools/openFile.ts";
import { iconOf } from "./resultIcon.tsx";
import type { ArtifactKind, TurnArtifact } from "./turnArtifacts.ts";

export interface ArtifactRowProps {
  artifact: TurnArtifact;
  spaceId: string | null;
  folder: string | undefined;
  tabScopeKey: string | null;
}

/** Something that the agent has made. A press opens it; a menu has the other ways. */
export function ArtifactRow({ artifact, spaceId, folder, tabScopeKey }: ArtifactRowProps) {
  const { t } = useTranslation("chat");
  const subtitle = useArtifactSubtitle()(artifact);
  const { kind, path, href, fileSize, sourceSubagentName: maker, sourceMessageId } = artifact;
  const title = useResourceName(href ?? "", artifact.title);
  const { isRemoteViewer } = resolveSpaceExecutionControl(spaceId);
  const isElsewhere = path !== undefined && isRemoteViewer;
  const isColleagues = path !== undefined && tabScopeKey !== null && isMessagesScopeKey(tabScopeKey);
  const isOutOfReach = isElsewhere && !resolveRemoteFile(spaceId, path);
  const place = path && placeOf(path, folder);
  const open = ({ ctrlKey, metaKey }: MouseEvent) => {
    if (path !== undefined) void openFile(path, tabScopeKey);
    else if (href) void openResourceUrlInSpace(href, tabScopeKey, { external: ctrlKey || metaKey });
    // a widget is alive where it stands
    else if (sourceMessageId) useChatStore.getState().setScrollTarget(sourceMessageId);
  };
  const name = (
    <button
      type="button"
      title={isElsewhere ? undefined : subtitle}
      onClick={open}
      // the whole row is one button, below the menu's
      className="min-w-0 truncate -outline-offset-2 after:absolute after:inset-0"
    >
      {withoutHiddenLetters(title) || t("richContent.widgetBadge", "图示")}
    </button>
  );
  return (
    <li className="group relative flex h-7 items-center gap-2 pr-1 pl-3 hover:bg-hover">
      <span aria-hidden className="shrink-0 text-muted [&_svg]:size-4">
        {kind === "widget" ? (
          <ChartNoAxesCombined />
        ) : kind === "file" || kind === "storedFile" ? (
          <FileIcon name={title} />
        ) : (
          iconOf(href!)
        )}
      </span>
      {href ? <LinkHoverCard address={href}>{name}</LinkHoverCard> : name}
      <span className="min-w-0 flex-1 truncate text-sm text-faint" title={path}>
        {[place, fileSize !== undefined && formatFileSize(fileSize), maker].filter(Boolean).join(" · ")}
      </span>
      {isOutOfReach && (
        <span className="pr-2 text-sm text-faint">
          {t("turnArtifacts.remotePreviewUnavailable", "不可预览")}
        </span>
      )}
      {!isElsewhere && !isColleagues && (
        <OpenInMenu
          title={title}
          entries={() => entriesOf(artifact, tabScopeKey)}
          isOffered={kind === "file" || kind === "storedFile"}
        />
      )}
    </li>
  );
}

interface OpenInMenuProps {
  title: string;
  entries: () => MenuEntry[];
  isOffered: boolean;
}

function OpenInMenu({ title, entries, isOffered }: OpenInMenuProps) {
  const { t } = useTranslation("chat");
  if (!isOffered) return null;
  return (
    <MoreMenu
      size="small"
      label={t("card.openFile.openInAria", "{{title}} 的打开方式", { title })}
      className="relative text-faint group-hover:text-muted"
      entries={entries()}
    />
  );
}

function entriesOf({ path, href, title }: TurnArtifact, tabScopeKey: string | null): MenuEntry[] {
  if (path !== undefined) return localFileEntries(path, tabScopeKey);
  return storedFileEntries({ fileId: parseResourcePointer(href ?? "").id, name: title }, tabScopeKey);
}

/** The folder in which it lies, from the one in which the agent works. */
function placeOf(path: string, folder: string | undefined): string {
  const way = (folder && pathBelow(folder, path)) || path;
  return way.slice(0, Math.max(0, way.lastIndexOf("/")));
}

/** Says what a press on a result does. */
function useArtifactSubtitle(): (artifact: TurnArtifact) => string {
  const { t } = useTranslation("chat");
  const subtitles: Record<ArtifactKind, string> = {
    document: t("turnArtifacts.previewDoc", "预览文档"),
    table: t("turnArtifacts.previewTable", "预览表格"),
    resource: t("turnArtifacts.previewResource", "预览资源"),
    file: t("turnArtifacts.previewFile", "预览文件"),
    storedFile: t("turnArtifacts.previewOrDownload", "预览或者下载文件"),
    widget: t("turnArtifacts.previewWidget", "查看图示"),
  };
  return ({ kind }) => subtitles[kind];
}
