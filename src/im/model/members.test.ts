/*
 * Checks that names are trimmed and counted once: a single distinct name becomes the label, while
 * two different ones or none give an empty string.
 */
import { expect, test } from "vitest";
import type { IMConversationMember } from "./conversations.ts";
import { externalOrganizationLabel } from "./members.ts";

test.each([
  [[undefined, "Acme"], "Acme"],
  [["Acme", "Acme "], "Acme"],
  [["Acme", "Bolt"], ""],
  [[undefined], ""],
])("people of %j come from %j", (organizations, label) => {
  const members = organizations.map((organization_name) => ({ organization_name }) as IMConversationMember);
  expect(externalOrganizationLabel(members)).toBe(label);
});
