import { resolve } from "node:path";
import { expect, it } from "vitest";
import { finish } from "../tools/result.ts";
import { createResults } from "./results.ts";

it("a run leaves the files behind that it changed last and that are still there", () => {
  const results = createResults();
  const act = (name: string, path: string, isDone = true) => {
    const data = { path: resolve("/work", path) };
    const failure = {
      success: false,
      error: { message: "", code: "internal_error" },
      error_kind: "internal_error",
    };
    results.note(
      finish({ id: "c", name, input: { path } }, isDone ? { success: true, data } : (failure as never)),
    );
  };
  act("write_file", "old.md");
  act("write_file", "tmp/draft.md");
  act("edit_file", "./a.ts");
  act("write_file", "/home/ann/b.ts");
  act("read_file", "c.ts");
  act("write_file", "d.ts", false);
  act("edit_file", "a.ts");
  act("delete_file", "tmp");
  const paths = results.blocks().map(({ payload }) => payload.relative_path);
  expect(paths).toEqual(["a.ts", "/home/ann/b.ts", "old.md"]);
});
