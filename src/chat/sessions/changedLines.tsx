import type { TurnSummary } from "#protocol/agent/timeline.ts";

/** How many lines came and went: "+120 −40". */
export const ChangedLines = ({ insertions, deletions }: Pick<TurnSummary, "insertions" | "deletions">) => (
  <>
    {insertions > 0 && <span className="text-success"> +{insertions}</span>}
    {deletions > 0 && <span className="text-danger"> −{deletions}</span>}
  </>
);
