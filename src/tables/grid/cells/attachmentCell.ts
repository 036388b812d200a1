/*
 * Sets a cell's attachments in one row of tiles, paints them and answers presses. Painting and
 * pressing both call layoutTiles with the same size and active state, so a press finds the tile
 * that was painted there. Tiles are placed from the cell's corner; draw adds the cell's own x and
 * y. A picture fills its tile, otherwise a box with a badge and name or with a sign stands in, and
 * a running upload is laid over either.
 */
import { CELL_PADDING, CHIP_GAP, TEXT_TOP } from "../engine/sizes.ts";
import type { AttachmentCell, Box, CellAttachment } from "../engine/types.ts";
import { BLANK, type CellPlace, type CellRenderer, fontsOf, pressing } from "./renderer.ts";
import { clipTo, paintBox, paintPicture, paintProgressBar } from "./shapes.ts";
import { paintClippedText } from "./text.ts";

/** Pictures as they are, other files by their sign; where rows are high enough, with their names. */

export const attachmentRenderer: CellRenderer<AttachmentCell> = {
  type: "Attachment",
  needsHoverWhenActive: true,
  needsHoverPositionWhenActive: true,
  draw(cell, place) {
    const { ctx, x, y, width, height, theme, isActive, spriteManager } = place;
    // layoutTiles keeps the left end free under this same condition, so the two have to change
    // together.
    if (isActive && !cell.readonly) {
      spriteManager.drawSprite(ctx, {
        sprite: "Add",
        x: x + CELL_PADDING,
        y: y + (height - theme.iconSizeXS) / 2,
        size: theme.iconSizeXS,
        color: theme.iconFgCommon,
      });
    }
    const tiles = layoutTiles(cell, { width, height, isActive });
    for (const { attachment, ...tile } of tiles) {
      paintAttachment(attachment, { ...tile, x: x + tile.x, y: y + tile.y }, place);
    }
    // Tiles follow the order of cell.data and stop at the first file that doesn't fit, so the
    // difference is what was left out: five files with two tiles give "+3".
    const hidden = cell.data.length - tiles.length;
    const end = tiles.at(-1);
    if (hidden > 0 && end) {
      paintClippedText(ctx, {
        font: fontsOf(theme).cell,
        text: `+${hidden}`,
        x: x + end.x + end.width + CHIP_GAP,
        y: y + (height - 20) / 2,
        maxWidth: MORE_WIDTH,
        fill: theme.columnHeaderNameColor,
      });
    }
  },
  ...pressing((cell, { width, height, isActive, hoverCellPosition: at }) => {
    if (!isActive) return BLANK;
    // Just x is compared, so a press above or below a tile still counts for it. Gaps, the Add sign
    // and the "+n" belong to no tile and fall through to editing.
    const tile = layoutTiles(cell, { width, height, isActive }).find(
      ({ x, width: wide }) => at.x >= x && at.x <= x + wide,
    );
    // Comes before the check for readonly, so files of a readonly cell can still be previewed.
    if (tile) return { type: "Preview", data: tile.attachment.id };
    return cell.readonly ? BLANK : { type: "ToggleEditing" };
  }),
};

// ---- Places

interface Tile extends Box {
  attachment: CellAttachment;
}

/** From which height on a file has room for its name. */
const CARD_HEIGHT = 40;
const CARD_WIDTH = 180;
const MORE_WIDTH = 28;

function layoutTiles(
  cell: AttachmentCell,
  { width, height, isActive }: Pick<CellPlace, "width" | "height" | "isActive">,
): Tile[] {
  const tileHeight = height - 2 * TEXT_TOP;
  const right = width - CELL_PADDING;
  const tiles: Tile[] = [];
  let x = CELL_PADDING + (isActive && !cell.readonly ? 16 + CHIP_GAP : 0);
  for (const [index, attachment] of cell.data.entries()) {
    const isCard = !isPicture(attachment) && tileHeight >= CARD_HEIGHT;
    // With a tileHeight of 50 a PDF wants 180 and a picture 60; with 30 both want 36.
    const wanted = isCard ? CARD_WIDTH : tileHeight * 1.2;
    // A file that isn't the last has to leave room for the "+n" that follows if the next one
    // doesn't fit.
    const room = right - x - (index < cell.data.length - 1 ? MORE_WIDTH + CHIP_GAP : 0);
    // The first tile is narrowed to the room instead of being left out, so a narrow cell still
    // shows something.
    if (wanted > room && tiles.length > 0) break;
    const tileWidth = Math.min(wanted, room);
    if (tileWidth <= 0) break;
    tiles.push({
      attachment,
      x,
      y: TEXT_TOP,
      width: tileWidth,
      height: isCard ? CARD_HEIGHT : tileHeight,
    });
    x += tileWidth + CHIP_GAP;
  }
  return tiles;
}

const isPicture = ({ mimeType }: CellAttachment) => /^image\//i.test(mimeType ?? "");

// ---- Painting

function paintAttachment(
  attachment: CellAttachment,
  box: Box,
  { ctx, theme, imageManager, spriteManager }: CellPlace,
): void {
  const { id, url, name, resolveUrl, uploading, uploadProgress } = attachment;
  const canLoad = isPicture(attachment) && (url || resolveUrl);
  const picture = canLoad
    ? imageManager.loadOrGetImage(url, resolveUrl && { cacheKey: `asset:${id}`, resolveUrl })
    : undefined;
  if (picture) {
    // The veil is painted inside the clip with the picture; the border comes after it, outside the
    // clip.
    const paint = () => {
      paintPicture(ctx, picture, box);
      // bright pictures would glare
      if (theme.themeKey === "dark") paintBox(ctx, box, { fill: "#000000", opacity: 0.12 });
    };
    clipTo(ctx, box, paint, 4);
    paintBox(ctx, box, { stroke: theme.cellLineColor, radius: 4 });
  } else {
    paintBox(ctx, box, { fill: theme.columnHeaderBg, stroke: theme.scrollBarBg, radius: 4 });
    const extension = extensionOf(name);
    // Agrees with layoutTiles: a card is exactly CARD_HEIGHT high, and the tile of a file without
    // its name is lower than that.
    const isCard = !isPicture(attachment) && box.height >= CARD_HEIGHT;
    if (isCard) paintFileChip(ctx, { name, extension }, box, theme);
    else {
      const size = Math.min(24, Math.max(12, box.height * 0.4));
      spriteManager.drawSprite(ctx, {
        sprite: isPicture(attachment) ? "Picture" : (SIGNS[extension] ?? "File"),
        x: box.x + (box.width - size) / 2,
        y: box.y + (box.height - size) / 2,
        size,
        color: theme.columnHeaderNameColor,
      });
    }
  }
  if (!uploading) return;
  paintBox(ctx, box, { fill: theme.cellBg, radius: 4, opacity: 0.6 });
  // Progress runs from 0 to 1; where it is missing or not finite, the bar starts at 0.
  const value = Number.isFinite(uploadProgress) ? uploadProgress! : 0;
  paintProgressBar(
    ctx,
    { x: box.x + 3, y: box.y + box.height - 6, width: box.width - 6, height: 3 },
    { value, maxValue: 1, color: theme.interactionLineColorHighlight },
  );
}

function paintFileChip(
  ctx: CanvasRenderingContext2D,
  { name, extension }: { name: string; extension: string },
  { x, y, width, height }: Box,
  theme: CellPlace["theme"],
): void {
  // A card 40 high gets a badge of 28 with 6 around it. Its name starts at 28 + 12 = 40 and has
  // 180 - 28 - 18 = 134, which leaves 6 at the right.
  const side = Math.min(40, height - 12);
  const { bg, fg } = fileBadgeColours(extension);
  const top = y + (height - side) / 2;
  paintBox(ctx, { x: x + 6, y: top, width: side, height: side }, { fill: bg, radius: 6 });
  paintClippedText(ctx, {
    font: fontsOf(theme).face,
    text: extension.slice(0, 4),
    x: x + 8,
    y: top,
    maxWidth: side - 4,
    lineHeight: side,
    textAlign: "center",
    fill: fg,
  });
  paintClippedText(ctx, {
    font: fontsOf(theme).chip,
    text: name,
    x: x + side + 12,
    y: top,
    maxWidth: Math.max(16, width - side - 18),
    lineHeight: side,
    fill: theme.cellTextColor,
  });
}

/**
 * "a.tar.gz" gives "GZ", "README" gives an empty string. The upper case matches the keys of
 * KIND_OF and SIGNS.
 */
const extensionOf = (name: string) => /\.([^./\\]+)$/.exec(name ?? "")?.[1]?.toUpperCase() ?? "";

const KINDS: readonly { extensions: string; sign: string; bg: string; fg: string }[] = [
  { extensions: "PDF", sign: "File", bg: "#FEE2E2", fg: "#B91C1C" },
  { extensions: "DOC DOCX", sign: "File", bg: "#DBEAFE", fg: "#1D4ED8" },
  { extensions: "XLS XLSX CSV", sign: "Sheet", bg: "#DCFCE7", fg: "#15803D" },
  { extensions: "PPT PPTX", sign: "Slides", bg: "#FFEDD5", fg: "#C2410C" },
  { extensions: "MP3 WAV OGG M4A", sign: "Sound", bg: "#E0F2FE", fg: "#0369A1" },
  { extensions: "MP4 MOV WEBM", sign: "Film", bg: "#EDE9FE", fg: "#5B21B6" },
];
const OTHER_FILE = { bg: "#E2E8F0", fg: "#334155" };

const KIND_OF = new Map(
  KINDS.flatMap((kind) => kind.extensions.split(" ").map((name) => [name, kind] as const)),
);
const SIGNS: Readonly<Record<string, string>> = Object.fromEntries(
  Array.from(KIND_OF, ([extension, { sign }]) => [extension, sign]),
);

function fileBadgeColours(extension: string): { bg: string; fg: string } {
  const { bg, fg } = KIND_OF.get(extension.toUpperCase()) ?? OTHER_FILE;
  return { bg, fg };
}
