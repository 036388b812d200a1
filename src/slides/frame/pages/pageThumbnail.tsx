/*
 * Draws one page of the row as a small tile and passes presses, right clicks and drags on to its
 * owner together with the page's index. The picture is inert and lies under a button that covers
 * the tile, so the slide's own elements take neither focus nor clicks. The notes' sign comes later
 * in the markup and therefore lies above that button. A picture that fails to draw is replaced by
 * nothing, while its box keeps its size and the rest of the tile goes on working.
 */
import { EyeOff, NotebookText } from "lucide-react";
import { type DragEvent, memo, type MouseEvent, useDeferredValue } from "react";
import { useTranslation } from "react-i18next";
import type { SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { type Participant, ParticipantAvatar } from "#src/sharing/presenceAvatars.tsx";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { SlidePageView } from "../../elements/slidePageView.tsx";

export interface PageThumbnailProps {
  page: SlidePage;
  theme: SlideTheme;
  /**
   * Counted from 0; labels show index + 1. It is also written to data-page-index, by which the
   * notes' popover finds this tile.
   */
  index: number;
  isActive: boolean;
  canvasWidth: number;
  canvasHeight: number;
  thumbWidth: number;
  /**
   * Without notes the sign is merely transparent until the tile is hovered or the sign gets focus,
   * so that notes can be begun from here.
   */
  hasRemark?: boolean;
  /**
   * Takes the index so that one function can serve all tiles. The component is memoized, and a new
   * function made for each tile at each render would have every tile drawn again.
   */
  onClick: (index: number) => void;
  /** Called when the notes' sign is pressed; nothing where there are no notes to read, and none can be written. */
  onRemarkClick?: ((index: number) => void) | undefined;
  onContextMenu: (index: number, event: MouseEvent) => void;
  /** How the page is dragged; nothing where pages stay where they are. */
  drag?: PageDrag | undefined;
  /** On which side of the page the dragged one would get in. */
  dragOverPosition?: "before" | "after" | undefined;
  isDragging?: boolean;
  /** Who else is on this page. */
  people?: readonly Participant[] | undefined;
}

/** Told by pages from which, over which and onto which another one is dragged. */
export interface PageDrag {
  /**
   * Gets the tile that is picked up, whereas onOver and onDrop get the tile under the pointer.
   * onEnd comes to the picked-up tile, after a drop as well as after a drag that was given up.
   */
  onStart(index: number): void;
  onOver(event: DragEvent, index: number): void;
  onDrop(event: DragEvent, index: number): void;
  onEnd(): void;
}

/** A page in the row of all pages, small. */
export const PageThumbnail = memo(function PageThumbnail({
  page,
  theme,
  index,
  isActive,
  canvasWidth,
  canvasHeight,
  thumbWidth,
  hasRemark = false,
  onClick,
  onRemarkClick,
  onContextMenu,
  drag,
  dragOverPosition,
  isDragging = false,
  people = NOBODY,
}: PageThumbnailProps) {
  const { t } = useTranslation("kivslide");
  // what is typed on the canvas comes first
  const later = useDeferredValue(page);
  // Only the active page lags behind, since that is the one being edited; the other tiles draw
  // what they are given at once. The error boundary has this same object as its reset key, so a
  // failed picture is tried again as soon as a new page object is drawn.
  const drawn = isActive ? later : page;
  // With a canvas of 1280 by 720 and a thumbWidth of 160 the scale is 0.125 and the box is 90
  // high. The height is rounded to whole pixels.
  const scale = thumbWidth / canvasWidth;
  // Such a page stays in the row, dimmed and with a crossed-out eye beside its number.
  const isSkipped = page.slideType === "hidden";
  return (
    <div
      draggable={drag !== undefined}
      data-page-index={index}
      className={cx(
        "group relative rounded-card p-1.5 transition-colors duration-(--motion-fast)",
        isActive ? "bg-selected" : "hover:bg-hover",
        isDragging && "opacity-0",
      )}
      onContextMenu={(event) => onContextMenu(index, event)}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = "move";
        event.dataTransfer.setData("text/plain", String(index));
        drag?.onStart(index);
      }}
      onDragOver={(event) => drag?.onOver(event, index)}
      onDrop={(event) => drag?.onDrop(event, index)}
      onDragEnd={drag?.onEnd}
    >
      <div
        inert
        className={cx(
          "overflow-hidden rounded-[4px] ring-1 ring-line dark:brightness-[0.88]",
          isSkipped && "opacity-50",
        )}
        style={{ width: thumbWidth, height: Math.round(canvasHeight * scale) }}
      >
        <ErrorBoundary fallback={null} resetKeys={[drawn]}>
          <SlidePageView
            page={drawn}
            theme={theme}
            canvasWidth={canvasWidth}
            canvasHeight={canvasHeight}
            scale={scale}
            mode="small"
          />
        </ErrorBoundary>
      </div>
      <button
        type="button"
        data-page-button
        tabIndex={isActive ? 0 : -1}
        aria-current={isActive ? "page" : undefined}
        aria-label={t("page.number", "第 {{index}} 页", { index: index + 1 })}
        className="absolute inset-0 rounded-card -outline-offset-2"
        onClick={() => onClick(index)}
      />
      <span
        className={cx(
          SIGN,
          "pointer-events-none bottom-2.5 left-2.5 flex items-center gap-1 px-1 text-2xs tabular-nums",
        )}
      >
        {index + 1}
        {isSkipped && <EyeOff size={12} role="img" aria-label={t("page.skipped", "放映时跳过")} />}
      </span>
      {onRemarkClick && (
        <button
          type="button"
          tabIndex={isActive ? 0 : -1}
          aria-label={t("property.remark", "备注")}
          title={t("property.remark", "备注")}
          className={cx(
            SIGN,
            "top-2.5 right-2.5 p-0.5 hover:text-foreground",
            !hasRemark && "opacity-0 group-hover:opacity-100 focus-visible:opacity-100",
          )}
          onClick={() => onRemarkClick(index)}
        >
          <NotebookText size={14} />
        </button>
      )}
      {people.length > 0 && (
        <span className="absolute right-2.5 bottom-2.5 flex -space-x-1">
          {people.slice(0, MOST_PEOPLE).map((person) => (
            <ParticipantAvatar key={person.id} participant={person} title={person.name} />
          ))}
        </span>
      )}
      {dragOverPosition && (
        <span
          className={cx(
            "absolute inset-y-1 w-0.5 rounded-full bg-mark",
            dragOverPosition === "before" ? "-left-[3px]" : "-right-[3px]",
          )}
        />
      )}
    </div>
  );
});

/**
 * One shared list, so that a tile without people needs no new array at each render.
 */
const NOBODY: readonly Participant[] = [];
/**
 * The rest are neither shown nor counted: of five people the first three get an avatar.
 */
const MOST_PEOPLE = 3;

const SIGN = "absolute rounded-[4px] bg-raised text-foreground shadow-raised";
