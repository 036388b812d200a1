import { useTranslation } from "react-i18next";
import { type SyntheticEvent, useRef, useState } from "react";
import { cx } from "#src/ui/className.ts";
import { toLocalFileUrl } from "../localFileUrl.ts";
import { resolvePreviewKind } from "../previewKinds.ts";
import type { FilePreviewProps } from "./registry.ts";

export type MediaKind = "image" | "video" | "audio";

export interface MediaViewProps {
  kind: MediaKind;
  /** The address from which the browser draws or plays the file. */
  address: string;
  name: string;
  /** Whether the file shows on no sheet. */
  isInDark?: boolean;
  className?: string | undefined;
}

/** A picture, a film or a recording, as the browser shows them. */
export function MediaView({ kind, address, name, isInDark = false, className }: MediaViewProps) {
  const { t } = useTranslation("chat");
  const [failed, setFailed] = useState<string>();
  const onError = () => setFailed(address);
  const playing = useKeptPlace(address);
  if (failed === address) {
    // photographs of phones and old films are whole, but no browser shows them
    const isShown = resolvePreviewKind({ filename: name })?.previewKind === kind;
    const text =
      !isShown || kind === "audio"
        ? t("preview.typeUnsupported", "暂不支持预览此类型文件")
        : kind === "image"
          ? t("preview.imageLoadFailed", "图片加载失败")
          : t("attachment.videoLoadFailed", "视频加载失败");
    return <p className="m-auto p-4 text-muted">{text}</p>;
  }
  return (
    <div
      className={cx(
        "flex min-h-0 flex-1 overflow-auto p-4",
        isInDark && "dark-room pointer-events-none size-full *:pointer-events-auto",
        className,
      )}
    >
      {kind === "image" ? (
        <img
          src={address}
          alt={name}
          onError={onError}
          referrerPolicy="no-referrer"
          className="m-auto max-h-full max-w-full object-contain"
        />
      ) : kind === "video" ? (
        // oxlint-disable-next-line jsx-a11y/media-has-caption -- the person's own recording has none
        <video
          src={address}
          controls
          controlsList="nodownload"
          aria-label={name}
          onError={onError}
          {...playing}
          className="m-auto max-h-full max-w-full"
        />
      ) : (
        <div className="m-auto flex w-full max-w-120 flex-col gap-3">
          <p className="truncate text-center font-semibold">{name}</p>
          {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- as above */}
          <audio
            src={address}
            controls
            controlsList="nodownload"
            aria-label={name}
            onError={onError}
            {...playing}
            className="w-full"
          />
        </div>
      )}
    </div>
  );
}

/** Addresses run out: a film or recording that gets a new one goes on where it was. */
function useKeptPlace(address: string) {
  const [file] = address.split("?");
  const last = useRef({ file, seconds: 0, isPlaying: false });
  const note = ({ currentTarget: media }: SyntheticEvent<HTMLMediaElement>) => {
    // one that has just got its address tells of its beginning
    if (media.readyState > 0) last.current = { file, seconds: media.currentTime, isPlaying: !media.paused };
  };
  return {
    onTimeUpdate: note,
    onPlay: note,
    onPause: note,
    onLoadedMetadata({ currentTarget: media }: SyntheticEvent<HTMLMediaElement>) {
      const { seconds, isPlaying } = last.current;
      if (last.current.file !== file || seconds === 0) return;
      media.currentTime = seconds;
      if (isPlaying) void media.play().catch(() => {});
    },
  };
}

/** A film or sound from this computer. Drawn anew, it shows the file as it is then. */
export function LocalMediaPreview({
  kind,
  filePath,
  fileName,
  className,
}: FilePreviewProps & { kind: MediaKind }) {
  const [openedAt] = useState(() => Date.now());
  return (
    <MediaView
      kind={kind}
      address={toLocalFileUrl(filePath, openedAt)}
      name={fileName}
      className={className}
    />
  );
}
