/*
 * Shows films and sound in the browser's players, or as still pictures. Each player hands its
 * element and its events to `useMediaAutoplay`, and what that returns goes on to `AutoplayNotice`,
 * whose button calls back into it. `MediaStill` has no player and so starts nothing.
 */
import { Play } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { useTranslation } from "react-i18next";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideAudioElement, SlideVideoElement } from "#protocol/slides/model.ts";
import { useAssetAddress } from "../assets.ts";
import { type MediaAutoplay, useMediaAutoplay } from "./useMediaAutoplay.ts";

/** Films and sound, with the browser's own players. */

export function VideoElementView({ element }: { element: SlideVideoElement }) {
  const { src, poster = "", autoplay, loop } = element;
  // `poster` is "" when there is none, so that both hooks run on each render, as React requires.
  const [address, cover] = [useAssetAddress(src), useAssetAddress(poster)];
  const media = useRef<HTMLVideoElement>(null);
  // The poster is part of the key, so another poster also makes autoplay begin anew.
  const playing = useMediaAutoplay(media, { autoplay, src: `${src}|${poster}`, allowMutedRetry: true });
  return (
    <div className="kivslide-media">
      {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- what people put in has none */}
      <video
        ref={media}
        src={address}
        poster={cover}
        autoPlay={autoplay}
        loop={loop}
        controls
        playsInline
        preload="metadata"
        onCanPlay={() => void playing.onCanPlay()}
        onPlaying={playing.onPlaying}
      />
      <AutoplayNotice {...playing} />
    </div>
  );
}

export function AudioElementView({ element }: { element: SlideAudioElement }) {
  const { src, autoplay, loop, color } = element;
  const address = useAssetAddress(src);
  const media = useRef<HTMLAudioElement>(null);
  // No muted retry here: sound without sound would give nothing. A refused start leads straight to
  // the button.
  const playing = useMediaAutoplay(media, { autoplay, src });
  return (
    <div className="kivslide-media kivslide-audio">
      <AudioNote color={color} />
      {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- what people put in has none */}
      <audio
        ref={media}
        src={address}
        autoPlay={autoplay}
        loop={loop}
        controls
        preload="metadata"
        onCanPlay={() => void playing.onCanPlay()}
        onPlaying={playing.onPlaying}
      />
      <AutoplayNotice {...playing} />
    </div>
  );
}

/** A film or sound in small copies and on paper. */
export function MediaStill({ element }: { element: SlideVideoElement | SlideAudioElement }) {
  // The hook has to run before the branch below, so for sound it is called with nothing to look
  // up.
  const cover = useAssetAddress(element.type === "video" ? element.poster : undefined);
  if (element.type === "audio")
    return (
      <div className="kivslide-media kivslide-audio">
        <AudioNote color={element.color} />
      </div>
    );
  // Without a cover only the play sign is shown.
  return (
    <div className="kivslide-media">
      {cover && <img src={cover} alt="" decoding="async" />}
      <span className="kivslide-play">
        <Play size={20} fill="currentColor" aria-hidden />
      </span>
    </div>
  );
}

/**
 * A colour that `cssColor` gives nothing for becomes grey.
 */
const AudioNote = ({ color }: { color: string }) => (
  <span aria-hidden style={{ fontSize: 32, lineHeight: 1, color: cssColor(color) ?? "#666666" }}>
    ♪
  </span>
);

/** Says why nothing is heard, and offers to change that. */
function AutoplayNotice({ autoplayBlocked, autoplayMuted, retryPlay }: MediaAutoplay): ReactNode {
  const { t } = useTranslation("kivslide");
  // Both flags are set when the muted retry was refused as well; the texts for blocked then win,
  // since nothing plays at all.
  if (!autoplayBlocked && !autoplayMuted) return null;
  return (
    <div className="kivslide-autoplay" data-canvas-ui="true">
      {autoplayBlocked ? t("slideshow.autoplayRestricted") : t("slideshow.autoplayMuted")}
      <button
        type="button"
        onMouseDown={(event) => event.stopPropagation()}
        onClick={(event) => {
          // Keeps the click from handlers further up, as the button does with the mouse press
          // before it.
          event.stopPropagation();
          // Called directly within the click, which browsers take as leave to play with sound.
          void retryPlay({ withSound: true });
        }}
      >
        {autoplayBlocked ? t("slideshow.clickToPlay") : t("slideshow.unmute")}
      </button>
    </div>
  );
}
