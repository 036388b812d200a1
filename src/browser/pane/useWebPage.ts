/*
 * Connects a tab's page to its canvas and gives back the page's latest state with a ref to the
 * connection. Mounting wakes the page, measures the box and connects; after that states, notices
 * and pictures flow in through callbacks, and later size changes flow out. Unmounting, or another
 * viewId, ends the connection. The ref is filled in an effect, so it is empty during the first
 * render.
 */
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import type { WebPageError, WebPageNotice, WebPageSize, WebPageState } from "#protocol/host/browserView.ts";
import { useIsDark } from "#src/ui/useIsDark.ts";
import { connectPage, type PageConnection } from "./connectPage.ts";
import { wakePage } from "./sleepingPages.ts";

export interface WebPageOptions {
  viewId: string;
  /** Where the tab was last. */
  url: string;
  title: string;
  spaceId: string | null;
  session: string | undefined;
  /** The element from which the page takes its size. */
  boxRef: RefObject<HTMLElement | null>;
  canvasRef: RefObject<HTMLCanvasElement | null>;
  onState: (state: WebPageState) => void;
  onNotice: (notice: WebPageNotice) => void;
}

/** A resize asks the page to lay itself out anew. */
const SETTLE_MS = 80;

/** The page of a tab, for as long as the tab is in sight. */
export function useWebPage(options: WebPageOptions) {
  const { viewId, spaceId, session, boxRef, canvasRef } = options;
  const isDark = useIsDark();
  const connection = useRef<PageConnection>(undefined);
  const [state, setState] = useState<WebPageState>({
    url: options.url,
    title: options.title,
    isLoading: options.url !== "",
    canGoBack: false,
    canGoForward: false,
    zoom: 1,
    cursor: "default",
  });
  const follow = useEffectEvent((next: WebPageState) => {
    setState(next);
    options.onState(next);
  });
  const notice = useEffectEvent(options.onNotice);
  // Builds on the last state, so address and title stay and the pane can still offer to open the
  // page again.
  const fail = useEffectEvent((detail?: string) => {
    const error: WebPageError = { kind: "ended", ...(detail && { detail }) };
    setState((before) => ({ ...before, isLoading: false, error }));
  });
  // Takes the address from the state and not from the options, so a new connection begins where
  // the page last was.
  const start = useEffectEvent((size: WebPageSize) =>
    connectPage({
      request: {
        viewId,
        url: state.url,
        isDark,
        ...size,
        ...(spaceId && { spaceId }),
        ...(session && { session }),
      },
      onState: follow,
      onNotice: notice,
      onFailure: fail,
      // The bitmap belongs to this function: it is either closed or handed to the canvas, so its
      // memory isn't held until garbage collection.
      draw(picture) {
        const canvas = canvasRef.current;
        if (!canvas) return picture.close();
        // Setting a canvas's size clears it even when the size is the same, so it is set only on a
        // change.
        if (canvas.width !== picture.width || canvas.height !== picture.height)
          Object.assign(canvas, { width: picture.width, height: picture.height });
        canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(picture);
      },
    }),
  );

  // Theme, workspace and session are read through effect events at the moment of connecting; a
  // change in them alone doesn't start the page anew.
  useEffect(() => {
    const box = boxRef.current!;
    const measure = () => ({
      width: box.clientWidth,
      height: box.clientHeight,
      scale: devicePixelRatio,
    });
    let timer: ReturnType<typeof setTimeout> | undefined;
    wakePage(viewId);
    const connected = start(measure());
    connection.current = connected;
    let isFirst = true;
    // An observer reports once as soon as it begins to observe. That first report is dropped,
    // since the page was just connected with this size; later ones wait until the box has been
    // still for SETTLE_MS.
    const observer = new ResizeObserver(() => {
      // it has just begun with this one
      if (isFirst) return void (isFirst = false);
      clearTimeout(timer);
      timer = setTimeout(() => connected.resize(measure()), SETTLE_MS);
    });
    observer.observe(box);
    // The timer goes first, so no late resize reaches a connection that has ended.
    return () => {
      clearTimeout(timer);
      observer.disconnect();
      connected.end();
    };
  }, [viewId, boxRef]);

  return { state, page: connection };
}
