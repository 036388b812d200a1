import {
  AudioLines,
  ChevronRight,
  Clock,
  Film,
  Image,
  Layers,
  type LucideIcon,
  Monitor,
  Type,
} from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";
import { Picture } from "#src/ui/picture.tsx";
import { useKeptOpen } from "../kept.ts";
import { formatClock } from "../subagents/useLiveElapsedMs.ts";
import { countElements, type Scene, type Screenshot, type Timeline } from "./readMedia.ts";

export interface MediaViewProps {
  /** The id of the call. */
  id: string;
  media: Screenshot | Timeline;
  /** Whether the answer has brought pictures, which show above. */
  hasPicture: boolean;
}

export const MediaView = ({ id, media, hasPicture }: MediaViewProps) =>
  media.kind === "timeline" ? (
    <VideoTimelineCard id={id} timeline={media} />
  ) : (
    <ScreenshotCard id={id} shot={media} hasPicture={hasPicture} />
  );

function ScreenshotCard({ id, shot, hasPicture }: { id: string; shot: Screenshot; hasPicture: boolean }) {
  const { t } = useTranslation("chat");
  const { address, path, width, height, format, bytes, isCompressed, tree, elementCount, mode } = shot;
  const facts = [
    width && height && `${width} × ${height}`,
    format?.toUpperCase(),
    bytes && formatFileSize(bytes),
    isCompressed && t("card.compressed", "已压缩"),
  ];
  return (
    <Frame icon={Monitor} title={t("card.capture_screenshot", "屏幕截图")} facts={facts}>
      {address ? (
        <div className="p-3">
          <Picture src={address} alt={t("card.capture_screenshot", "屏幕截图")} />
        </div>
      ) : (
        path && !hasPicture && <p className="p-3 font-mono text-sm break-all text-muted">{path}</p>
      )}
      {tree && (
        <Fold
          id={`${id}:tree`}
          title={[
            t("card.ui_tree", "UI 元素树"),
            elementCount !== undefined && `(${elementCount} ${t("card.elements", "个元素")})`,
            mode && `[${mode}]`,
          ]
            .filter(Boolean)
            .join(" ")}
        >
          <pre className="max-h-50 overflow-auto px-3 pb-2 font-mono text-sm whitespace-pre">{tree}</pre>
        </Fold>
      )}
    </Frame>
  );
}

function VideoTimelineCard({ id, timeline }: { id: string; timeline: Timeline }) {
  const { t } = useTranslation("chat");
  const { seconds, resolution, fps, sceneCount, elementCount, scenes } = timeline;
  return (
    <Frame
      icon={Film}
      title={t("card.video_get_timeline", "视频时间线")}
      facts={[resolution, fps !== undefined && `${fps} fps`]}
      aside={
        seconds !== undefined && (
          <>
            <Clock size={12} aria-hidden />
            {formatClock(seconds * 1_000)}
          </>
        )
      }
    >
      <p className="px-3 py-1 text-sm text-muted">
        {t("card.video_scenes", "片段：{{total}}", { total: sceneCount })} ·{" "}
        {t("card.video_elements", "元素：{{total}}", { total: elementCount })}
      </p>
      {scenes.length === 0 ? (
        <p className="px-3 pb-2 text-muted">{t("card.video_no_scenes", "没有片段")}</p>
      ) : (
        <div className="max-h-80 divide-y divide-line overflow-y-auto">
          {scenes.map((scene, place) => (
            <VideoSceneRow key={place} id={`${id}:scene ${place}`} scene={scene} place={place} />
          ))}
        </div>
      )}
    </Frame>
  );
}

function VideoSceneRow({ id, scene, place }: { id: string; scene: Scene; place: number }) {
  const { t } = useTranslation("chat");
  const { name, isMain, trackCount, tracks } = scene;
  return (
    <Fold
      id={id}
      isOpenFirst={place === 0}
      title={name ?? t("card.video_scene", "片段 {{number}}", { number: place + 1 })}
      badge={isMain && t("card.video_main_scene", "主")}
      aside={`${t("card.video_tracks", "轨道：{{total}}", { total: trackCount })} · ${t("card.video_elements", "元素：{{total}}", { total: countElements(scene) })}`}
    >
      <ul className="pb-1 text-sm">
        {tracks.map(({ type, name: track, elementCount }, line) => {
          const Icon = TRACKS.find(([kind]) => kind.test(type))?.[1] ?? Layers;
          return (
            <li key={line} className="flex items-center gap-2 py-0.5 pr-3 pl-9">
              <Icon size={14} aria-hidden className="shrink-0 text-muted" />
              <span className="min-w-0 flex-1 truncate">{track}</span>
              <span className="text-muted tabular-nums">{elementCount}</span>
            </li>
          );
        })}
      </ul>
    </Fold>
  );
}

const TRACKS: readonly (readonly [RegExp, LucideIcon])[] = [
  [/video/i, Film],
  [/audio|music|sound|voice/i, AudioLines],
  [/text|title|caption|subtitle/i, Type],
  [/image|picture|photo/i, Image],
];

interface FrameProps {
  icon: LucideIcon;
  title: string;
  facts: readonly (string | number | false | undefined)[];
  aside?: ReactNode;
  children: ReactNode;
}

const Frame = ({ icon: Icon, title, facts, aside, children }: FrameProps) => (
  <section
    aria-label={title}
    className="divide-y divide-line overflow-hidden rounded-card border border-line"
  >
    <header className="flex items-center gap-2 px-3 py-1.5">
      <Icon size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="truncate">{title}</span>
      <span className="ml-auto flex shrink-0 items-center gap-1 font-mono text-sm text-muted">
        {facts.filter(Boolean).join(" · ")} {aside}
      </span>
    </header>
    {children}
  </section>
);

interface FoldProps {
  id: string;
  title: string;
  badge?: string | false;
  aside?: string;
  isOpenFirst?: boolean;
  children: ReactNode;
}

function Fold({ id, title, badge, aside, isOpenFirst = false, children }: FoldProps) {
  const [isOpen, setOpen] = useKeptOpen(id, isOpenFirst);
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex w-full items-center gap-2 px-3 py-1.5 text-left -outline-offset-2 hover:bg-hover"
      >
        <ChevronRight size={14} aria-hidden className={cx("shrink-0 text-muted", isOpen && "rotate-90")} />
        <span className="truncate">{title}</span>
        {badge && <Badge tone="accent">{badge}</Badge>}
        {aside && <span className="ml-auto shrink-0 text-sm text-muted tabular-nums">{aside}</span>}
      </button>
      {isOpen && children}
    </div>
  );
}
