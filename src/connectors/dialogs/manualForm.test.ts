/*
 * Checks the validation of the manual form through a helper that fills the other fields from the
 * empty form.
 */
import { expect, it } from "vitest";
import { EMPTY_FORM, validateManualConnectionForm } from "./manualForm.ts";

const read = (jsonConfig: string, name = "") =>
  validateManualConnectionForm({ ...EMPTY_FORM, jsonConfig, name });

// One input for each refusal, in the order of the checks; each passes all the checks before its
// own.
it.each([
  [" ", "jsonConfigRequired"],
  ["{", "invalidJson"],
  ['{"args":[]}', "missingCommandOrUrl"],
  ['{"mcpServers":{"a":{"command":"x"},"b":{"url":"https://b.example"}}}', "multipleServers"],
  ['{"command":"x"}', "nameRequired"],
])("says what is wrong with %s", (text, why) => {
  expect(read(text)).toBe(`space:mcpConnections.validation.${why}`);
});

it("takes the name from the person, else from the configuration", () => {
  const text = '{"mcpServers":{"shop":{"url":"https://shop.example/mcp"}}}';
  // Exact equality also proves that an empty description and a missing id leave no keys behind.
  expect(read(text)).toEqual({
    name: "shop",
    enabled: true,
    transport: { kind: "http", url: "https://shop.example/mcp" },
  });
  expect(read(text, " My shop ")).toMatchObject({ name: "My shop" });
});
