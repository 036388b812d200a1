import type {
  WebPageAction,
  WebPageFrame,
  WebPageInput,
  WebPageNotice,
  WebPageRequest,
  WebPageSize,
  WebPageState,
} from "#protocol/host/browserView.ts";
import { norvane, onHostBack } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";

export interface PageConnectionOptions {
  request: WebPageRequest;
  onState(state: WebPageState): void;
  onNotice(notice: WebPageNotice): void;
  /** Called when no browser can be started. */
  onFailure(code: string | undefined): void;
  draw(picture: ImageBitmap): void;
}

export type PageConnection = ReturnType<typeof connectPage>;

const RETRY_MS = 1_000;
const log = createLogger("WebPage");

/** Between a pane and its page, which belongs to the host: pictures come, and what the person does goes. */
export function connectPage({ request, onState, onNotice, onFailure, draw }: PageConnectionOptions) {
  const { viewId } = request;
  const host = () => norvane()?.browserView ?? {};
  let size: WebPageSize = request;
  let { url } = request;
  let isEnded = false;
  /** Pictures take different times to unpack, and an older one must not cover a newer one. */
  let received = 0;
  let drawn = 0;

  const endings = [
    host().onFrame?.((frame) => void (frame.viewId === viewId && show(frame))),
    host().onState?.((change) => change.viewId === viewId && follow(change.state)),
    host().onNotice?.((notice) => notice.viewId === viewId && onNotice(notice)),
    onHostBack(() => void open()),
  ];
  void open();

  return {
    /** Opens the page, also after it has ended: it begins anew at its address. */
    open,
    input: (input: WebPageInput) => void host().input?.(viewId, input),
    async act(action: WebPageAction) {
      const answer = await host().act?.(viewId, action);
      if (answer?.success) return answer;
      if (answer?.code === "NOT_FOUND" && action.kind === "navigate") {
        ({ url } = action);
        await open();
      }
      return undefined;
    },
    resize(next: WebPageSize) {
      size = next;
      void host().act?.(viewId, { kind: "resize", ...next });
    },
    end() {
      isEnded = true;
      for (const end of endings) end?.();
      void host().leave?.(viewId);
    },
  };

  async function open(): Promise<void> {
    const answer = await host().open?.({ ...request, ...size, url });
    if (isEnded) return void host().leave?.(viewId);
    if (answer?.success) return follow(answer.state);
    // after its restart the host may hear in a moment who is signed in
    if (answer?.code === "SIGNED_OUT") return void setTimeout(() => isEnded || void open(), RETRY_MS);
    log.error("open:", answer?.error);
    onFailure(answer?.code);
  }

  function follow(state: WebPageState) {
    if (isEnded) return;
    url = state.url || url;
    onState(state);
  }

  async function show({ image }: WebPageFrame) {
    const place = ++received;
    const picture = await createImageBitmap(new Blob([image as BlobPart]));
    if (isEnded || place < drawn) return picture.close();
    drawn = place;
    draw(picture);
  }
}
