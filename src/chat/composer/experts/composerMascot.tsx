import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { focusComposer } from "../focusComposer.ts";

const GREETING = { duration: 900, easing: "ease-in-out" };

/** Sits on the message of a child's new task, waves at a press, and hands over the pen. */
export function ComposerMascot() {
  const { t } = useTranslation("chat");
  const picture = useRef<SVGSVGElement>(null);
  const greet = () => {
    focusComposer(null);
    const part = (name: string) => picture.current!.querySelector(`[data-part="${name}"]`)!;
    const stars = part("stars");
    // one greeting at a time
    if (stars.getAnimations().length > 0) return;
    stars.animate({ opacity: [0, 1, 1, 0] }, GREETING);
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    part("arm").animate({ rotate: ["0deg", "-50deg", "-20deg", "-50deg", "0deg"] }, GREETING);
    part("body").animate({ translate: ["0 0", "0 -3px", "0 0"] }, { ...GREETING, duration: 300 });
  };
  return (
    <button
      type="button"
      aria-label={t("input.mascotGreetingAction", "和吉祥物打个招呼")}
      onClick={greet}
      className="-mb-1.5 shrink-0 rounded-card"
    >
      <svg ref={picture} viewBox="0 0 72 56" width={72} height={56} aria-hidden className="block">
        <g data-part="stars" opacity={0} className="fill-warning-mark">
          <path d="M60 4l1.8 5 5 1.8-5 1.8L60 17.6l-1.8-5-5-1.8 5-1.8z" />
          <path d="M9 12l1.2 3.4 3.4 1.2-3.4 1.2L9 21.2l-1.2-3.4-3.4-1.2 3.4-1.2z" />
        </g>
        <g data-part="body">
          <path
            d="M33 17c-1-7-6-10-13-10 0 7 5 11 13 10zM33 17c0-6 4-9 11-9 0 7-4 10-11 9z"
            className="fill-success"
          />
          <path
            data-part="arm"
            d="M52 42c5 0 9-3 10-9"
            fill="none"
            strokeWidth={6}
            strokeLinecap="round"
            className="origin-[52px_42px] stroke-mark"
          />
          <path d="M33 16c14 0 22 11 22 25v15H11V41c0-14 8-25 22-25z" className="fill-mark" />
          <g className="fill-white" opacity={0.35}>
            <ellipse cx={19} cy={43} rx={4} ry={2.5} />
            <ellipse cx={47} cy={43} rx={4} ry={2.5} />
          </g>
          <g className="fill-black">
            <ellipse cx={25} cy={36} rx={3} ry={4} />
            <ellipse cx={41} cy={36} rx={3} ry={4} />
          </g>
          <g className="fill-white">
            <circle cx={26} cy={34.5} r={1.2} />
            <circle cx={42} cy={34.5} r={1.2} />
          </g>
          <path
            d="M29 43c2 3 6 3 8 0"
            fill="none"
            strokeWidth={2}
            strokeLinecap="round"
            className="stroke-black"
          />
        </g>
      </svg>
    </button>
  );
}
