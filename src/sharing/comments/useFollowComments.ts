/*
 * Decides where a scrolling list stands after its comments change. The caller puts the returned
 * ref on the box, which must be there when the effects run. One effect compares the first and last
 * ids with those remembered from its previous run, while a scroll listener notes whether the
 * reader is near the end. Centring a highlighted comment comes last and so has the final say.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { accounts } from "#src/services/accountsPort.ts";

/** How far from the end somebody still reads the newest. */
const NEAR_END_PX = 40;

/**
 * Keeps the place in the box that scrolls: one reads on where one was, and sees what comes in last at the end of the
 * list.
 */
export function useFollowComments(
  comments: readonly CommentRecord[],
  highlightedId: string | null,
): RefObject<HTMLDivElement | null> {
  const box = useRef<HTMLDivElement>(null);
  const seen = useRef({ firstId: "", lastId: "", height: 0, isAtEnd: true });
  // Runs before the browser paints, so no jump is seen. When earlier comments are put on top and
  // the height grows from 1000 to 1400, scrollTop grows by 400 and the same words stay in view.
  useLayoutEffect(() => {
    const scroller = box.current!;
    const { firstId, lastId, height, isAtEnd } = seen.current;
    const [first, last] = [comments[0], comments.at(-1)];
    const isOwn = last?.author_user_id === accounts().userId();
    if (!lastId) scroller.scrollTop = scroller.scrollHeight;
    else if (last && last.id !== lastId) {
      // Somebody who has scrolled up is left alone, unless the new comment is their own.
      if (isAtEnd || isOwn) findComment(scroller, last.id)?.scrollIntoView({ block: "nearest" });
    } else if (first?.id !== firstId) scroller.scrollTop += scroller.scrollHeight - height;
    // The spread carries isAtEnd over, which only the scroll listener changes.
    seen.current = { ...seen.current, firstId: first?.id ?? "", lastId: last?.id ?? "" };
    seen.current.height = scroller.scrollHeight;
  }, [comments]);
  useEffect(() => {
    const scroller = box.current!;
    const note = () => {
      const { scrollTop, clientHeight, scrollHeight } = scroller;
      seen.current.isAtEnd = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
    };
    scroller.addEventListener("scroll", note, { passive: true });
    return () => scroller.removeEventListener("scroll", note);
  }, []);
  // As a dependency this lets a highlight wait until its comment has arrived, without centring it
  // again for each later one.
  const isThere = comments.some(({ id }) => id === highlightedId);
  useLayoutEffect(() => {
    if (highlightedId && isThere)
      findComment(box.current!, highlightedId)?.scrollIntoView({ block: "center" });
  }, [highlightedId, isThere]);
  return box;
}

/**
 * Escaping keeps an id with quotes or backslashes from breaking the selector.
 */
const findComment = (box: HTMLElement, id: string) =>
  box.querySelector(`[data-comment-id="${CSS.escape(id)}"]`);
