/*
 * Checks rewind plans made from short invented steps, then moves real files in a temporary folder.
 * In the planning tests a blob is its own text, so one string serves as identity, content and
 * expected result, and no store is needed. The last test uses a real store instead: it records two
 * states of a folder and lets putBack lead from one to the other and back again.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createCheckpoints } from "../../checkpoints/checkpoints.ts";
import type { Kept } from "../../checkpoints/contents.ts";
import { describePlan, type FilesNow, planRewind } from "./planRewind.ts";
import { backwards, type Move, putBack } from "./putBack.ts";
import type { StepChange } from "./steps.ts";

const file = (blob: string | null): Kept | null => (blob === null ? null : { blob, mode: "100644" });
const change = (before: string | null, after: string | null, more: Partial<StepChange> = {}): StepChange => ({
  path: "a",
  before: file(before),
  after: file(after),
  ...more,
});

/**
 * The expected value is the blob that the file goes back to, null if it is to be deleted,
 * undefined if the plan has no entry for it, or else the reason why it stays.
 */
const RULES: [
  what: string,
  changes: StepChange[],
  now: string | null,
  expected: unknown,
  more?: Partial<FilesNow>,
][] = [
  ["changed once", [change("1", "2")], "2", "1"],
  ["changed twice", [change("1", "2"), change("2", "3")], "3", "1"],
  ["made", [change(null, "2")], "2", null],
  ["deleted", [change("1", null)], null, "1"],
  ["made and deleted", [change(null, "2"), change("2", null)], null, undefined],
  ["put back by the person already", [change("1", "2")], "1", undefined],
  ["brought back to an earlier turn", [change("1", "2"), change("2", "3")], "2", "1"],
  ["changed since", [change("1", "2")], "3", "changed_since"],
  ["deleted since", [change("1", "2")], null, "changed_since"],
  ["changed by somebody in between", [change("1", "2"), change("p", "3")], "3", "changed_between"],
  [
    "changed while another conversation worked",
    [change("1", "2", { reason: "changed_between" })],
    "2",
    "changed_between",
  ],
  ["too large to be kept", [change(null, null, { reason: "not_kept" })], "2", "not_kept"],
  ["of long ago", [change("1", "2")], "2", "not_kept", { isKept: () => false }],
  ["in a folder that no longer counts", [change("1", "2")], "2", "not_allowed", { isOpen: () => false }],
  ["open with unsaved words", [change("1", "2")], "2", "changed_since", { isUnsaved: () => true }],
  ["deleted below unsaved words", [change("1", null)], null, "1", { isUnsaved: () => true }],
  [
    "open with unsaved words in the agent's own line",
    [change("1\nb\nc", "2\nb\nc")],
    "2\nb\nc",
    "changed_since",
    { isUnsaved: () => true, unsavedText: () => "21\nb\nc" },
  ],
  [
    "open with unsaved words in another line",
    [change("1\nb\nc", "2\nb\nc")],
    "2\nb\nc",
    "1\nb\nc",
    { isUnsaved: () => true, unsavedText: () => "2\nb\nc and more" },
  ],
  ["left out", [change("1", "2")], "2", "left_out", { isLeftOut: () => true }],
];

/**
 * The most permissive surroundings: everything is kept, granted and saved. A row overrides just
 * the answer it is about.
 */
const NOW: FilesNow = {
  now: () => null,
  isKept: () => true,
  textOf: (_folder, blob) => blob,
  isOpen: () => true,
  isUnsaved: () => false,
  unsavedText: () => undefined,
  isLeftOut: () => false,
};

it.each(RULES)("a file that was %s", (_what, changes, now, expected, more = {}) => {
  const step = { runId: "r", messageId: "m", at: "", folder: "/work" };
  // Each change becomes a step of its own, in the order of the row, so the rows with two changes
  // also test how steps are joined.
  const steps = changes.map((one) => ({ ...step, changes: [one] }));
  const [planned] = planRewind(steps, { ...NOW, now: () => file(now), ...more });
  // A reason wins over a target. The last null tells a planned deletion, whose to is null, from a
  // file without any plan, which gives undefined.
  expect(planned && (planned.reason ?? planned.to?.blob ?? null)).toBe(expected);
});

/**
 * Spaces stand for line breaks. In the first row the agent turned c into C and somebody else a
 * into A: going back restores c and leaves A. The last two rows show the limit, as a foreign
 * change in the agent's own line or right beside it can't be told apart and the file stays.
 */
const MIXED: [what: string, steps: [before: string, after: string][], now: string, expected: string][] = [
  ["in another line", [["a b c d", "a b C d"]], "A b C d", "A b c d"],
  ["new lines at both ends", [["b", "b c d e"]], "p b c d e", "p b"],
  ["where the agent took lines out", [["a b c d e", "a e"]], "a e f g", "a b c d e f g"],
  [
    "between the agent's steps",
    [
      ["a b c", "a b C"],
      ["A b C", "A b C d"],
    ],
    "A b C d",
    "A b c",
  ],
  ["as the agent had found it, too", [["a b c", "a B c"]], "a b c d e", "a b c d e"],
  ["in the agent's own line", [["a b c", "a B c"]], "a Bb c", "changed_since"],
  ["next to it", [["a b c", "a B c"]], "A B c", "changed_since"],
];

it.each(MIXED)("keeps what somebody else has written %s", (_what, steps, now, expected) => {
  const lines = (text: string) => text.replaceAll(" ", "\n");
  const changes = steps.map(([before, after]) => change(lines(before), lines(after)));
  const step = { runId: "r", messageId: "m", at: "", folder: "/work", changes };
  const [planned] = planRewind([step], { ...NOW, now: () => file(lines(now)) });
  // A reason has no spaces, so it passes through lines unchanged and both kinds of row can share
  // this check.
  expect(planned!.reason ?? planned!.text).toBe(lines(expected));
});

/**
 * Expected are path, from and reason for each entry. A move back is one entry with its from; if it
 * can't happen, both places are listed, each with its own reason.
 */
const MOVED: [what: string, atOldPlace: string | null, leave: string | undefined, expected: unknown][] = [
  ["moves back as one", null, undefined, [["/work/a", "/work/b", undefined]]],
  [
    "stays where it is while somebody's own file has its place",
    "mine",
    undefined,
    [
      ["/work/a", undefined, "changed_since"],
      ["/work/b", undefined, "place_taken"],
    ],
  ],
  [
    "stays where it is when its person wants it to",
    null,
    "/work/a",
    [
      ["/work/a", undefined, "left_out"],
      ["/work/b", undefined, "left_out"],
    ],
  ],
];

it.each(MOVED)("a file that an agent has moved %s", (_what, atOldPlace, leave, expected) => {
  // The same blob disappears at a and appears at b, which is what marks the two changes as one
  // move.
  const changes = [change("1", null), change(null, "1", { path: "b" })];
  const step = { runId: "r", messageId: "m", at: "", folder: "/work", changes };
  const planned = planRewind([step], {
    ...NOW,
    // The new place holds the moved content in each row; what differs is whether something stands
    // at the old one.
    now: (path) => file(path === "/work/a" ? atOldPlace : "1"),
    isLeftOut: (path) => path === leave,
  });
  expect(describePlan(planned).map(({ path, from, reason }) => [path, from, reason])).toEqual(expected);
});

it("what somebody wrote into an agent's file stays where the agent has moved it since", () => {
  // The draft was made with the agent's words but held somebody's when it was removed, so somebody
  // wrote in between. Those words now live in a alone, and taking a back to "old" would remove
  // them.
  const changes = [
    change(null, "agent's", { path: "draft" }),
    change("somebody's", null, { path: "draft" }),
    change("old", "somebody's"),
  ];
  const step = { runId: "r", messageId: "m", at: "", folder: "/work", changes };
  const now = (path: string) => file(path === "/work/a" ? "somebody's" : null);
  const planned = planRewind([step], { ...NOW, now });
  // The arrays must also match in length, so this proves that draft, made and deleted again, gets
  // no entry.
  expect(planned).toMatchObject([{ path: "a", reason: "changed_between" }]);
});

it("moves files to other contents and back, however far it came before", async () => {
  const base = mkdtempSync(join(tmpdir(), "norvane-moves-"));
  const folder = join(base, "work");
  mkdirSync(join(folder, "deep/er"), { recursive: true });
  const { contents } = createCheckpoints(join(base, "checkpoints"), join(base));
  // The mode counts when a file is created, not when it is overwritten, so program is still
  // executable after it becomes "two".
  const write = (name: string, text: string, mode?: number) =>
    writeFileSync(join(folder, name), text, { mode });
  const keep = async () => (await contents.keep(folder, [""])).files;

  write("program", "one", 0o755);
  write("deep/er/new", "new");
  write("thing", "a file");
  const first = await keep();
  // A file and a folder can't share a name, so going back must clear thing/inner and its folder
  // before the file can return.
  rmSync(join(folder, "thing"));
  mkdirSync(join(folder, "thing"));
  write("thing/inner", "in a folder");
  write("program", "two");
  rmSync(join(folder, "deep"), { recursive: true });
  const second = await keep();
  // Names from both states are needed: a file that exists in just one of them gets null on the
  // other side, which makes its move a creation or a deletion.
  const names = [...new Set([...first.keys(), ...second.keys()])];
  const moves: Move[] = names.map((path) => ({
    folder,
    path,
    from: second.get(path) ?? null,
    to: first.get(path) ?? null,
  }));

  expect(await putBack(contents, moves)).toEqual([]);
  expect(await keep()).toEqual(first);
  expect(statSync(join(folder, "program")).mode & 0o111).toBe(0o111);
  // as after a crash in the middle, with a file that the person has saved since
  await putBack(contents, backwards(moves.slice(0, 2)));
  // This content belongs to neither state, so the move of program finds something it doesn't
  // expect.
  write("program", "the person's");
  // The full list runs again although two of its four moves were already made. Files that have
  // reached their target are not reported; program is the one left.
  const left = await putBack(contents, backwards(moves));
  expect(left).toEqual([{ path: join(folder, "program"), reason: "changed_since" }]);
  expect(readFileSync(join(folder, "program"), "utf8")).toBe("the person's");
  // One file that stays behind doesn't hold up the others: thing is a folder again, with its file
  // inside.
  expect((await keep()).get("thing/inner")).toEqual(second.get("thing/inner"));
  rmSync(base, { recursive: true });
});
