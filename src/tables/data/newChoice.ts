import { newId } from "#protocol/ids.ts";
import type { FieldChoice } from "#protocol/tables/model.ts";

/** One that somebody names while filling in a cell. */
export function newChoice(choices: readonly FieldChoice[], label: string): FieldChoice {
  const isTaken = choices.some(({ value }) => value === label);
  const color = CHOICE_PALETTE[choices.length % CHOICE_PALETTE.length]!;
  return { value: isTaken ? newId() : label, label, color };
}

/** Soft ones first, then those that stand out. */
export const CHOICE_PALETTE =
  "#FFD0CF #FCD5BC #ECDDB5 #C5E9CB #B4EAE9 #C3E2FF #E0D7FF #FAD0E6 #E0DEDA #BB565A #B3621E #987500 #348F4F #009192 #347EC4 #8168BE #AF578C #7C7A76".split(
    " ",
  );
