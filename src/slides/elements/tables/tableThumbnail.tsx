/*
 * Draws a light sketch of a table: evenly spaced lines and its count of rows and columns. The
 * lines are a repeated background, so the sketch has as few elements for a large table as for a
 * small one.
 */
import type { SlideTableElement } from "#protocol/slides/model.ts";
import { getTableColumnCount } from "#protocol/slides/tables.ts";
import { outlineBorder } from "../strokes.ts";

const LINE = "#dddad4";

/** The lines of a table in place of its words. */
export function TableThumbnail({ element: { data, outline } }: { element: SlideTableElement }) {
  // At least one, since 100 is divided by both counts below. One tile stands for one cell: two
  // rows and four columns make it 25% wide and 50% high.
  const rows = Math.max(1, data.length);
  const columns = Math.max(1, getTableColumnCount(data));
  return (
    <div
      style={{
        position: "relative",
        boxSizing: "border-box",
        width: "100%",
        height: "100%",
        border: outline ? outlineBorder(outline) : `1px solid ${LINE}`,
        borderRadius: 2,
        backgroundColor: "#ffffff",
        backgroundImage: `linear-gradient(to right, ${LINE} 1px, transparent 1px), linear-gradient(${LINE} 1px, transparent 1px)`,
        backgroundSize: `${100 / columns}% ${100 / rows}%`,
      }}
    >
      <span
        style={{
          position: "absolute",
          right: 2,
          bottom: 2,
          padding: "0 3px",
          fontSize: 10,
          background: "rgba(255, 255, 255, 0.8)",
        }}
      >
        {rows}x{columns}
      </span>
    </div>
  );
}
