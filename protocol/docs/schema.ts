/*
 * Builds a ProseMirror schema from the tables of rules for nodes and marks. Whatever a rule says
 * goes through unchanged, except for its `attributes`, which become specs with defaults.
 */
import { type AttributeSpec, type MarkSpec, type NodeSpec, Schema } from "@tiptap/pm/model";
import { MARKS, type MarkRule, NODES, type NodeRule, WITH_BLOCK_ID } from "./nodes.ts";

/**
 * The schema for whoever reads and writes documents without an editor. The editor's own has the same nodes and marks.
 */
export const documentSchema = new Schema({
  topNode: "doc",
  nodes: mapValues(NODES, nodeSpec),
  marks: mapValues(MARKS, ({ attributes, ...rule }: MarkRule): MarkSpec => ({
    ...rule,
    attrs: withDefaults(attributes),
  })),
});

function nodeSpec({ attributes, ...rule }: NodeRule, name: string): NodeSpec {
  const blockId = WITH_BLOCK_ID.includes(name) ? { blockId: null } : {};
  return { ...rule, attrs: withDefaults({ ...attributes, ...blockId }) };
}

function withDefaults(attributes: NodeRule["attributes"] = {}): Record<string, AttributeSpec> {
  // ProseMirror refuses to create a node that lacks an attribute without a default, so each one
  // gets its value here.
  return mapValues(attributes, (value) => ({ default: value }));
}

function mapValues<Name extends string, Value, Result>(
  values: Readonly<Record<Name, Value>>,
  change: (value: Value, name: Name) => Result,
): Record<Name, Result> {
  const entries = Object.entries(values) as [Name, Value][];
  // The order of the names is kept; ProseMirror sorts the marks on a text by it.
  return Object.fromEntries(entries.map(([name, value]) => [name, change(value, name)])) as Record<
    Name,
    Result
  >;
}
