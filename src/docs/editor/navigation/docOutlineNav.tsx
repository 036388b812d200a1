/*
 * Shows where the reader is in a document and scrolls to a heading on a click. Scrolling leads, at
 * most once a frame, to a measurement of the headings in the editor's DOM, which sets the active
 * entry; a click sets it at once and then moves the pane. Both ways find an element by its
 * `headingIndex`, so the headings picked from the DOM must be the same ones, in the same order, as
 * those counted in the document. The active entry in turn scrolls the strip itself.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import type { OutlineHeading } from "./headings.ts";

export interface DocOutlineNavProps {
  headings: readonly OutlineHeading[];
  scrollContainerRef: RefObject<HTMLElement | null>;
  editorDomRef: RefObject<HTMLElement | null>;
}

/** A heading counts as read from this part of the pane's height on. */
const READING_LINE = 0.25;
const SPACE_ABOVE_PX = 24;
/** The length of a heading's line, by its level; 7 px for those below. */
const LINE_PX = [12, 9];

/** The headings as a strip of lines at the edge; under the pointer it says their names. */
export function DocOutlineNav({ headings, scrollContainerRef, editorDomRef }: DocOutlineNavProps) {
  const { t } = useTranslation("kivdoc");
  const [isOpen, setOpen] = useState(false);
  const [active, setActive] = useState(0);

  useEffect(() => {
    const scroller = scrollContainerRef.current;
    if (!scroller || headings.length < 2) return undefined;
    let frame = 0;
    // With the pane's top at 100 and a height of 800, the line lies at 300: a heading at 290
    // counts as read, one at 310 does not. Before the first heading is reached, entry 0 stays
    // active.
    const find = () => {
      frame = 0;
      const { top } = scroller.getBoundingClientRect();
      const line = top + scroller.clientHeight * READING_LINE;
      const elements = headingElements(editorDomRef.current);
      let current = 0;
      for (const [index, { headingIndex }] of headings.entries()) {
        const element = elements[headingIndex];
        // The list follows the text with a delay, so a heading may have no element for a moment.
        if (!element) continue;
        // Headings stand in document order, so those after the first one below the line needn't be
        // measured.
        if (element.getBoundingClientRect().top > line) break;
        current = index;
      }
      setActive(current);
    };
    const request = () => {
      // A frame that is already asked for serves all scroll events until it runs; `find` sets the
      // number back to 0 to let the next one in.
      frame ||= requestAnimationFrame(find);
    };
    request();
    scroller.addEventListener("scroll", request, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      scroller.removeEventListener("scroll", request);
    };
  }, [headings, scrollContainerRef, editorDomRef]);

  const list = useRef<HTMLElement>(null);
  // Runs before the browser paints, so the strip doesn't jump visibly. Opening counts too, as
  // entries then get another height. The buttons must stay the direct children of the `nav`, one
  // for each heading, for `active` to find its own.
  useLayoutEffect(() => {
    const entry = list.current?.children[active];
    if (entry) keepInSight(list.current!, entry);
  }, [isOpen, active]);

  // Stands after the hooks, which React needs to be called in the same number on every render.
  if (headings.length < 2) return null;
  const show = (index: number) => {
    setActive(index);
    const scroller = scrollContainerRef.current;
    const element = headingElements(editorDomRef.current)[headings[index]!.headingIndex];
    if (!scroller || !element) return;
    // Both tops are measured from the window, so their difference is added to what is scrolled
    // already: 250 scrolled, the pane at 100 and the heading at 700 give 250 + 600 - 24 = 826.
    const distance = element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    scroller.scrollTo({ top: scroller.scrollTop + distance - SPACE_ABOVE_PX, behavior: "smooth" });
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only grows under the pointer
    <nav
      ref={list}
      aria-label={t("outline.label", "大纲")}
      onPointerEnter={() => setOpen(true)}
      onPointerLeave={() => setOpen(false)}
      onFocus={() => setOpen(true)}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Focus that moves from one entry to the next also arrives here as a blur, and must not
        // close the strip.
        if (!currentTarget.contains(relatedTarget)) setOpen(false);
      }}
      className={cx(
        "flex max-h-[40vh] flex-col",
        isOpen
          ? "w-[172px] overflow-y-auto rounded-card border border-line bg-raised p-1 shadow-floating"
          : "w-6 overflow-hidden",
      )}
    >
      {headings.map(({ id, text, level }, index) => {
        const isActive = index === active;
        return (
          <button
            key={`${id} ${index}`}
            type="button"
            title={text}
            aria-current={isActive ? "location" : undefined}
            onClick={() => show(index)}
            style={isOpen ? { paddingLeft: 8 + (level - 1) * 10 } : undefined}
            className={cx(
              "relative flex shrink-0 items-center text-left",
              isOpen
                ? "h-6 rounded-control pr-2 text-sm text-muted hover:bg-hover"
                : "h-1.5 -outline-offset-2",
              isOpen && isActive && "font-semibold text-foreground",
            )}
          >
            {isOpen ? (
              <>
                {isActive && (
                  <span aria-hidden className="absolute inset-y-1 left-0 w-0.5 rounded-full bg-foreground" />
                )}
                <span className="truncate">{text}</span>
              </>
            ) : (
              <span
                style={{ width: LINE_PX[level - 1] ?? 7 }}
                className={cx("h-px", isActive ? "bg-foreground" : "bg-muted opacity-50")}
              />
            )}
          </button>
        );
      })}
    </nav>
  );
}

/** Keeps the part of a long list in sight that the person is reading. Nothing around it scrolls along. */
function keepInSight(list: Element, entry: Element): void {
  const [around, own] = [list.getBoundingClientRect(), entry.getBoundingClientRect()];
  if (own.top >= around.top && own.bottom <= around.bottom) return;
  // Puts the entry's top at the middle of the list: a list at 100 with a height of 200 and an
  // entry at 400 scroll by 200, and the entry then stands at 200.
  list.scrollTop += own.top - around.top - around.height / 2;
}

/** The document's own: tables that stand in it have some, too, such as the month of a calendar. */
const headingElements = (root: HTMLElement | null) =>
  [...(root?.querySelectorAll("h1, h2, h3") ?? [])].filter(
    (heading) => !heading.closest("[data-node-view-wrapper]"),
  );
