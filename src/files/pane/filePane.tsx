import { useQuery } from "@tanstack/react-query";
import { Fragment, type ReactNode, useEffect, useState } from "react";
import { text } from "#src/bridge/values.ts";
import { openFolderInSpace } from "#src/opening/localFiles.ts";
import { mentionTab } from "#src/opening/injectContext.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import type { ContextTabItem, PaneContext } from "#src/shell/contextRegistry.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { CodeFilePreview } from "../formats/codeFilePreview.tsx";
import type { ReadText } from "../formats/readText.ts";
import { hasReadingForm, isDrawing, ReadingForm } from "../formats/textPreview.tsx";
import { useLocalFile } from "../formats/useLocalFile.ts";
import { localFilePreviewRegistry } from "../previewFormats.ts";
import { SilentDrive } from "../silentDrive.tsx";
import { hasTextEditor, TextEditor, type TextRequest } from "../textEditor.ts";
import { Unreadable } from "../unreadable.tsx";
import { addCloudFileToChat } from "./addToChat.ts";
import { failureKindOf, findCloudFile, isTextPreviewFormat } from "./cloudFile.ts";
import { CloudFileView } from "./cloudFileView.tsx";
import { linkFrom } from "./linkFrom.ts";
import { PathRow } from "./pathRow.tsx";

export interface FilePaneProps {
  tab: ContextTabItem;
  context: PaneContext;
}

/** A file to read, to look at or to listen to, and to write in where it is a text of this computer. */
export default function KivFilesPaneRenderer(props: FilePaneProps) {
  const path = text(props.tab.meta?.["path"]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {path ? <LocalFile path={path} {...props} /> : <UploadedFile {...props} />}
    </div>
  );
}

function LocalFile({ path, tab, context }: FilePaneProps & { path: string }) {
  const { tabScopeKey, spaceId, isPaneActive, isVisible } = context;
  const { meta } = tab;
  const name = tab.title || fileNameOf(path);
  const line = typeof meta?.["line"] === "number" ? meta["line"] : undefined;
  const request = meta?.["request"] as TextRequest | undefined;
  const folder = text(meta?.["working_dir"]);
  const { place, readingSwitch, drawText } = useTextForm({
    tab,
    context,
    name: fileNameOf(path),
    path,
    line,
    request,
  });
  const renderHeader = (saveState?: ReactNode) => (
    <PathRow
      name={name}
      source={{ path }}
      folder={folder}
      saveState={saveState}
      context={context}
      onAddToChat={() => mentionTab(tab, context)}
      {...(folder && { onShowInFolder: () => void openFolderInSpace(folder, context, path) })}
      {...readingSwitch}
    />
  );
  const plain = (
    <>
      {renderHeader()}
      <LocalContent path={path} name={name} drawText={drawText} />
    </>
  );
  if (!isTextPath(path) || !hasTextEditor()) return plain;
  const isRead = readingSwitch?.isSource === false;
  return (
    <ErrorBoundary fallback={plain}>
      <LateParts fallback={renderHeader()}>
        <TextEditor
          {...{ path, name, line, request, place, spaceId, tabScopeKey, renderHeader }}
          {...(isRead && { renderReading: (shown: string) => drawText({ text: shown, isCut: false }) })}
          isActive={isPaneActive && isVisible}
        >
          {plain}
        </TextEditor>
      </LateParts>
    </ErrorBoundary>
  );
}

/** Whether a file may be a text: with an unknown name it may, as its content then shows. */
function isTextPath(path: string): boolean {
  const format = localFilePreviewRegistry.getByPath(path);
  return !format || isTextPreviewFormat(format) || isDrawing(path);
}

interface TextForm {
  tab: ContextTabItem;
  context: PaneContext;
  name: string;
  path?: string;
  line?: number | undefined;
  request?: TextRequest | undefined;
}

/** Pages, tables and formatted texts show as they read, or as they are written; the window remembers which. */
function useTextForm({ tab, context: { tabScopeKey }, name, path, line, request }: TextForm) {
  const place = `${tabScopeKey}/${tab.tabKey}`;
  // whoever looks for a line wants to see the text as it is written
  const isForText = Boolean(line ?? request?.line ?? request?.find);
  const part = text(tab.meta?.["part"]);
  const [isSource, setSource] = useState(
    () => isForText || (!part && readFromWindow(`${place}/isSource`) === true),
  );
  const [followed, setFollowed] = useState(request?.key);
  if (request && request.key !== followed) {
    setFollowed(request.key);
    if (isForText) setSource(true);
  }
  const canSwitch = hasReadingForm(name) || (path !== undefined && isDrawing(name));
  const drawText = ({ text: shown, isCut }: ReadText) =>
    canSwitch && !isSource ? (
      <ReadingForm
        text={shown}
        isCut={isCut}
        fileName={name}
        filePath={path}
        folder={text(tab.meta?.["working_dir"])}
        place={place}
        part={part ? { name: part, key: Number(tab.meta?.["opened_at"]) } : undefined}
        onLink={(address, external = false) =>
          void openResourceUrlInSpace(linkFrom(path, address), tabScopeKey, { external })
        }
      />
    ) : (
      <CodeFilePreview content={shown} truncated={isCut} fileName={name} initialLine={line} place={place} />
    );
  const onSourceChange = (next: boolean) => {
    setSource(next);
    keepInWindow(`${place}/isSource`, next);
  };
  return { place, drawText, readingSwitch: canSwitch ? { isSource, onSourceChange } : undefined };
}

interface LocalContentProps {
  path: string;
  name: string;
  drawText: (read: ReadText) => ReactNode;
}

/** A file as it is now, but for reading only. */
function LocalContent({ path, name, drawText }: LocalContentProps) {
  const { file, version, error, isSilent, readAgain } = useLocalFile(path, { isText: isTextPath(path) });
  const source = { path };
  return (
    <>
      {isSilent && <SilentDrive />}
      {error ? (
        <Unreadable source={source} name={name} description={failureText(error, "")} onRetry={readAgain} />
      ) : !file ? (
        !isSilent && <Spinner size={20} className="m-auto text-muted" />
      ) : file.kind === "text" ? (
        drawText(file)
      ) : file.kind === "viewed" ? (
        // whoever has written to it made another file
        <Fragment key={version}>
          <ErrorBoundary fallback={<Unreadable kind="binary" source={source} name={name} />}>
            <LateParts fallback={<Spinner size={20} late className="m-auto text-muted" />}>
              {localFilePreviewRegistry
                .getByPath(path)
                ?.renderPreview({ filePath: path, fileName: name, className: "min-h-0 flex-1" })}
            </LateParts>
          </ErrorBoundary>
        </Fragment>
      ) : (
        <Unreadable kind={file.kind} source={source} name={name} />
      )}
    </>
  );
}

function UploadedFile({ tab, context }: FilePaneProps) {
  const {
    data: file,
    error,
    refetch,
  } = useQuery({
    queryKey: ["cloud-file", tab.id, tab.meta],
    queryFn: () => findCloudFile(tab),
    retry: false,
    staleTime: 0,
    // its address runs out after one to two hours
    refetchInterval: 50 * 60_000,
  });
  const resourceId = text(tab.meta?.["resource_id"]);
  useEffect(
    () => onResourceEvent("file", ({ resource_id }) => void (resource_id === resourceId && refetch())),
    [resourceId, refetch],
  );
  const name = file?.detail.fileName || tab.title || tab.id;
  // this id is known before the file itself: whoever presses at once means the same one
  const source = { fileId: resourceId ?? tab.id };
  const { readingSwitch, drawText } = useTextForm({ tab, context, name });
  return (
    <>
      <PathRow
        name={name}
        source={source}
        context={context}
        {...(file && { onAddToChat: () => void addCloudFileToChat(tab, file.detail, context) })}
        {...readingSwitch}
      />
      {error && resourceId && errorCodeOf(error) === "ACCESS_DENIED" ? (
        <div className="relative flex-1">
          <RemovedFromResourceOverlay type="file" id={resourceId} resourceTitle={name} />
        </div>
      ) : error ? (
        failureKindOf(error) === "missing" ? (
          <Unreadable kind="missing" source={source} name={name} />
        ) : (
          <Unreadable
            source={source}
            name={name}
            description={failureText(error, "")}
            onRetry={() => void refetch()}
          />
        )
      ) : file ? (
        <CloudFileView file={file} drawText={drawText} />
      ) : (
        <Spinner size={20} late className="m-auto text-muted" />
      )}
    </>
  );
}
