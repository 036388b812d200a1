import { isSame } from "#protocol/slides/same.ts";
import type { AnimationPatch, PptxPatchSet } from "./patches.ts";

/**
 * Office programs animate a group as a whole, and nothing within it. So what moves all members at once becomes one animation
 * of their group, and members that move for themselves belong to none there.
 */
export function animateGroups(
  groups: PptxPatchSet["groups"],
  animations: readonly AnimationPatch[],
): Pick<PptxPatchSet, "groups" | "slideAnimations"> {
  const kept = new Array<PptxPatchSet["groups"][number]>();
  let joined = [...animations];
  for (const group of groups) {
    const ids = new Set(group.elements.map(({ id }) => id));
    const next = joinRuns(joined, ids);
    if (!next) continue;
    kept.push(group);
    joined = next;
  }
  return { groups: kept, slideAnimations: joined };
}

/** Joins effects of groups; nothing when some of these elements move without the others. */
function joinRuns(
  animations: readonly AnimationPatch[],
  ids: ReadonlySet<string>,
): AnimationPatch[] | undefined {
  const joined = new Array<AnimationPatch>();
  for (let at = 0; at < animations.length; at++) {
    const first = animations[at]!;
    if (!ids.has(first.id)) {
      joined.push(first);
      continue;
    }
    const run = animations.slice(at, at + ids.size);
    const others = run.slice(1);
    const isWhole = new Set(run.map(({ id }) => id)).size === ids.size && run.every(({ id }) => ids.has(id));
    if (
      !isWhole ||
      !others.every((each) => each.trigger === "meantime" && isSame(lookOf(each), lookOf(first)))
    )
      return undefined;
    joined.push({ ...first, others });
    at += others.length;
  }
  return joined;
}

const lookOf = ({ type, effect, durationMs, delayMs }: AnimationPatch) => [type, effect, durationMs, delayMs];
