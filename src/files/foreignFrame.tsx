import { ImageIcon } from "lucide-react";
import { use, useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { FRAME_READY, type FrameContent, type FrameKind } from "#protocol/host/content.ts";
import { norvane } from "#src/bridge/host.ts";
import { isRecord } from "#src/bridge/values.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { LinkContext } from "#src/ui/linkContext.ts";
import { runFromFrame } from "#src/ui/shortcuts.ts";

export type ForeignFrameProps = FrameLook &
  ({ kind: Exclude<FrameKind, "docx">; html: string } | { kind: "docx"; bytes: Uint8Array });

interface FrameLook {
  /** The frame's name for screen readers. */
  title: string;
  /**
   * What its scripts send to the page around them, and whether the person has just pressed in it. Anybody may have
   * written it.
   */
  onMessage?: ((data: unknown, isPressed: boolean) => void) | undefined;
  /** A message for the content's scripts, sent whenever it changes. */
  message?: unknown;
  className?: string | undefined;
  /** The place of a page in its site, for one of several files of this computer, so that it finds the others. */
  site?: SitePlace | undefined;
}

interface SitePlace {
  key: string;
  path: string;
}

/**
 * Shows HTML, or a word processor's document, that anybody may have written. Scripts in it reach neither Norvane nor its
 * cookie, nor anything else but what the kind allows.
 */
export function ForeignFrame(props: ForeignFrameProps) {
  const { kind, title, onMessage, message, className, site } = props;
  const given = props.kind === "docx" ? props.bytes : props.html;
  const [current, setCurrent] = useState({ given, kind, number: 0 });
  if (current.given !== given || current.kind !== kind)
    setCurrent({ given, kind, number: current.number + 1 });
  const startAgain = () => setCurrent({ ...current, number: current.number + 1 });
  // each content gets a page of its own
  return (
    <Frame
      key={current.number}
      {...{ kind, given, title, onMessage, message, className, site }}
      onStartAgain={startAgain}
    />
  );
}

interface FrameProps extends FrameLook {
  kind: FrameKind;
  given: string | Uint8Array;
  onStartAgain: () => void;
}

function Frame({
  given,
  title,
  kind,
  onMessage,
  message,
  className,
  site: { key: siteKey, path: sitePath } = NO_SITE,
  onStartAgain,
}: FrameProps) {
  const [shown, setShown] = useState<readonly string[]>([]);
  const [refused, setRefused] = useState<readonly string[]>([]);
  const [isStopped, setStopped] = useState(false);
  const openLink = use(LinkContext);
  const hear = useEffectEvent((data: unknown, frame: HTMLIFrameElement) => {
    const keys = isRecord(data) && data["norvane:keys"];
    if (isRecord(keys)) return void (isPressed(frame) && runFromFrame(frame, keys));
    const wish = kind !== "closed" && isRecord(data) ? data : {};
    const [origin, link] = [wish["norvane:refused"], wish["norvane:open"]];
    if (typeof origin === "string") {
      if (refused.length < MOST_ASKED && !refused.includes(origin)) setRefused([...refused, origin]);
    } else if (typeof link === "string") {
      if (/^(https?|mailto):/i.test(link) && isPressed(frame)) openLink(link, true);
    } else onMessage?.(data, isPressed(frame));
  });
  const [isFilled, setFilled] = useState(false);
  const place = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    const frame = place.current;
    if (!frame) return undefined;
    let wasFilled = false;
    const isFlood = floodGate();
    const listen = ({ source, data }: MessageEvent) => {
      if (source !== frame.contentWindow) return;
      if (isFlood()) return setStopped(true);
      if (data !== FRAME_READY) return hear(data, frame);
      // once: what has led its frame elsewhere gets nothing there
      const content: FrameContent = typeof given === "string" ? { html: given } : { bytes: given };
      if (!wasFilled) frame.contentWindow?.postMessage(content, "*");
      wasFilled = true;
      setFilled(true);
    };
    window.addEventListener("message", listen);
    const content = norvane()?.content;
    const address = siteKey
      ? content?.siteAddress?.(siteKey, sitePath, shown)
      : content?.frameAddress?.(kind, shown);
    frame.src = address ?? "about:blank";
    return () => window.removeEventListener("message", listen);
  }, [given, kind, shown, siteKey, sitePath]);
  useEffect(() => {
    if (isFilled && message !== undefined) place.current?.contentWindow?.postMessage(message, "*");
  }, [isFilled, message]);
  if (isStopped) return <Stopped className={className} onRetry={onStartAgain} />;
  const waiting = refused.filter((place) => !shown.includes(place));
  return (
    <div className={cx("flex min-h-0 flex-col", className)}>
      {waiting.length > 0 && <Refused places={waiting} onShow={(place) => setShown([...shown, place])} />}
      <iframe
        ref={place}
        title={title}
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        className={cx(
          "min-h-0 w-full flex-1 border-0",
          // pages that set no colours count on these
          kind !== "docx" && "bg-white scheme-light",
        )}
      />
    </div>
  );
}

const NO_SITE: SitePlace = { key: "", path: "" };
const MOST_ASKED = 5;
/** How many messages within a second are too many: the window would have time for nothing else. */
const FLOOD = 2_000;

function floodGate(): () => boolean {
  let [second, heard] = [0, 0];
  return () => {
    const now = Math.floor(performance.now() / 1_000);
    if (now !== second) [second, heard] = [now, 0];
    return ++heard > FLOOD;
  };
}

/** An address can carry away what the content knows, so that no script opens one by itself. */
const isPressed = (frame: HTMLIFrameElement): boolean =>
  navigator.userActivation.isActive && document.activeElement === frame;

function Stopped({ className, onRetry }: { className: string | undefined; onRetry: () => void }) {
  const { t } = useTranslation("context");
  return (
    <EmptyState
      className={cx("m-auto", className)}
      title={t("file.stopped", "此页面让窗口变慢，已停止")}
      action={<Button onClick={onRetry}>{t("folder.pathMissing.retry", "重试")}</Button>}
    />
  );
}

/** Loading something tells its server whatever the address holds: the person decides. */
function Refused({ places, onShow }: { places: readonly string[]; onShow: (place: string) => void }) {
  const t = useKitTexts();
  return (
    <div className="flex flex-wrap gap-1 p-1">
      {places.map((place) => (
        <Button
          key={place}
          size="small"
          icon={<ImageIcon size={14} aria-hidden />}
          onClick={() => onShow(place)}
        >
          <span className="truncate">
            {t("markdown.showPicture", { host: URL.parse(place)?.host ?? place })}
          </span>
        </Button>
      ))}
    </div>
  );
}
