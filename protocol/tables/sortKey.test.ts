/*
 * Sorts by plain comparison of the keys and holds the result against a fixed list and the system's
 * collator. Equal keys are asked for where only case, accent, width, kana or leading zeros differ.
 */
import { expect, it } from "vitest";
import { sortKey } from "./sortKey.ts";

const byKey = (a: string, b: string) => (sortKey(a) < sortKey(b) ? -1 : Number(sortKey(a) > sortKey(b)));

it("puts texts in the order that people expect", () => {
  const expected = [
    "",
    "(draft)",
    "2 apples",
    "007",
    "10 apples",
    "100",
    "Äpfel",
    "apple",
    "Plan 2",
    "Plan 10",
    "plan b",
    "straße",
    "ёлка",
    "ひらがな",
    "报告",
    "季度报告",
    "张三",
  ];
  // Sorting is stable, so two equal keys would stay reversed and fail here.
  expect(expected.toReversed().sort(byKey)).toEqual(expected);
});

it("sees no difference where people see none", () => {
  for (const [one, other] of [
    ["Café", "cafe"],
    ["ＡＢＣ", "abc"],
    ["カナ", "かな"],
    ["007", "7"],
  ] as const)
    expect(sortKey(one)).toBe(sortKey(other));
});

it("agrees with the system's own order on Latin and Chinese words", () => {
  const words = [
    "zebra",
    "Apple",
    "file 9",
    "file 10",
    "e-mail",
    "email",
    "中国",
    "北京",
    "上海",
    "广州",
    "深圳",
    "A1",
  ];
  const latin = words.filter((word) => /^[\w -]+$/.test(word));
  const chinese = words.filter((word) => !latin.includes(word));
  // Each script is sorted apart with Latin put first, so the collator decides only the order
  // within a script; `numeric` puts "file 9" before "file 10".
  const collator = new Intl.Collator("zh-u-co-pinyin", { numeric: true, sensitivity: "base" });
  expect([...words].sort(byKey)).toEqual([
    ...latin.toSorted(collator.compare),
    ...chinese.toSorted(collator.compare),
  ]);
});
