/*
 * Writes billing files into a temporary folder, one over the other under the same name, and checks
 * what readTerms makes of them: defaults, values kept as written, or an error that names the
 * faulty place.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { readTerms } from "./terms.ts";

const folder = mkdtempSync(join(tmpdir(), "norvane-terms-"));
afterAll(() => rmSync(folder, { recursive: true }));

function read(content: unknown) {
  const path = join(folder, "billing.json");
  // A string goes in raw, so that broken JSON can be tried too. The mode keeps readTerms from
  // warning that others can read the file.
  writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content), { mode: 0o600 });
  return readTerms(path);
}

const pack = { id: "c1", name: "1,000 credits", credits: "1000", price: "20.00" };

it("sells nothing without a file, and reads one with its own days", () => {
  expect(readTerms(join(folder, "missing.json"))).toMatchObject({ plans: [], models: [] });
  const terms = read({ credit_packages: [pack], time_zone: "Asia/Shanghai" });
  expect(terms).toMatchObject({ credit_packages: [pack], time_zone: "Asia/Shanghai" });
});

// Prices must be texts with two decimals at most: 20 is a number, and "0.001" has three.
it.each([
  ["{ no JSON", "no JSON"],
  [{ credit_packages: [{ ...pack, price: 20 }] }, "credit_packages.0.price"],
  [{ credit_packages: [{ ...pack, price: "0.001" }] }, "credit_packages.0.price"],
  [{ credit_packages: [{ ...pack, price: "1e3" }] }, "credit_packages.0.price"],
  [{ credit_packages: [pack, pack] }, "two have the same id"],
  [{ credit_packs: [] }, "credit_packs"],
  [{ time_zone: "Mars/Olympus" }, "no such time zone"],
])("says where %j is wrong", (content, place) => {
  expect(() => read(content)).toThrow(place);
});
