/*
 * Builds the a:theme part with default colours, fonts and formatting styles. themePart takes the
 * colours from DEFAULT_KEY_COLORS by way of PLACES and names the same fonts for headings and body
 * text. It takes nothing from a deck, and each call makes a new tree.
 */
import { DEFAULT_KEY_COLORS } from "#protocol/slides/themeColors.ts";
import { NAMESPACES, xml, type XmlElement } from "../xml.ts";

/**
 * From the theme's slots to our colour keys. The slots are written in this order, which the schema
 * prescribes, so it must stay.
 */
const PLACES = {
  dk1: "tx1",
  lt1: "bg1",
  dk2: "tx2",
  lt2: "bg2",
  accent1: "accent1",
  accent2: "accent2",
  accent3: "accent3",
  accent4: "accent4",
  accent5: "accent5",
  accent6: "accent6",
  hlink: "hlink",
  folHlink: "folhlink",
} as const;

/**
 * phClr stands for the colour that a shape's own style reference puts in.
 */
const inPlaceColor = (attributes = {}) =>
  xml("a:solidFill", {}, xml("a:schemeClr", { val: "phClr", ...attributes }));
/**
 * The format wants at least three entries in each style list. Calling make for each one keeps them
 * from sharing an element.
 */
const thrice = (make: () => XmlElement) => [make(), make(), make()];
const FONTS = ["a:latin", "a:ea", "a:cs"];

/** The colours and fonts of a deck that says none. All of it must be there, also what nothing refers to. */
export function themePart(): XmlElement {
  const fonts = (name: string) =>
    xml(
      name,
      {},
      FONTS.map((script) => xml(script, { typeface: script === "a:latin" ? "Inter" : "" })),
    );
  return xml(
    "a:theme",
    { "xmlns:a": NAMESPACES["xmlns:a"], name: "Norvane" },
    xml(
      "a:themeElements",
      {},
      xml(
        "a:clrScheme",
        { name: "Norvane" },
        Object.entries(PLACES).map(([place, key]) =>
          xml(`a:${place}`, {}, xml("a:srgbClr", { val: DEFAULT_KEY_COLORS[key].slice(1).toUpperCase() })),
        ),
      ),
      xml("a:fontScheme", { name: "Norvane" }, fonts("a:majorFont"), fonts("a:minorFont")),
      xml(
        "a:fmtScheme",
        { name: "Norvane" },
        xml("a:fillStyleLst", {}, thrice(inPlaceColor)),
        xml(
          "a:lnStyleLst",
          {},
          thrice(() => xml("a:ln", { w: 9525 }, inPlaceColor())),
        ),
        xml(
          "a:effectStyleLst",
          {},
          thrice(() => xml("a:effectStyle", {}, xml("a:effectLst"))),
        ),
        xml("a:bgFillStyleLst", {}, thrice(inPlaceColor)),
      ),
    ),
  );
}
