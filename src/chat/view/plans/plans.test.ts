/*
 * Checks how plans are read from loosely typed fields, which link they get, and which messages
 * count as carrying one out.
 */
import { expect, test } from "vitest";
import { linkToPlan } from "./linkToPlan.ts";
import { bringsPlan } from "./planMessages.ts";
import { parsePlanBlock, parsePlanProposal, planOfCall } from "./readPlan.ts";

test("a plan is read from a call that comes in, a result and a message of its own", () => {
  // The 7 is no text, yet it keeps its place in the list with empty words; the missing ids are
  // made from the positions.
  expect(planOfCall("c", { plan_name: "Tidy", todos: ["Sort", 7] })).toEqual({
    plan_ref: { kind: "call", id: "c" },
    plan_name: "Tidy",
    overview: "",
    todos: [
      { id: "todo-0", content: "Sort", status: "pending" },
      { id: "todo-1", content: "", status: "pending" },
    ],
    body: "",
  });
  // Without a plan_name the summary becomes the name, which then also serves as the link's title.
  // Slashes and blanks of the path are percent-encoded.
  const file = { plan_ref: { kind: "file", path: "/a b/plan.md" }, summary: "Tidy" };
  expect(parsePlanBlock(file)).toMatchObject({ plan_name: "Tidy" });
  expect(linkToPlan(parsePlanBlock(file)!)).toBe(
    "norvane://resource/file/%2Fa%20b%2Fplan.md?hint=kivfiles&title=Tidy",
  );
  // A name alone isn't enough: without a reference there is no plan.
  expect(parsePlanBlock({ plan_name: "Nowhere" })).toBeNull();
  // The document's id may stand outside a plan_ref, and description_markdown fills the missing
  // body.
  const plan_proposal = { plan_document_id: "d", description_markdown: "# How" };
  expect(parsePlanProposal({ kind: "plan_proposal", plan_proposal })).toMatchObject({
    plan_ref: { kind: "document", document_id: "d" },
    body: "# How",
  });
  expect(parsePlanProposal({ kind: "plan_proposal" })).toBeNull();
});

test("a plan counts as carried out by the person's message that brings this very one", () => {
  const message = (role: "user" | "assistant", id: string) => ({
    id: "m",
    role,
    created_at: "",
    content_blocks_json: [{ type: "plan", plan_ref: { kind: "call", id } }],
  });
  const ref = { kind: "call", id: "c" } as const;
  expect(bringsPlan(message("user", "c"), ref)).toBe(true);
  // The same kind with another id is another plan, and the right plan in an assistant's message is
  // no order to carry it out.
  expect(bringsPlan(message("user", "other"), ref)).toBe(false);
  expect(bringsPlan(message("assistant", "c"), ref)).toBe(false);
});
