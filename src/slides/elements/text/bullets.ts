import { cssColor } from "#protocol/slides/cssColor.ts";

/** What lists from office files say of the marks before their lines, as slides.css reads it. */
const DRAWN: Readonly<Record<string, (value: string) => string | undefined>> = {
  "data-bullet-color": (value) => `--bullet-color: ${cssColor(value) ?? "inherit"}`,
  "data-bullet-font-size": (value) =>
    /^\d+(?:\.\d+)?(?:%|pt|px|em)$/.test(value) ? `--bullet-size: ${value}` : undefined,
};

export const bulletStyle = (attribute: string, value: string): string | undefined =>
  DRAWN[attribute]?.(value);

export const MARKED_LISTS = Object.keys(DRAWN)
  .map((attribute) => `ul[${attribute}]`)
  .join(", ");

export const styleOfBullets = (list: Element): string =>
  Object.keys(DRAWN)
    .flatMap((attribute) => bulletStyle(attribute, list.getAttribute(attribute) ?? "") ?? [])
    .join("; ");

/** The text itself keeps only the attributes. */
export const withoutBulletStyle = (style: string): string => style.replace(/--bullet-[^;]*;?\s*/g, "");
