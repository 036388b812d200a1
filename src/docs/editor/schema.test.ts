/*
 * Builds one schema from the editor's extensions and compares it with the protocol's own, after
 * rulesOf has reduced both to plain objects.
 */
import { getSchema } from "@tiptap/core";
import type { Schema } from "@tiptap/pm/model";
import { expect, test } from "vitest";
import { documentSchema } from "#protocol/docs/schema.ts";
import { documentExtensions } from "./extensions.ts";

test("the editor takes exactly the documents that the backend stores", () => {
  expect(rulesOf(getSchema(documentExtensions()))).toEqual(rulesOf(documentSchema));
});

/**
 * Fills in what ProseMirror assumes, so that a rule left out equals one written down: a mark
 * without excludes excludes itself. Marks form an array because their order counts; nodes are
 * keyed by name, so theirs does not.
 */
function rulesOf({ nodes, marks }: Schema) {
  return {
    nodes: Object.fromEntries(
      Object.values(nodes).map(({ name, spec }) => [
        name,
        {
          content: spec.content ?? "",
          group: spec.group,
          inline: Boolean(spec.inline),
          marks: spec.marks,
          attributes: defaultsOf(spec.attrs),
        },
      ]),
    ),
    // in the order in which they wrap words
    marks: Object.values(marks).map(({ name, spec }) => ({
      name,
      excludes: spec.excludes ?? name,
      attributes: defaultsOf(spec.attrs),
    })),
  };
}

/**
 * Keeps only the default of each attribute: { href: { default: null } } becomes { href: null }.
 */
const defaultsOf = (attributes: Record<string, { default?: unknown }> = {}) =>
  Object.fromEntries(Object.entries(attributes).map(([name, spec]) => [name, spec.default]));
