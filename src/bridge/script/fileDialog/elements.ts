/**
 * The type of a value decides its use: functions listen, booleans switch an attribute on or off,
 * strings are set as they are, and undefined is left out.
 */
export type Attributes = Record<string, string | boolean | ((event: Event) => void) | undefined>;

/** An element with its attributes, listeners (`onclick`) and content. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    // The first two letters are cut off to get the event: "onclick" listens for "click".
    if (typeof value === "function") made.addEventListener(name.slice(2), value);
    else if (typeof value === "boolean") made.toggleAttribute(name, value);
    else if (value !== undefined) made.setAttribute(name, value);
  }
  // Strings become text and are not read as markup, whatever a file is called.
  made.append(...content);
  return made;
}

const SVG = "http://www.w3.org/2000/svg";

/** The dialog's icons: lines on a grid of 16. */
const ICONS = {
  folder: "M2 4.5v7.5a1 1 0 0 0 1 1h10a1 1 0 0 0 1-1V6a1 1 0 0 0-1-1H8L6.5 3.5H3a1 1 0 0 0-1 1z",
  file: "M4 2.5h5l3.5 3.5v7a.5.5 0 0 1-.5.5H4a.5.5 0 0 1-.5-.5V3a.5.5 0 0 1 .5-.5zM9 2.5V6h3.5",
  home: "M2.5 7.5 8 3l5.5 4.5M4 6.5V13h8V6.5",
  desktop: "M2 3.5h12v7.5H2zM6 13.5h4M8 11v2.5",
  documents: "M4 2.5h8v11H4zM6 5.5h4M6 8h4M6 10.5h2.5",
  downloads: "M8 2.5v7.5M5 7.5l3 3 3-3M3 13.5h10",
  norvane: "M8 2.5l1.6 3.9 3.9 1.6-3.9 1.6L8 13.5 6.4 9.6 2.5 8l3.9-1.6z",
  drive: "M2 9h12v4H2zM3.5 9l1.5-5.5h6L12.5 9M11 11h1",
  up: "M8 13V3.5M4 7.5l4-4 4 4",
  newFolder:
    "M2 4.5v7.5a1 1 0 0 0 1 1h10a1 1 0 0 0 1-1V6a1 1 0 0 0-1-1H8L6.5 3.5H3a1 1 0 0 0-1 1zM8 7.2v3.6M6.2 9h3.6",
  hidden:
    "M1.5 8S4 3.8 8 3.8 14.5 8 14.5 8 12 12.2 8 12.2 1.5 8 1.5 8zM8 6.3a1.7 1.7 0 1 0 0 3.4 1.7 1.7 0 0 0 0-3.4z",
} as const;

export type IconName = keyof typeof ICONS;

export function icon(name: IconName): SVGSVGElement {
  // Needs the SVG namespace: made by createElement(), an "svg" would be an unknown HTML element
  // and draw nothing.
  const picture = document.createElementNS(SVG, "svg");
  picture.setAttribute("viewBox", "0 0 16 16");
  // The picture says nothing to a screen reader, so a button with an icon alone needs its own
  // label.
  picture.setAttribute("aria-hidden", "true");
  const lines = document.createElementNS(SVG, "path");
  lines.setAttribute("d", ICONS[name]);
  picture.append(lines);
  return picture;
}
