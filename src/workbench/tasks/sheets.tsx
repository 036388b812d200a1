import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { LayoutConstraints } from "#src/shell/constants.ts";
import { columnsOf, type SplitNode } from "#src/shell/splits.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { behind } from "#src/ui/behind.ts";
import { cx } from "#src/ui/className.ts";
import { ResizeHandle } from "#src/ui/resizeHandle.tsx";

/** The first one has a round corner where the frame's two sides meet. */
export const SHEET = "flex min-w-0 flex-col bg-surface first:rounded-tl-sheet";

interface ConversationSheetProps {
  isPanel: boolean;
  /** Whether the panel is narrow until the person chooses a width: an editor beside it needs the room. */
  isNarrow: boolean;
  children: ReactNode;
}

/** The conversation. As a panel it stands to the right of the files, as wide as the person likes it. */
export function ConversationSheet({ isPanel, isNarrow, children }: ConversationSheetProps) {
  const { t } = useTranslation("sidebar");
  const { chatSidePanelWidth, setChatSidePanelWidth } = useUIStore();
  const [dragged, setDragged] = useState<number | null>(null);
  const { canvasSidePanel, chatSidePanel } = LayoutConstraints;
  const isChosen = chatSidePanelWidth !== chatSidePanel.defaultWidth;
  const width = dragged ?? (isNarrow && !isChosen ? chatSidePanel.minWidth : chatSidePanelWidth);
  const rest = `100% - ${canvasSidePanel.minWidth}px`;
  return (
    <section
      style={
        isPanel
          ? { width: `max(min(${width}px, ${rest}), min(${chatSidePanel.minWidth}px, 50%))` }
          : undefined
      }
      className={cx(SHEET, isPanel ? "relative order-last shrink-0 rounded-none!" : "flex-1")}
    >
      {children}
      {isPanel && (
        <ResizeHandle
          {...chatSidePanel}
          aria-label={t("chatWidth", "对话宽度")}
          edge="left"
          width={width}
          onDrag={setDragged}
          onCommit={setChatSidePanelWidth}
        />
      )}
    </section>
  );
}

interface FilesSheetProps {
  isInSight: boolean;
  /** Whether the files take all the room that the conversation leaves. */
  isWide: boolean;
  /** The tabs that show: panes beside each other need more room than one. */
  split: SplitNode | undefined;
  /** Whether an editor in the sheet needs all that the conversation can spare. */
  needsWidth: boolean;
  children: ReactNode;
}

/** A conversation gets no wider: what lies beside its text is free. */
const WIDEST_CONVERSATION_PX = 760;

/** The files beside a conversation, as wide as the person likes it, as long as that keeps its room. */
export function FilesSheet({ isInSight, isWide, split, needsWidth, children }: FilesSheetProps) {
  const { t } = useTranslation("sidebar");
  const preferences = useUIStore();
  const [dragged, setDragged] = useState<number | null>(null);
  const kept = needsWidth ? preferences.wideCanvasSidePanelWidth : preferences.canvasSidePanelWidth;
  const width = dragged ?? kept;
  const { minWidth, defaultWidth } = LayoutConstraints.canvasSidePanel;
  const isChosen = dragged !== null || kept !== defaultWidth;
  const wanted = isChosen
    ? `${width}px`
    : `max(${defaultWidth * (split && columnsOf(split) > 1 ? 2 : 1)}px, 100% - ${WIDEST_CONVERSATION_PX}px)`;
  const rest = `100% - ${LayoutConstraints.chatSidePanel.minWidth}px`;
  return (
    <section
      ref={noteWidth}
      // in a narrow window both have half of it
      style={isWide ? undefined : { width: `max(min(${wanted}, ${rest}), min(${minWidth}px, 50%))` }}
      {...behind(!isInSight)}
      className={cx(
        SHEET,
        // out of sight it keeps its size, so that nothing in it is laid out anew
        isInSight ? "relative" : "absolute inset-y-0 right-0 max-w-full",
        !isInSight && isWide && "w-[var(--files-width,100%)]",
        // the window's corner, whichever part stands there
        isWide ? "flex-1 rounded-tl-sheet" : "shrink-0",
      )}
    >
      {children}
      {isInSight && !isWide && (
        <ResizeHandle
          aria-label={t("canvasWidth", "文件区宽度")}
          edge="left"
          width={width}
          minWidth={minWidth}
          maxWidth={Infinity}
          onDrag={setDragged}
          onCommit={
            needsWidth ? preferences.setWideCanvasSidePanelWidth : preferences.setCanvasSidePanelWidth
          }
        />
      )}
    </section>
  );
}

/** Notes an element's width. What takes the room that others leave has none of its own once it is out of their way. */
function noteWidth(element: HTMLElement | null) {
  if (!element) return undefined;
  const observer = new ResizeObserver(() => {
    if (!("behind" in element.dataset))
      element.style.setProperty("--files-width", `${element.offsetWidth}px`);
  });
  observer.observe(element);
  return () => observer.disconnect();
}
