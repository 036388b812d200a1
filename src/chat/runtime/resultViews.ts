import type { ComponentType } from "react";

export interface ResultViewProps {
  /** What the agent's tool says of the result. */
  payload: Readonly<Record<string, unknown>>;
  sessionId: string;
  /** The id of the result's block. */
  id: string;
  /** Where links and files open. */
  tabScopeKey: string | null;
}

const views = new Map<string, ComponentType<ResultViewProps>>();

/**
 * How something is drawn that an agent hands over besides words, by its `kind`. A later registration takes the place of
 * an earlier one. Kinds without a view show their summary.
 */
export function registerResultView(kind: string, view: ComponentType<ResultViewProps>): void {
  views.set(kind, view);
}

export const resultViewOf = (kind: string): ComponentType<ResultViewProps> | undefined => views.get(kind);
