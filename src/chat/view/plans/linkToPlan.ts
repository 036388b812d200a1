import type { PlanProposal } from "#protocol/agent/plans.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { fileNameOf } from "#src/services/paths.ts";

/** A link to the document or file that holds a plan. One of a call stands in the conversation itself. */
export function linkToPlan({ plan_ref: ref, plan_name }: Pick<PlanProposal, "plan_ref" | "plan_name">) {
  if (ref.kind === "call") return undefined;
  if (ref.kind === "document")
    return serializeSelfFormat({ type: "kivdoc", id: ref.document_id, meta: { title: plan_name } });
  const title = plan_name || fileNameOf(ref.path);
  return serializeSelfFormat({ type: "file", id: ref.path, hint: "kivfiles", meta: { title } });
}
