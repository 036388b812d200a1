/*
 * Builds the animation timeline of a slide from its animation entries and inserts it into the
 * slide's XML. Each entry is first resolved to the shapes or the group it moves, then playOrder
 * sorts the effects into clicks and steps, and each effect becomes a node within its step. The
 * tree nests root, main sequence, click, step and effect. All time nodes take their ids from one
 * counter in applySlideAnimations, so the order in which they are created decides their numbers.
 * When no entry leads to a shape with an id, the slide is left as it was.
 */
import { playOrder } from "../../../show/playOrder.ts";
import { officeEffectOf, type OfficeEffect } from "./effects.ts";
import { descendantsOf, insertBefore, xml, type XmlElement } from "../xml.ts";
import type { AnimationPatch } from "./patches.ts";
import { findShape, nameOf } from "./shapeTree.ts";

type Attributes = Record<string, string | number | undefined>;
/** Each node has the next number, in the order in which they are made. */
type TimeNode = (attributes: Attributes, delay?: number | "indefinite") => XmlElement;

/**
 * An animation entry tied to the id that its shape has in the slide's XML, which the targets of
 * the timeline refer to.
 */
interface Effect extends AnimationPatch {
  shapeId: string;
  /** Which of the effects of its shape this is; only for shapes that can hold words. */
  group: number | undefined;
}

/**
 * The delay counts towards the length: an effect of 500 ms after a delay of 200 ms lasts 700 ms
 * for playOrder.
 */
const lengthOf = ({ durationMs, delayMs }: AnimationPatch) => delayMs + durationMs;

export function applySlideAnimations(slide: XmlElement, entries: readonly AnimationPatch[]): void {
  // Counts effects by shape id: the first effect of a shape gets 0, its second 1. The same number
  // goes to the effect's node and to its p:bldP entry, which have to agree.
  const groups = new Map<string, number>();
  const effects = entries
    .flatMap((each) => objectsOf(slide, each))
    .flatMap(([entry, shape]): Effect[] => {
      const shapeId = shape && nameOf(shape)?.attributes["id"];
      if (!shapeId) return [];
      const group = groups.get(shapeId) ?? 0;
      groups.set(shapeId, group + 1);
      return [{ ...entry, shapeId, group: shape.name === "p:sp" ? group : undefined }];
    });
  if (effects.length === 0) return;

  let lastId = 0;
  // A delay of 0 still writes a start condition; only a missing delay leaves it out.
  const node: TimeNode = (attributes, delay) =>
    xml("p:cTn", { id: ++lastId, ...attributes }, delay !== undefined && conditions({ delay }));
  // Returns the live children array of the new list, so whatever is pushed later lands in the tree
  // even though the list is already attached.
  const list = (parent: XmlElement) => {
    const children = xml("p:childTnLst");
    parent.children.push(children);
    return children.children;
  };

  // The root has to be made first and the sequence second: they get ids 1 and 2, and the condition
  // for starting with the page refers to the sequence by the number 2.
  const root = node({ dur: "indefinite", restart: "never", nodeType: "tmRoot" });
  const inRoot = list(root);
  const sequence = node({ dur: "indefinite", nodeType: "mainSeq" });
  const inSequence = list(sequence);
  for (const [at, click] of playOrder(effects, lengthOf).entries()) {
    // Each click group waits without end until the sequence advances. Its start conditions are its
    // first child, which is where the extra condition for the page's start is added.
    const waiting = node({ fill: "hold" }, "indefinite");
    // the first one may begin with the page
    if (at === 0 && click[0]?.effects[0]?.trigger !== "click")
      (waiting.children[0] as XmlElement).children.push(
        xml("p:cond", { evt: "onBegin", delay: 0 }, xml("p:tn", { val: 2 })),
      );
    const inClick = list(waiting);
    inSequence.push(xml("p:par", {}, waiting));
    for (const { effects: together, offset } of click) {
      // The offset delays the whole step within its click; the delay of a single effect sits one
      // level deeper, on the effect's own node.
      const step = node({ fill: "hold" }, offset);
      const inStep = list(step);
      inClick.push(xml("p:par", {}, step));
      for (const effect of together) inStep.push(buildEffectNode(effect, node, list));
    }
  }
  const onSlide = (evt: string) => xml("p:cond", { evt, delay: 0 }, xml("p:tgtEl", {}, xml("p:sldTgt")));
  inRoot.push(
    xml(
      "p:seq",
      { concurrent: 1, nextAc: "seek" },
      sequence,
      xml("p:prevCondLst", {}, onSlide("onPrev")),
      xml("p:nextCondLst", {}, onSlide("onNext")),
    ),
  );
  // words move as a whole with their shape
  const builds = effects.flatMap(({ shapeId: spid, group: grpId }) =>
    grpId === undefined ? [] : [xml("p:bldP", { spid, grpId, animBg: 1 })],
  );
  const timeline = xml("p:tnLst", {}, xml("p:par", {}, root));
  const timing = xml("p:timing", {}, timeline, builds.length > 0 && xml("p:bldLst", {}, builds));
  // The schema wants the timing ahead of the extension list.
  insertBefore(slide, timing, "p:extLst");
}

/** What moves: the group as a whole where there is one, else each for itself, side by side. */
function objectsOf(slide: XmlElement, entry: AnimationPatch): [AnimationPatch, XmlElement | undefined][] {
  const { others = [] } = entry;
  const shape = findShape(slide, entry);
  // Only a group that holds the first shape as a direct child counts. The entry then yields one
  // effect on the group, and the other members get none of their own.
  const group =
    others.length > 0 &&
    [...descendantsOf(slide, "p:grpSp")].find(({ children }) => children.includes(shape!));
  if (group) return [[entry, group]];
  return [
    [entry, shape],
    ...others.map((each) => [each, findShape(slide, each)] satisfies [unknown, unknown]),
  ];
}

const conditions = (attributes: Attributes) => xml("p:stCondLst", {}, xml("p:cond", attributes));

const NODES = { click: "clickEffect", meantime: "withEffect", auto: "afterEffect" } as const;

/**
 * The order of behaviours matters. An entering shape is made visible before its effect runs, while
 * a leaving one is hidden only once its effect is over, so 600 ms for an exit with that duration.
 * A pulse of 600 ms grows for 300 ms and shrinks back for 300 ms.
 */
function buildEffectNode(
  { type, effect, trigger, durationMs, delayMs, shapeId, group }: Effect,
  node: TimeNode,
  list: (parent: XmlElement) => XmlElement["children"],
): XmlElement {
  const preset = officeEffectOf(type, effect);
  const { presetID, presetClass, presetSubtype } = preset;
  // A trigger without an entry in NODES is treated as a click.
  const nodeType = NODES[trigger] ?? NODES.click;
  const own = node({ presetID, presetClass, presetSubtype, fill: "hold", grpId: group, nodeType }, delayMs);
  const behaviours = list(own);
  if (type === "in") {
    behaviours.push(buildVisibilitySet(shapeId, node, "visible"));
    behaviours.push(buildAnimEffect(preset, shapeId, node, durationMs));
  } else if (type === "out") {
    behaviours.push(buildAnimEffect(preset, shapeId, node, durationMs));
    behaviours.push(buildVisibilitySet(shapeId, node, "hidden", durationMs));
  } else behaviours.push(buildPulseScale(shapeId, node, durationMs));
  return xml("p:par", {}, own);
}

const target = (spid: string) => xml("p:tgtEl", {}, xml("p:spTgt", { spid }));

/**
 * Visibility switches in a single millisecond and is held afterwards; the delay is what lets an
 * exit play out before the shape disappears.
 */
const buildVisibilitySet = (shapeId: string, node: TimeNode, value: "visible" | "hidden", delay = 0) =>
  xml(
    "p:set",
    {},
    xml(
      "p:cBhvr",
      {},
      node({ dur: 1, fill: "hold" }, delay),
      target(shapeId),
      xml("p:attrNameLst", {}, xml("p:attrName", {}, "style.visibility")),
    ),
    xml("p:to", {}, xml("p:strVal", { val: value })),
  );

/**
 * The duration is rounded and kept at 1 ms or more, so an effect of length 0 still gets a valid
 * time.
 */
const buildAnimEffect = (
  { presetClass, filter }: OfficeEffect,
  shapeId: string,
  node: TimeNode,
  duration: number,
) =>
  xml(
    "p:animEffect",
    { transition: presetClass === "exit" ? "out" : "in", filter },
    xml("p:cBhvr", {}, node({ dur: Math.max(1, Math.round(duration)) }), target(shapeId)),
  );

/** An effect in which a shape grows by a tenth, and comes back. */
const buildPulseScale = (shapeId: string, node: TimeNode, duration: number) =>
  xml(
    "p:animScale",
    {},
    xml(
      "p:cBhvr",
      {},
      node({ dur: Math.max(1, Math.round(duration / 2)), autoRev: 1, fill: "hold" }),
      target(shapeId),
    ),
    xml("p:by", { x: 110_000, y: 110_000 }),
  );
