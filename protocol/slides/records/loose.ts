/*
 * Small readers that turn values of unknown type into typed ones without throwing on bad input.
 * Most give undefined for what they can't read, so that callers choose a default with ?? or drop
 * the field with given; list gives an empty array and lineStyle "solid" instead. The numeric
 * readers build on number, and the choice readers on oneOf.
 */
import { cssColor } from "../cssColor.ts";
import type { LineStyle, SlidePoint } from "../model.ts";
import { LINE_STYLES } from "../model.ts";
import { isRecord } from "../../values.ts";
import { roundTo } from "../units.ts";

export { text } from "../../values.ts";

/** What agents, other programs and older versions write, read by what it must have meant. Nothing where it means nothing. */
export type Loose = Readonly<Record<string, unknown>>;

export const record = (value: unknown): Loose | undefined => (isRecord(value) ? value : undefined);

export const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export const trimmed = (value: unknown): string | undefined =>
  typeof value === "string" ? value.trim() || undefined : undefined;

export function number(value: unknown): number | undefined {
  // Number("") would be 0, so a blank string stays a string and ends up as undefined. "12" gives
  // 12.
  const read = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof read === "number" && Number.isFinite(read) ? read : undefined;
}

/**
 * The limit itself is excluded here and included in atLeast. Both compare before rounding.
 */
export const above = (least: number, value: unknown): number | undefined => {
  const read = number(value);
  return read !== undefined && read > least ? roundTo(read) : undefined;
};

export const atLeast = (least: number, value: unknown): number | undefined => {
  const read = number(value);
  return read !== undefined && read >= least ? roundTo(read) : undefined;
};

/**
 * Words such as "yes" give undefined and not false, so the caller's default applies.
 */
export function flag(value: unknown): boolean | undefined {
  if (typeof value === "boolean") return value;
  const said = typeof value === "string" ? value.trim().toLowerCase() : value;
  if (said === "true" || said === 1 || said === "1") return true;
  return said === "false" || said === 0 || said === "0" ? false : undefined;
}

export const oneOf = <Choice extends string>(
  choices: readonly Choice[],
  value: unknown,
): Choice | undefined => {
  // Case and outer spaces don't matter, but the result has the spelling of the list: " Cover "
  // gives "cover".
  const said = typeof value === "string" ? value.trim().toLowerCase() : undefined;
  return choices.find((choice) => choice.toLowerCase() === said);
};

export const lineStyle = (value: unknown): LineStyle => oneOf(LINE_STYLES, value) ?? "solid";

export function point(value: unknown): SlidePoint | undefined {
  const given = record(value);
  // Takes { x, y } as well as [x, y]. Both coordinates must be readable, or there is no point.
  const [x, y] = (given ? [given["x"], given["y"]] : list(value)).map(number);
  return x === undefined || y === undefined ? undefined : [x, y];
}

export const colors = (value: unknown): string[] => list(value).flatMap((color) => cssColor(color) ?? []);

/** Fields without those that have nothing in them. */
export function given<Fields extends object>(
  fields: Fields,
): { [Key in keyof Fields]?: NonNullable<Fields[Key]> } {
  // Only undefined and null go; false, 0 and "" stay.
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== null),
  ) as ReturnType<typeof given<Fields>>;
}

/** Every id once: what comes later with the same one gets another. */
export function withOwnIds<Item extends { id: string }>(items: readonly Item[], newId: () => string): Item[] {
  // The first item keeps its id: a, a, b becomes a, a new id, b. New ids aren't remembered here,
  // so newId has to give ones that no item uses.
  const seen = new Set<string>();
  return items.map((item) => {
    const isOwn = !seen.has(item.id);
    seen.add(item.id);
    return isOwn ? item : { ...item, id: newId() };
  });
}
