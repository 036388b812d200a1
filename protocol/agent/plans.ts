/** What an agent sets out before it works, for the person to have it carried out. */
export interface PlanProposal {
  plan_ref: PlanRef;
  plan_name: string;
  /** What the plan is about, in one or two sentences. */
  overview: string;
  todos: PlannedTodo[];
  /** The whole of it, in Markdown; empty where it stands elsewhere. */
  body: string;
}

/** Where a plan stands: in the call that proposed it, in a document, or in a file. */
export type PlanRef =
  | { kind: "call"; id: string }
  | { kind: "document"; document_id: string }
  | { kind: "file"; path: string };

export interface PlannedTodo {
  id: string;
  content: string;
  status: string;
}
