/*
 * Draws the speaker's screen through a portal into the body of a second window, while state and
 * handlers stay in the React tree of this one. SpeakerView holds no position of its own: page
 * number and next page come in as props, and its buttons only hand commands to onCommand. Effects
 * tie the two windows together for as long as the view is mounted. Both pages go through the same
 * fitting helper, and the clock keeps its own state, so its ticks don't draw the pages anew.
 */
import { ChevronLeft, ChevronRight, X } from "lucide-react";
import { type CSSProperties, useEffect, useEffectEvent, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "react-i18next";
import type { Presentation, SlidePage } from "#protocol/slides/model.ts";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { SlidePageView } from "../elements/slidePageView.tsx";
import { keepFocus, type ShowCommand } from "./showKeys.ts";
import { dressWindow } from "./speakerWindow.ts";

export interface SpeakerViewProps {
  /** The window in which the view stands: `openSpeakerWindow()`. */
  view: Window;
  presentation: Presentation;
  index: number;
  /** The next page; nothing behind the last one. */
  next: SlidePage | undefined;
  /** The fonts of the deck. */
  style: CSSProperties | undefined;
  onCommand: (command: ShowCommand) => void;
  onClose: () => void;
}

/** What the speaker sees while the others see the show: the page, the one to come, the notes and the time. */
export function SpeakerView({
  view,
  presentation,
  index,
  next,
  style,
  onCommand,
  onClose,
}: SpeakerViewProps) {
  const { t } = useTranslation("kivslide");
  // Calls the newest onClose without being a dependency of the effect; a parent that passes a new
  // function on each render doesn't cause the listeners to be bound again.
  const close = useEffectEvent(onClose);
  // What dressWindow returns becomes the cleanup, so the styles are no longer followed after
  // unmounting or when another window is given.
  useEffect(() => dressWindow(view), [view]);
  // Each window hears the other leave: when view goes, the parent is told; when this one goes,
  // view is closed, since nothing would be left to drive it. The cleanup only removes the
  // listeners and doesn't close view.
  useEffect(() => {
    const hear = () => close();
    const end = () => view.close();
    view.addEventListener("pagehide", hear);
    window.addEventListener("pagehide", end);
    return () => {
      view.removeEventListener("pagehide", hear);
      window.removeEventListener("pagehide", end);
    };
  }, [view]);

  const { pages } = presentation;
  const page = pages[index];
  // Notes of blanks alone count as none: "  " becomes "", which sets data-empty and shows the
  // fallback text. An index without a page gives undefined and ends the same way.
  const notes = page?.remark?.trim();
  return createPortal(
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its buttons are within
    <div className="kivslide-speaker" style={style} onMouseDown={keepFocus}>
      <div className="kivslide-speaker-page">
        {page && <FittedPage page={page} presentation={presentation} />}
      </div>
      <aside>
        <h2>{t("speaker.next", "下一页")}</h2>
        <div className="kivslide-speaker-next">
          {next ? <FittedPage page={next} presentation={presentation} /> : <p>{t("slideshow.endTitle")}</p>}
        </div>
        <h2>{t("property.remark", "备注")}</h2>
        <p className="kivslide-speaker-notes" data-empty={!notes || undefined}>
          {notes || t("speaker.noNotes", "此页没有备注")}
        </p>
      </aside>
      <footer>
        <Elapsed />
        <span>
          {index + 1} / {pages.length}
        </span>
        <button type="button" aria-label={t("slideshow.prev")} onClick={() => onCommand("prev")}>
          <ChevronLeft size={18} />
        </button>
        <button type="button" aria-label={t("slideshow.next")} onClick={() => onCommand("next")}>
          <ChevronRight size={18} />
        </button>
        <button type="button" aria-label={t("slideshow.exit")} onClick={() => onCommand("end")}>
          <X size={18} />
        </button>
      </footer>
    </div>,
    view.document.body,
  );
}

function FittedPage({ page, presentation }: { page: SlidePage; presentation: Presentation }) {
  const { theme, canvasWidth, canvasHeight } = presentation;
  const frame = useRef<HTMLDivElement>(null);
  const { width, height } = useElementSize(frame);
  // The smaller ratio lets the whole page fit. A frame of 500 × 400 and a canvas of 1000 × 500
  // give min(0.5, 0.8) = 0.5, so the page is 500 × 250. While the frame measures 0, scale is 0 and
  // only the frame is drawn, which must be there to be measured.
  const scale = Math.min(width / canvasWidth, height / canvasHeight);
  return (
    <div ref={frame} className="kivslide-show-page">
      {scale > 0 && (
        <div style={{ flex: "none", width: canvasWidth * scale, height: canvasHeight * scale }}>
          <SlidePageView {...{ page, theme, canvasWidth, canvasHeight, scale }} />
        </div>
      )}
    </div>
  );
}

/** The time since the show has begun. */
function Elapsed() {
  const { t } = useTranslation("kivslide");
  const [began] = useState(() => Date.now());
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    // Reckoned from the clock instead of by counting ticks, so late or skipped ticks don't make
    // the time fall behind.
    const timer = setInterval(() => setSeconds(Math.floor((Date.now() - began) / 1000)), 1000);
    return () => clearInterval(timer);
  }, [began]);
  const two = (number: number) => String(number).padStart(2, "0");
  // 3725 seconds give 1 hour, 62 % 60 = 2 minutes and 5 seconds, shown as 1:02:05. Below an hour
  // that part is left out: 65 seconds are 01:05.
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return (
    <time role="timer" aria-label={t("speaker.elapsed", "已用时间")}>
      {hours > 0 && `${hours}:`}
      {two(minutes)}:{two(seconds % 60)}
    </time>
  );
}
