/*
 * Encodes short samples with iconv-lite and checks that decodeText finds both the words and the
 * encoding's label from the bytes alone, without a hint of the language.
 */
import { encode } from "iconv-lite";
import { expect, test } from "vitest";
import { decodeText } from "./decodeText.ts";

test.each([
  ["gb18030", "姓名,手机\n孙𠮷明,138\n"],
  ["big5", "姓名,金額\n王小明,100\n"],
  ["shift_jis", "氏名,金額\n山田太郎,100\n"],
  ["shift_jis", "ﾔﾏﾀﾞ ﾀﾛｳ,100"],
  ["euc-kr", "이름"],
  ["windows-1250", "Imię;Miasto\nŁukasz;Łódź\n"],
  ["windows-1250", "Příjmení;Město\nNovák;Plzeň\n"],
  ["windows-1250", "Név;Összeg\nErdős;5\n"],
  ["windows-1251", "ООО Ромашка;Київ"],
  ["windows-1252", "Prénom;Ville\nAndré;Besançon\n"],
  ["windows-1252", "Straße;25 °C"],
  ["windows-1252", "Côte à côte « ici »"],
])("a text in %s is read: %s", (label, text) => {
  // The result also carries `encoding`, which toMatchObject leaves uncompared.
  expect(decodeText(encode(text, label))).toMatchObject({ text, label });
});

test("where letters may be either, the person's language decides", () => {
  // Four bytes, none of them ASCII, also fit other encodings, so the third argument tips the
  // guess.
  const bytes = encode("概览", "gb18030");
  expect(decodeText(bytes, false, "zh-CN")?.text).toBe("概览");
  expect(decodeText(bytes, false, "ko")?.text).not.toBe("概览");
});
