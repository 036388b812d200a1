/*
 * Puts one transition into the XML of a slide, looked up by turning mode, in place of any that is
 * there.
 */
import type { SlideTurningMode } from "#protocol/slides/model.ts";
import { insertBefore, removeChildren, xml, type XmlElement } from "../xml.ts";

const LOOKS: Readonly<
  Partial<Record<SlideTurningMode, readonly [name: string, attributes?: Record<string, string>]>>
> = {
  slideX: ["push", { dir: "l" }],
  slideX3D: ["push", { dir: "l" }],
  slideY: ["push", { dir: "d" }],
  slideY3D: ["push", { dir: "d" }],
  rotate: ["wheel", { spokes: "4" }],
  scale: ["zoom", { dir: "in" }],
  scaleReverse: ["zoom", { dir: "out" }],
  scaleX: ["split", { orient: "horz", dir: "out" }],
  scaleY: ["split", { orient: "vert", dir: "out" }],
};

/** How the page comes in. */
export function applySlideTransition(slide: XmlElement, mode: SlideTurningMode): void {
  // A mode without an entry in the table gets a plain fade.
  const [name, attributes] = LOOKS[mode] ?? ["fade"];
  removeChildren(slide, "p:transition");
  const transition = xml("p:transition", { spd: "med", advClick: 1 }, xml(`p:${name}`, attributes));
  // The schema of a slide wants the transition ahead of its timing and its extension list.
  insertBefore(slide, transition, "p:timing", "p:extLst");
}
