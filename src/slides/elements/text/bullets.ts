import { cssColor } from "#protocol/slides/cssColor.ts";

/** The kinds of numbers by the letter that an `ol` names. Selectors can't tell "a" from "A" in every browser. */
const NUMBERS: Readonly<Record<string, string>> = {
  a: "lower-alpha",
  A: "upper-alpha",
  i: "lower-roman",
  I: "upper-roman",
};

/** How marks before the lines of a list are drawn, as slides.css reads it. */
const DRAWN: Readonly<Record<string, (value: string) => string | undefined>> = {
  "data-bullet-char": (value) =>
    /["\\;<>(){}@]/.test(value) ? undefined : `--bullet-char: "${Array.from(value)[0]} "`,
  "data-bullet-color": (value) => `--bullet-color: ${cssColor(value) ?? "inherit"}`,
  "data-bullet-font-size": (value) =>
    /^\d+(?:\.\d+)?(?:%|pt|px|em)$/.test(value) ? `--bullet-size: ${value}` : undefined,
  type: (value) => NUMBERS[value] && `--bullet-numbers: ${NUMBERS[value]}`,
};

export const bulletStyle = (attribute: string, value: string): string | undefined =>
  DRAWN[attribute]?.(value);

export const MARKED_LISTS = Object.keys(DRAWN)
  .map((attribute) => `:is(ul, ol)[${attribute}]`)
  .join(", ");

export const styleOfBullets = (list: Element): string =>
  Object.keys(DRAWN)
    .filter((attribute) => list.hasAttribute(attribute))
    .flatMap((attribute) => bulletStyle(attribute, list.getAttribute(attribute)!) ?? [])
    .join("; ");

/** The text itself keeps only the attributes. */
export const withoutBulletStyle = (style: string): string => style.replace(/--bullet-[^;]*;?\s*/g, "");
