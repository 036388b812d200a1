/*
 * Holds the catalogue of effects by animation type, and checks effects against it. Small tables of
 * names and labels become groups of presets once, while the module loads. Both the lists for
 * people and normalizeEffect read the same PRESETS, so an effect that is added there is offered
 * and accepted at once.
 */
import type { AnimationType } from "./model.ts";

interface AnimationPreset {
  name: string;
  /** Where the catalogue of texts has none. */
  label: string;
  /**
   * The same as the name in each preset that group() makes.
   */
  animationName: string;
}

export interface AnimationPresetGroup {
  /**
   * Unique only within one type: "bounce" stands under all three.
   */
  groupKey: string;
  groupName: string;
  effects: readonly AnimationPreset[];
}

/**
 * Labels by effect name; the order of the keys is the order within the group.
 */
type Effects = Readonly<Record<string, string>>;

/** What brings an element onto the page. */
const entranceAnimationPresets: readonly AnimationPresetGroup[] = [
  group("fade", "淡入", {
    fadeIn: "淡入",
    fadeInDown: "向下淡入",
    fadeInUp: "向上淡入",
    fadeInLeft: "向右淡入",
    fadeInRight: "向左淡入",
  }),
  group("zoom", "缩放", {
    zoomIn: "放大",
    zoomInDown: "向下放大",
    zoomInUp: "向上放大",
    zoomInLeft: "从左放大",
    zoomInRight: "从右放大",
  }),
  group("bounce", "弹跳", {
    bounceIn: "弹入",
    bounceInDown: "向下弹入",
    bounceInUp: "向上弹入",
    bounceInLeft: "从左弹入",
    bounceInRight: "从右弹入",
  }),
  group("slide", "滑入", {
    slideInDown: "向下滑入",
    slideInUp: "向上滑入",
    slideInLeft: "从左滑入",
    slideInRight: "从右滑入",
  }),
  group("rotate", "旋转", {
    rotateIn: "旋转进入",
    rotateInDownLeft: "左下旋入",
    rotateInDownRight: "右下旋入",
    rotateInUpLeft: "左上旋入",
    rotateInUpRight: "右上旋入",
  }),
  group("flip", "翻转", { flipInX: "水平翻入", flipInY: "垂直翻入" }),
  group("other", "其他", {
    backInDown: "后方向下进入",
    backInUp: "后方向上进入",
    backInLeft: "后方从左进入",
    backInRight: "后方从右进入",
    lightSpeedInRight: "光速从右进入",
    lightSpeedInLeft: "光速从左进入",
  }),
];

/**
 * The Record type makes the compiler ask for an entry here, and in PLAINEST, for each
 * AnimationType.
 */
const PRESETS: Readonly<Record<AnimationType, readonly AnimationPresetGroup[]>> = {
  in: entranceAnimationPresets,
  out: [
    group("fade", "淡变", {
      fadeOut: "淡出",
      fadeOutDown: "向下淡出",
      fadeOutUp: "向上淡出",
      fadeOutLeft: "向左淡出",
      fadeOutRight: "向右淡出",
    }),
    group("zoom", "缩放", {
      zoomOut: "缩小",
      zoomOutDown: "向下缩小",
      zoomOutUp: "向上缩小",
      zoomOutLeft: "向左缩小",
      zoomOutRight: "向右缩小",
    }),
    group("bounce", "弹跳", {
      bounceOut: "弹出",
      bounceOutDown: "向下弹出",
      bounceOutUp: "向上弹出",
      bounceOutLeft: "向左弹出",
      bounceOutRight: "向右弹出",
    }),
    group("slide", "滑动", {
      slideOutDown: "向下滑出",
      slideOutUp: "向上滑出",
      slideOutLeft: "向左滑出",
      slideOutRight: "向右滑出",
    }),
  ],
  attention: [
    group("bounce", "弹跳", { bounce: "弹跳" }),
    group("shake", "震动", {
      shakeX: "左右震动",
      shakeY: "上下震动",
      wobble: "摇摆",
      swing: "摆动",
      headShake: "摇头",
      jello: "果冻",
      rubberBand: "橡皮筋",
      tada: "Tada",
    }),
    group("flip", "翻转", { flip: "翻转" }),
    group("other", "其他", { flash: "闪烁", pulse: "脉冲", heartBeat: "心跳" }),
  ],
};

/** The groups of effects in the order in which people see them. */
export const getAnimationPresetGroups = (type: AnimationType): readonly AnimationPresetGroup[] =>
  PRESETS[type];

/**
 * Each of these also stands in PRESETS under its own type, so what normalizeEffect falls back to
 * is itself a known effect.
 */
const PLAINEST: Readonly<Record<AnimationType, string>> = {
  in: "fadeIn",
  out: "fadeOut",
  attention: "pulse",
};

/** Reads an effect. One that nobody knows becomes the plainest of its type. */
export function normalizeEffect(type: AnimationType, effect: unknown): string {
  // Only effects of the given type count: "fadeIn" asked for as "out" becomes "fadeOut". Names are
  // compared strictly, so a value that is no string matches none, and the cast below holds.
  const isKnown = PRESETS[type].some(({ effects }) => effects.some(({ name }) => name === effect));
  return isKnown ? (effect as string) : PLAINEST[type];
}

/**
 * Has to stay a function declaration: the tables above call it while the module loads, and a const
 * down here would not be initialized by then.
 */
function group(groupKey: string, groupName: string, effects: Effects): AnimationPresetGroup {
  const presets = Object.entries(effects).map(([name, label]) => ({ name, label, animationName: name }));
  return { groupKey, groupName, effects: presets };
}
