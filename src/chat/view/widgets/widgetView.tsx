/*
 * Draws one widget call as a card with a title, a body and a menu of actions. The call becomes a
 * widget record, and from that comes `drawn`, the markup to show, which decides what the body
 * displays and whether the actions are offered. The body picks between a running frame, a picture,
 * the source and a waiting text. The header's buttons, the context menu and a press on the picture
 * share the actions built by one hook, so they all work on the same markup.
 */
import { ChartNoAxesCombined, Copy, Download, ExternalLink, Maximize2 } from "lucide-react";
import { useDeferredValue, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { downloadWidgetAsPng } from "#src/files/downloadWidgetAsPng.ts";
import { openFrameWindow } from "#src/files/frameWindow.ts";
import { type LightboxResource, useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { buildWidgetDocument } from "#src/files/widgetDocument.ts";
import { grantWidgetWish } from "#src/files/widgetWishes.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { copyText } from "#src/ui/copy.tsx";
import { ContextMenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useIsDark } from "#src/ui/useIsDark.ts";
import { messageOfCall } from "../messageOfCall.ts";
import { UndrawnDiagram, useDiagram } from "../markdown/diagram.tsx";
import { DrawingView } from "./drawingView.tsx";
import { isInteractive, readWidgetRecord, type Widget } from "./readWidgetRecord.ts";
import { WidgetFrame } from "./widgetFrame.tsx";

/** Something that an agent has drawn: a picture, or a small page to work with. It grows while it is written. */
export function WidgetView({ call, sessionId }: ToolCardProps) {
  const { t } = useTranslation("chat");
  const titleId = useId();
  // many letters come in a frame
  const widget = useDeferredValue(readWidgetRecord(call));
  // Hooks can't be called conditionally, so other formats and half-written diagrams pass an empty
  // source instead of skipping the call.
  const diagram = useDiagram(widget.format === "mermaid" && widget.isWritten ? widget.code : "");
  // For mermaid this is the finished SVG, or "" while there is none or drawing has failed; for svg
  // and html it is the code itself, even half-written. Whatever needs the agent's own source must
  // therefore read `widget.code`.
  const drawn = widget.format === "mermaid" ? (diagram && "svg" in diagram ? diagram.svg : "") : widget.code;
  const { enlarge, entries } = useWidgetMenuActions(widget, drawn, sessionId);
  const [menuAt, setMenuAt] = useState<{ x: number; y: number } | null>(null);
  const { title = t("richContent.widgetBadge", "图示"), code, isWritten, isStopped } = widget;
  // Being written isn't enough: a complete mermaid widget without its SVG still has `drawn` "",
  // and enlarging or copying would have nothing to work on.
  const isShown = isWritten && drawn !== "";
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- a button opens the same menu
    <section
      aria-labelledby={titleId}
      className="my-2 overflow-hidden rounded-card border border-line"
      onContextMenu={(event) => {
        // Returning before `preventDefault` leaves the browser's own menu in place while there is
        // nothing to act on.
        if (!isShown) return;
        event.preventDefault();
        setMenuAt({ x: event.clientX, y: event.clientY });
      }}
    >
      <Spoken words={isWritten ? title : ""} />
      <header className="flex h-8 items-center gap-2 pr-1 pl-3">
        <ChartNoAxesCombined size={16} aria-hidden className="shrink-0 text-muted" />
        <h2 id={titleId} className="min-w-0 flex-1 truncate font-semibold" title={title}>
          {title}
        </h2>
        {!isWritten && code && (
          <span className={cx("shrink-0 pr-2 text-sm", isStopped ? "text-muted" : "text-running")}>
            {isStopped
              ? t("richContent.widgetInterrupted", "已中断")
              : t("richContent.widgetStreaming", "流式中…")}
          </span>
        )}
        {isShown && (
          <>
            <IconButton size="small" label={t("richContent.widgetEnlarge", "放大")} onClick={enlarge}>
              <Maximize2 size={14} />
            </IconButton>
            <MoreMenu
              size="small"
              label={t("richContent.widgetMenuLabel", "图示操作菜单")}
              entries={entries}
            />
          </>
        )}
      </header>
      <WidgetBody {...{ widget, drawn, sessionId, onEnlarge: enlarge }} failure={failureIn(diagram)} />
      <ContextMenu open={menuAt !== null} anchorPosition={menuAt} onClose={() => setMenuAt(null)}>
        <ContextMenuEntries entries={entries} />
      </ContextMenu>
    </section>
  );
}

/**
 * The `in` check tells a failed diagram from a drawn one; no diagram at all also gives undefined,
 * so the body goes on to its other cases.
 */
const failureIn = (diagram: ReturnType<typeof useDiagram>) =>
  diagram && "failure" in diagram ? diagram.failure : undefined;

interface WidgetBodyProps {
  widget: Widget;
  /** What there is to show of the widget. */
  drawn: string;
  /** Why a diagram can't be drawn. */
  failure: string | undefined;
  sessionId: string;
  onEnlarge: () => void;
}

/**
 * The order of the cases matters: failure first, then the frame, then the picture with its
 * fallback. Half-written html already runs in the frame, while a half-written svg stays a picture;
 * once complete, an svg with an https link moves to the frame, and one without stays a picture.
 */
function WidgetBody({ widget, drawn, failure, sessionId, onEnlarge }: WidgetBodyProps) {
  const { t } = useTranslation("chat");
  const { format, code, isWritten, isStopped, title = "", loadingMessage } = widget;
  // Shows `code`, because `drawn` is empty for a diagram that failed.
  if (failure)
    return (
      <div className="px-3 pb-3">
        <UndrawnDiagram source={code} failure={failure} />
      </div>
    );
  // a drawing isn't worth a page before it is whole
  if (drawn && (isWritten ? isInteractive(widget) : format === "html"))
    return <WidgetFrame widget={widget} sessionId={sessionId} />;
  // Serves two places: it is returned directly when `drawn` is empty, and is the picture's
  // fallback when the SVG can't be shown. A stopped widget comes first, since its `isWritten` is
  // false too and it would otherwise seem to be still on its way. A written diagram without an SVG
  // yet falls through to the waiting text.
  const nothing = isStopped ? (
    <p className="px-3 pb-3 text-muted">
      {t("richContent.widgetInterruptedDesc", "Agent 中断了这次可视化生成")}
    </p>
  ) : isWritten && drawn ? (
    <div className="px-3 pb-3">
      <UndrawnDiagram source={code} language="html" failure="" />
    </div>
  ) : (
    <p className="flex min-h-24 items-center justify-center px-3 pb-3 text-running">
      {loadingMessage ?? t("richContent.widgetLoadingFallback", "Agent 正在生成可视化…")}
    </p>
  );
  if (!drawn) return nothing;
  // Without `onPress` the picture is neither a button nor draggable, so an unfinished drawing
  // can't be enlarged or dragged off as a file.
  return (
    <DrawingView code={drawn} title={title} onPress={isWritten ? onEnlarge : undefined} fallback={nothing} />
  );
}

function useWidgetMenuActions(widget: Widget, drawn: string, sessionId: string) {
  const { t } = useTranslation("chat");
  const theme = useIsDark() ? "dark" : "light";
  const { id, format } = widget;
  const title = widget.title ?? t("richContent.widgetBadge", "图示");
  // Carries `drawn` as its code, so for a mermaid widget the lightbox and the PNG download receive
  // the SVG although `format` still says mermaid.
  const resource: LightboxResource = {
    id,
    kind: "widget",
    url: "",
    name: title,
    widgetId: id,
    format,
    code: drawn,
  };
  const isPage = format === "html";

  // Prefers to open the widget among its message's other resources and falls back to showing it
  // alone: for mermaid, when no message is found for the call, or when `openFromMessage` reports
  // no success. With message "m1" and widget "w7" the resource asked for is "m1:widget:w7".
  const enlarge = () => {
    const { openFromMessage, open } = useResourceLightboxStore.getState();
    const messageId = messageOfCall(sessionId, id);
    const isAmongOthers =
      // only the window knows what a diagram looks like
      format !== "mermaid" &&
      messageId &&
      openFromMessage(sessionId, messageId, { resourceId: `${messageId}:widget:${id}` });
    // as in a message that is still coming
    if (!isAmongOthers) open([resource], 0, { sessionId });
  };
  // A mermaid widget is copied as SVG, not as its diagram source, which is why only html gets the
  // other wording.
  const copy = () =>
    copyText(drawn, {
      done: isPage
        ? t("richContent.widgetMenuCopyHtmlDone", "已复制 HTML 源码")
        : t("richContent.widgetMenuCopySvgDone", "已复制 SVG 源码"),
    });
  const openWindow = () => {
    // Built at the press from the theme of the latest render; a later change of theme doesn't
    // rebuild this page.
    const page = buildWidgetDocument(drawn, { theme, lightboxViewport: true });
    // the answer comes here
    const grant = (data: unknown) => grantWidgetWish(data, true, { widgetId: id, sessionId });
    if (!openFrameWindow(page, title, grant))
      toast.error(t("richContent.widgetMenuOpenFailed", "打开新窗口失败"));
  };
  const entries: MenuEntry[] = [
    {
      label: t("richContent.widgetMenuSavePng", "保存图片 PNG"),
      icon: <Download />,
      disabled: isPage,
      onSelect: () => void downloadWidgetAsPng(resource),
    },
    {
      label: isPage
        ? t("richContent.widgetMenuCopyHtml", "复制 HTML 源码")
        : t("richContent.widgetMenuCopySvg", "复制 SVG 源码"),
      icon: <Copy />,
      onSelect: () => void copy(),
    },
    {
      label: t("richContent.widgetMenuOpenInNewWindow", "在新窗口打开"),
      icon: <ExternalLink />,
      onSelect: openWindow,
    },
  ];
  return { enlarge, entries };
}
