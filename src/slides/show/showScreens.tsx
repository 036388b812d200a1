/*
 * Holds the two texts that the show lays over its pages: a closing screen with a button to leave,
 * and a bar of key hints that removes itself after a set time.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Keys } from "#src/ui/keys.tsx";
import { HINT_LEAVES_MS } from "./values.ts";

/** What the show says after the last page. */
export function SlideshowEndScreen({ onExit }: { onExit: () => void }) {
  const { t } = useTranslation("kivslide");
  return (
    <div className="kivslide-show-end">
      <p>{t("slideshow.endTitle")}</p>
      <p>{t("slideshow.endSubtitle")}</p>
      <button
        type="button"
        data-slideshow-controls="true"
        onClick={(event) => {
          // Keeps the press from the click handler of the show around it, so that leaving is asked
          // for once.
          event.stopPropagation();
          onExit();
        }}
      >
        {t("slideshow.exit")}
      </button>
    </div>
  );
}

/** The keys of the show, for its first moments. */
export function SlideshowHintBar() {
  const { t } = useTranslation("kivslide");
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    // The fade below lasts equally long, so the bar goes when its animation has ended; change both
    // together.
    const timer = setTimeout(() => setOver(true), HINT_LEAVES_MS);
    return () => clearTimeout(timer);
  }, []);
  if (isOver) return null;
  // The first entry of each pair is also the React key, so it must not occur twice.
  const hints = [
    ["← →", t("slideshow.hintNavigate")],
    [" ", t("slideshow.hintNext")],
    ["Escape", t("slideshow.hintExit")],
  ];
  return (
    <div
      className="kivslide-show-hint"
      style={{ animation: `kivslide-hintFade ${HINT_LEAVES_MS}ms ease forwards` }}
    >
      {hints.map(([key, text]) => (
        <span key={key}>
          <Keys>{key!}</Keys>
          {text}
        </span>
      ))}
    </div>
  );
}
