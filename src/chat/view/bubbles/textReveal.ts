import { useEffect, useLayoutEffect, useRef, useState } from "react";

/** How much of what has arrived and isn't shown yet comes with each picture: an eighth. */
const SHARE = 0.12;
/** A window behind others is given no pictures. Nothing then keeps back what has come. */
const LONGEST_PICTURE_MS = 500;

/**
 * Lets a text grow smoothly whose words arrive in bursts. What is there at first shows at once; `frozen` holds it as
 * it is, whatever comes.
 */
export function useStreamingTextReveal(text: string, isStreaming: boolean, frozen = false): string {
  const [length, setLength] = useState(text.length);
  const [hasStreamed, setStreamed] = useState(isStreaming);
  if (isStreaming && !hasStreamed) setStreamed(true);
  const isBehind = hasStreamed && length < text.length && !wantsNoMotion();
  if (!isBehind && length !== text.length) setLength(text.length);

  const latest = useRef(text.length);
  useLayoutEffect(() => {
    latest.current = text.length;
  });
  useEffect(() => {
    if (!isBehind || frozen) return;
    let frame: number;
    let patience: ReturnType<typeof setTimeout> | undefined;
    const awaitPicture = () => {
      clearTimeout(patience);
      patience = setTimeout(() => setLength(latest.current), LONGEST_PICTURE_MS);
      frame = requestAnimationFrame(() => {
        setLength((shown) => nextLength(shown, latest.current));
        awaitPicture();
      });
    };
    awaitPicture();
    return () => {
      clearTimeout(patience);
      cancelAnimationFrame(frame);
    };
  }, [isBehind, frozen]);
  return isBehind ? text.slice(0, wholeSign(text, length)) : text;
}

const nextLength = (shown: number, length: number): number =>
  Math.min(length, shown + Math.max(1, Math.round((length - shown) * SHARE)));

/** Some signs are written as two, of which the first alone is none. */
const wholeSign = (text: string, length: number) =>
  /[\uD800-\uDBFF]/.test(text[length - 1] ?? "") ? length + 1 : length;

const wantsNoMotion = () => window.matchMedia?.("(prefers-reduced-motion: reduce)").matches === true;
