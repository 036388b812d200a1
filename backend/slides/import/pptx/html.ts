/*
 * Builds an opening HTML tag, escaping attribute values but neither tag nor attribute names.
 */
import { escapeHtml } from "#protocol/docs/escape.ts";

export const openTag = (tag: string, attributes: Readonly<Record<string, string>>): string =>
  `<${tag}${Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${escapeHtml(value)}"`)
    .join("")}>`;
