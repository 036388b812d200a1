import type { Node } from "@tiptap/pm/model";
import { EditorState, type Transaction } from "@tiptap/pm/state";
import { type Mappable, Mapping, ReplaceStep, type Step, StepMap } from "@tiptap/pm/transform";
import { narrow } from "./narrowRemote.ts";

type Range = readonly [from: number, to: number];

/** What takes a person's edit back, and knows what others have written within it since. */
class Back extends ReplaceStep {
  private others: readonly Range[] = [];

  static of({ from, to, slice }: ReplaceStep, others: readonly Range[] = []): Back {
    const back = new Back(from, to, slice);
    back.others = others;
    return back;
  }

  override map(mapping: Mappable): Back | null {
    const mapped = super.map(mapping) as ReplaceStep | null;
    if (!mapped || !(mapping instanceof Mapping)) return mapped && Back.of(mapped, this.others);
    const others = this.others.map(([from, to]): Range => [mapping.map(from, 1), mapping.map(to, -1)]);
    // where its words stood before each of the changes, from the last one on
    let [start, end] = [mapped.from, mapped.to];
    for (let at = mapping.to - 1; at >= mapping.from; at--) {
      const map = mapping.maps[at]!;
      const since = mapping.slice(at + 1, mapping.to);
      // the person's own later steps have been taken back already
      if (mapping.getMirror(at) === undefined)
        map.forEach((_from, _to, from, to) => {
          if (from < end && to > start) others.push([since.map(from, 1), since.map(to, -1)]);
        });
      const before = map.invert();
      [start, end] = [before.map(start, -1), before.map(end, 1)];
    }
    const within = others.filter(([from, to]) => from < to && from >= mapped.from && to <= mapped.to);
    return Back.of(mapped, within);
  }

  override merge(other: Step): Back | null {
    const merged = this.others.length === 0 ? (super.merge(other) as ReplaceStep | null) : null;
    return merged && Back.of(merged);
  }

  /** The same without what others have written; nothing where only that would go. */
  leavingOthers(doc: Node): Step | undefined {
    const words = this.others.filter(([from, to]) => doc.textBetween(from, to, "", " ") !== "");
    if (words.length === 0 || this.slice.size > 0) return this;
    const own: Range[] = [];
    let start = this.from;
    for (const [from, to] of words.toSorted(([one], [next]) => one - next)) {
      own.push([start, from]);
      start = Math.max(start, to);
    }
    own.push([start, this.to]);
    return deleteAll(
      doc,
      own.filter(([from, to]) => from < to && doc.resolve(from).sameParent(doc.resolve(to))),
    );
  }
}

/** One step that deletes these parts, each of which lies within a line or between lines. */
function deleteAll(doc: Node, ranges: readonly Range[]): Step | undefined {
  const state = EditorState.create({ doc });
  const { tr } = state;
  for (const [from, to] of ranges.toReversed()) tr.delete(from, to);
  const step = narrow(tr, state).steps[0];
  const map = new StepMap(ranges.flatMap(([from, to]) => [from, to - from, 0]));
  // an emptied text gets a line again
  if (step && map.map(doc.content.size) === tr.doc.content.size) step.getMap = () => map;
  return step;
}

/** From now on, what takes these steps back leaves others' words. */
export function markOwn({ steps }: Transaction): void {
  for (const step of steps)
    if (step instanceof ReplaceStep)
      step.invert = (doc) => Back.of(ReplaceStep.prototype.invert.call(step, doc) as ReplaceStep);
}

export const leavingOthers = (step: Step, doc: Node): Step | undefined =>
  step instanceof Back ? step.leavingOthers(doc) : step;
