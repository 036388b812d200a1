/*
 * Turns a stored animation into the CSS that plays it. `resolveElementAnimation` finds the
 * keyframes by the effect's name and fills in the custom properties they read, such as offsets,
 * scale and angles; `animationStyle` adds duration and delay. Names are matched in lower case,
 * mostly by how they begin, and what isn't recognized still gets an animation, so a step of the
 * show doesn't fail over a name.
 */
import type { CSSProperties } from "react";
import { getAnimationPresetGroups } from "#protocol/slides/animations.ts";
import type { SlideAnimation } from "#protocol/slides/model.ts";

/** How an element moves, by the keyframes of `show.css`. */
export interface ElementAnimation {
  animationName: string;
  vars?: Readonly<Record<`--${string}`, string>>;
  timingFunction?: string;
  transformOrigin?: string;
}

const SWIFT = "cubic-bezier(0.215, 0.61, 0.355, 1)";
/**
 * Serves the warning alone; which keyframes an emphasis gets is decided by `EMPHASES`.
 */
const ATTENTION = new Set(
  getAnimationPresetGroups("attention").flatMap(({ effects }) =>
    effects.map(({ name }) => name.toLowerCase()),
  ),
);

/** The style of the layer that moves. */
export function animationStyle(animation: SlideAnimation): CSSProperties {
  const {
    animationName,
    timingFunction = "ease",
    transformOrigin,
    vars,
  } = resolveElementAnimation(animation);
  // "both" holds the first frame during the delay and the last one after the end; without it, an
  // element coming in would show before its turn. The cast is needed because `CSSProperties` has
  // no custom properties.
  return {
    ...vars,
    animationName,
    animationDuration: `${animation.duration}ms`,
    animationFillMode: "both",
    animationTimingFunction: timingFunction,
    transformOrigin,
    animationDelay: animation.delay ? `${animation.delay}ms` : undefined,
  } as CSSProperties;
}

export function resolveElementAnimation({
  type,
  effect,
}: Pick<SlideAnimation, "type" | "effect">): ElementAnimation {
  const name = effect.toLowerCase();
  const isOut = type === "out";
  // Puts together the name of the keyframes: "zoom" gives `kivslide-zoomMoveOut` for the type
  // "out" and `kivslide-zoomMoveIn` for any other.
  const move = (kind: string) => `kivslide-${kind}Move${isOut ? "Out" : "In"}`;
  const plain = { animationName: move("fade"), vars: { "--ts-x": "0%", "--ts-y": "0%" } };
  if (!name) return plain;
  // This has to come before the tests by name: "bounce" and "flip" are emphases too, and would
  // otherwise be taken for ways of coming in.
  if (type === "attention") {
    if (!ATTENTION.has(name)) console.warn("[slides] no such emphasis, it pulses:", effect);
    return getAttentionAnimation(name);
  }
  const offsets = (distance: number, leaves = isOut) => offsetsOf(name, distance, leaves);
  if (name.startsWith("fade")) return { animationName: move("fade"), vars: offsets(24) };
  if (name.startsWith("slide"))
    return { animationName: move("slide"), vars: offsets(100), timingFunction: SWIFT };
  if (/^(?:zoom|scale|shrink)/.test(name)) {
    // Coming in, "shrink" starts too large, at 1.3, and settles down to size; the other cases use
    // 0.3.
    const isLarge = !isOut && name.startsWith("shrink");
    return {
      animationName: move("zoom"),
      vars: { ...offsets(30), "--ts-scale-from": isLarge ? "1.3" : "0.3" },
    };
  }
  // `false` fixes the offsets to those of coming in, in line with the keyframes: a name ending in
  // "down" starts 36% above its place.
  if (name.startsWith("backin"))
    return {
      animationName: "kivslide-zoomMoveIn",
      vars: { ...offsets(36, false), "--ts-scale-from": "0.72" },
      timingFunction: "cubic-bezier(0.2, 0.7, 0.3, 1)",
    };
  if (name.startsWith("lightspeedin")) {
    const [x, from, mid] = name.endsWith("right")
      ? ["100%", "-24deg", "10deg"]
      : ["-100%", "24deg", "-10deg"];
    return {
      animationName: "kivslide-lightSpeedIn",
      vars: { "--ts-x": x!, "--ts-skew-from": from!, "--ts-skew-mid": mid! },
      timingFunction: SWIFT,
    };
  }
  if (name.startsWith("bounce")) {
    // "bounceIn" names no side, so both offsets are 0% and it grows from 0.3; "bounceInUp" starts
    // 120% below at full size.
    const vars = offsets(120);
    // from nowhere, it grows in its place
    const isInPlace = vars["--ts-x"] === "0%" && vars["--ts-y"] === "0%";
    return {
      animationName: move("bounce"),
      vars: { ...vars, "--ts-scale-from": isInPlace ? "0.3" : "1" },
      timingFunction: "cubic-bezier(0.34, 1.56, 0.64, 1)",
    };
  }
  // Going out, the rest of the name doesn't matter: it is half a turn about the middle. Only
  // coming in looks at the corners in `ROTATIONS`.
  if (name.startsWith("rotate"))
    return isOut
      ? {
          animationName: "kivslide-rotateMoveOut",
          transformOrigin: "center center",
          vars: { "--ts-rotate-from": "0deg", "--ts-rotate-to": "180deg" },
        }
      : getRotateInAnimation(name);
  if (name.includes("flip"))
    return { animationName: `kivslide-flip${isOut ? "Out" : "In"}${name.includes("y") ? "Y" : "X"}` };
  console.warn("[slides] no such effect, it fades:", effect);
  return plain;
}

/** The last word says which way it moves, but for "left" and "right", from where or to where. */
function offsetsOf(name: string, distance: number, leaves: boolean) {
  // Only a side at the very end of the name counts; without one, both offsets are 0%.
  const side = /(?:down|up|left|right)$/.exec(name)?.[0];
  const away = `${distance}%`;
  const back = `-${distance}%`;
  // Left and right keep their sign both ways, while up and down swap it. With a distance of 100,
  // "slideInUp" starts at 100%, below its place, and "slideOutUp" ends at -100%, above it;
  // "slideInLeft" and "slideOutLeft" both use -100%.
  return {
    "--ts-x": side === "left" ? back : side === "right" ? away : "0%",
    "--ts-y": side === "down" ? (leaves ? away : back) : side === "up" ? (leaves ? back : away) : "0%",
  };
}

const ROTATIONS: Readonly<Record<string, readonly [origin: string, from: string]>> = {
  rotateindownleft: ["left bottom", "-90deg"],
  rotateindownright: ["right bottom", "90deg"],
  rotateinupleft: ["left top", "90deg"],
  rotateinupright: ["right top", "-90deg"],
};

function getRotateInAnimation(name: string): ElementAnimation {
  // A plain "rotateIn" isn't in the table and makes half a turn about its middle.
  const [transformOrigin, from] = ROTATIONS[name] ?? ["center center", "-180deg"];
  return {
    animationName: "kivslide-rotateMoveIn",
    transformOrigin,
    vars: { "--ts-rotate-from": from, "--ts-rotate-to": "0deg" },
  };
}

/**
 * From the name in lower case to the spelling in the keyframes' name. "pulse" needs no entry,
 * being what a missing one falls back to.
 */
const EMPHASES: Readonly<Record<string, string>> = {
  bounce: "Bounce",
  shakex: "ShakeX",
  shakey: "ShakeY",
  wobble: "Wobble",
  swing: "Swing",
  headshake: "HeadShake",
  jello: "Jello",
  rubberband: "RubberBand",
  tada: "Tada",
  flash: "Flash",
  heartbeat: "HeartBeat",
  flip: "Flip",
};

/**
 * Swinging needs its pivot at the upper edge, like something hung up; the others keep the default
 * origin.
 */
const getAttentionAnimation = (name: string): ElementAnimation => ({
  animationName: `kivslide-attention${EMPHASES[name] ?? "Pulse"}`,
  ...(name === "swing" && { transformOrigin: "top center" }),
});
