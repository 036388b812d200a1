import type { PlanProposal, PlannedTodo, PlanRef } from "#protocol/agent/plans.ts";
import { isRecord, text } from "#src/bridge/values.ts";

type Fields = Readonly<Record<string, unknown>>;

/** The plan of a call, also while the agent still writes it. */
export const planOfCall = (id: string, input: Fields): PlanProposal => planOf({ kind: "call", id }, input);

/** What an agent has handed over as a plan. Nothing when it doesn't say where it stands. */
export function parsePlanBlock(fields: Fields): PlanProposal | null {
  const ref = readRef(fields);
  return ref && planOf(ref, { ...fields, plan_name: text(fields["plan_name"]) ?? fields["summary"] });
}

/** A message that does nothing but propose one. */
export function parsePlanProposal(metadata: unknown): PlanProposal | null {
  if (!isRecord(metadata) || metadata["kind"] !== "plan_proposal") return null;
  const { plan_proposal: fields } = metadata;
  const ref = isRecord(fields) && readRef(fields);
  return ref ? planOf(ref, { body: fields["description_markdown"], ...fields }) : null;
}

function planOf(plan_ref: PlanRef, fields: Fields): PlanProposal {
  const { todos } = fields;
  return {
    plan_ref,
    plan_name: text(fields["plan_name"]) ?? "",
    overview: text(fields["overview"]) ?? "",
    todos: Array.isArray(todos) ? todos.map(readTodo) : [],
    body: text(fields["body"]) ?? "",
  };
}

/** Agents write the bare words, and what is stored has a state besides. */
function readTodo(todo: unknown, place: number): PlannedTodo {
  const { id, content, status } = isRecord(todo) ? todo : { content: todo };
  return {
    id: text(id) ?? `todo-${place}`,
    content: text(content) ?? "",
    status: text(status) ?? "pending",
  };
}

function readRef({ plan_ref: ref, plan_document_id: documentId }: Fields): PlanRef | null {
  const { kind, id, document_id = documentId, path } = isRecord(ref) ? ref : {};
  if (kind === "call" && text(id)) return { kind, id: text(id)! };
  if (kind === "file" && text(path)) return { kind, path: text(path)! };
  return text(document_id) ? { kind: "document", document_id: text(document_id)! } : null;
}
