/**
 * The signs of the grid as small pictures: each is drawn once for its size and colours, and copied from then on.
 * A field's sign has the name of its type.
 */
export class IconSpriteCache {
  /**
   * Holds null for a picture that couldn't be made, so that the attempt isn't repeated in each
   * frame. Entries stay as long as the cache does.
   */
  private readonly sprites = new Map<string, OffscreenCanvas | null>();

  /** Device pixels per CSS pixel; whoever paints a frame sets it before. */
  pixelRatio = 1;
  private readonly icons: Readonly<Record<string, string>>;

  /**
   * The default is read when an instance is made, not when the class is defined. GRID_ICONS stands
   * further down, so an instance can't be made with it before the module has run to its end.
   */
  constructor(icons = GRID_ICONS) {
    this.icons = icons;
  }

  /** Draws an icon, or nothing for a name that it doesn't know. */
  drawSprite(
    ctx: CanvasRenderingContext2D,
    { sprite, x, y, size, color, fill, alpha = 1 }: SpriteOptions,
  ): void {
    const ratio = this.pixelRatio;
    // The side in device pixels: 15 at a ratio of 1.5 is 22.5 and becomes 23. Dividing by the
    // ratio again when copying keeps one pixel of the picture on one of the screen, given a
    // context scaled by that ratio. At least 1, because a canvas without any size can't be copied.
    const side = Math.max(1, Math.round(size * ratio));
    // Holds what changes the pixels. A new ratio leads to another side and so to another picture,
    // while 16 at a ratio of 2 and 32 at 1 share one. The alpha is missing here because it is
    // applied on copying.
    const key = `${sprite}_${side}_${color}_${fill ?? ""}`;
    let picture = this.sprites.get(key);
    // undefined means not tried yet; null means tried without result, and must not lead to another
    // attempt.
    if (picture === undefined) {
      picture = this.paint(sprite, side, color, fill);
      this.sprites.set(key, picture);
    }
    if (!picture) return;
    // An opaque sprite leaves globalAlpha alone, so whatever the caller has set applies to it.
    if (alpha < 1) ctx.globalAlpha = alpha;
    // on whole pixels of the screen, or the copy is blurred
    ctx.drawImage(
      picture,
      Math.round(x * ratio) / ratio,
      Math.round(y * ratio) / ratio,
      side / ratio,
      side / ratio,
    );
    // Goes back to 1 and not to the earlier value: a caller with a globalAlpha of its own has to
    // set it again after a translucent sprite.
    if (alpha < 1) ctx.globalAlpha = 1;
  }

  private paint(sprite: string, side: number, color: string, fill?: string): OffscreenCanvas | null {
    // hasOwn keeps a name such as "constructor" from finding an inherited member instead of a
    // path.
    const path = Object.hasOwn(this.icons, sprite) ? this.icons[sprite] : undefined;
    const picture = path ? new OffscreenCanvas(side, side) : null;
    const ctx = picture?.getContext("2d");
    // An unknown name and a canvas without a 2d context end the same way, and drawSprite remembers
    // both as null.
    if (!path || !ctx) return null;
    // The paths are drawn in a square of 24, so the scale fits them to the side. The line width is
    // scaled as well: 2 becomes 1 pixel at a side of 12 and 4 at 48.
    ctx.scale(side / 24, side / 24);
    strokeIcon(ctx, path, color, fill);
    return picture;
  }
}

/**
 * Place and size are in CSS pixels, with x and y for the upper left corner; drawSprite turns them
 * into device pixels.
 */
export interface SpriteOptions {
  sprite: string;
  x: number;
  y: number;
  /**
   * Used for both width and height, as the icons are square.
   */
  size: number;
  color: string;
  /** The colour behind the lines. */
  fill?: string;
  /**
   * From 0 to 1; left out, the sprite is opaque.
   */
  alpha?: number;
}

function strokeIcon(
  ctx: OffscreenCanvasRenderingContext2D,
  path: string,
  color: string,
  fill?: string,
): void {
  const shape = new Path2D(path);
  // Filled before the lines are drawn, since half of a line's width lies inside the shape and the
  // fill would cover it. An empty fill counts as none, which agrees with the key in drawSprite.
  if (fill) {
    ctx.fillStyle = fill;
    // oxlint-disable-next-line unicorn/no-array-fill-with-reference-type -- no array
    ctx.fill(shape);
  }
  ctx.strokeStyle = color;
  ctx.lineWidth = 2;
  // Some dots are lines of almost no length, such as the "h.01" in Description. The round ends
  // make them visible as dots 2 wide; with flat ends they would all but vanish.
  ctx.lineCap = "round";
  ctx.lineJoin = "round";
  ctx.stroke(shape);
}

/** Drawings of icons: lines in a square of 24, in the manner of the kit's icons. */
const DRAWINGS = {
  Add: "M5 12h14M12 5v14",
  Close: "M18 6 6 18M6 6l12 12",
  Lock: "M5 11h14a2 2 0 0 1 2 2v7a2 2 0 0 1 -2 2h-14a2 2 0 0 1 -2 -2v-7a2 2 0 0 1 2 -2zM7 11V7a5 5 0 0 1 10 0v4",
  EyeOff:
    "M10.733 5.076a10.744 10.744 0 0 1 11.205 6.575 1 1 0 0 1 0 .696 10.8 10.8 0 0 1-1.444 2.49M14.084 14.158a3 3 0 0 1-4.242-4.242M17.479 17.499a10.75 10.75 0 0 1-15.417-5.151 1 1 0 0 1 0-.696 10.75 10.75 0 0 1 4.446-5.143M2 2l20 20",
  Expand: "M6 9l6 6 6-6",
  Collapse: "M9 18l6-6-6-6",
  Detail: "M15 3h6v6M21 3l-7 7M3 21l7-7M9 21H3v-6",
  Description: "M2 12a10 10 0 1 0 20 0a10 10 0 1 0 -20 0M12 16v-4M12 8h.01",
  Drag: "M8 12a1 1 0 1 0 2 0a1 1 0 1 0 -2 0M8 5a1 1 0 1 0 2 0a1 1 0 1 0 -2 0M8 19a1 1 0 1 0 2 0a1 1 0 1 0 -2 0M14 12a1 1 0 1 0 2 0a1 1 0 1 0 -2 0M14 5a1 1 0 1 0 2 0a1 1 0 1 0 -2 0M14 19a1 1 0 1 0 2 0a1 1 0 1 0 -2 0",
  Comment:
    "M22 17a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 21.286V5a2 2 0 0 1 2-2h16a2 2 0 0 1 2 2z",
  File: "M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5M10 9H8M16 13H8M16 17H8",
  Sheet:
    "M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1 -2 2h-14a2 2 0 0 1 -2 -2v-14a2 2 0 0 1 2 -2zM3 9L21 9M3 15L21 15M9 9L9 21M15 9L15 21",
  Slides: "M2 3h20M21 3v11a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V3M7 21l5-5 5 5",
  Film: "M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1 -2 2h-14a2 2 0 0 1 -2 -2v-14a2 2 0 0 1 2 -2zM7 3v18M3 7.5h4M3 12h18M3 16.5h4M17 3v18M17 7.5h4M17 16.5h4",
  Sound:
    "M21 16V3a1 1 0 0 0-1.28-.96l-10 2.917a1 1 0 0 0-.72.96V19M15 16a3 3 0 1 0 6 0a3 3 0 1 0 -6 0M3 19a3 3 0 1 0 6 0a3 3 0 1 0 -6 0",
  Picture:
    "M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1 -2 2h-14a2 2 0 0 1 -2 -2v-14a2 2 0 0 1 2 -2zM7 9a2 2 0 1 0 4 0a2 2 0 1 0 -4 0M21 15l-3.086-3.086a2 2 0 0 0-2.828 0L6 21",
  Table: "M3 9h18M9 3v18M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1 -2 2h-14a2 2 0 0 1 -2 -2v-14a2 2 0 0 1 2 -2z",
  Agent:
    "M12 8V4H8M6 8h12a2 2 0 0 1 2 2v8a2 2 0 0 1 -2 2h-12a2 2 0 0 1 -2 -2v-8a2 2 0 0 1 2 -2zM2 14h2M20 14h2M15 13v2M9 13v2",

  star: "M11.525 2.295a.53.53 0 0 1 .95 0l2.31 4.679a2.12 2.12 0 0 0 1.595 1.16l5.166.756a.53.53 0 0 1 .294.904l-3.736 3.638a2.12 2.12 0 0 0-.611 1.878l.882 5.14a.53.53 0 0 1-.771.56l-4.618-2.428a2.12 2.12 0 0 0-1.973 0L6.396 21.01a.53.53 0 0 1-.77-.56l.881-5.139a2.12 2.12 0 0 0-.611-1.879L2.16 9.795a.53.53 0 0 1 .294-.906l5.165-.755a2.12 2.12 0 0 0 1.597-1.16z",
  text: "M12 4v16M4 7V5a1 1 0 0 1 1-1h14a1 1 0 0 1 1 1v2M9 20h6",
  long_text: "M3 5h18M3 10h11M3 15h18M3 20h11",
  number: "M4 9L20 9M4 15L20 15M10 3L8 21M16 3L14 21",
  currency: "M4 10h12M4 14h9M19 6a7.7 7.7 0 0 0-5.2-2A7.9 7.9 0 0 0 6 12c0 4.4 3.5 8 7.8 8 2 0 3.8-.8 5.2-2",
  percent:
    "M19 5L5 19M4 6.5a2.5 2.5 0 1 0 5 0a2.5 2.5 0 1 0 -5 0M15 17.5a2.5 2.5 0 1 0 5 0a2.5 2.5 0 1 0 -5 0",
  select: "M2 12a10 10 0 1 0 20 0a10 10 0 1 0 -20 0M16 10l-4 4-4-4",
  multi_select: "M13 5h8M13 12h8M13 19h8M3 17l2 2 4-4M3 7l2 2 4-4",
  date: "M8 2v3M16 2v3M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1 -2 2h-14a2 2 0 0 1 -2 -2v-14a2 2 0 0 1 2 -2zM3 9h18",
  checkbox: "M21 10.656V19a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h12.344M9 11l3 3L22 4",
  user: "M19 21v-2a4 4 0 0 0-4-4H9a4 4 0 0 0-4 4v2M8 7a4 4 0 1 0 8 0a4 4 0 1 0 -8 0",
  url: "M11 6l1.5-1.5a5 5 0 0 1 8.415 3.51A5 5 0 0 1 19.5 11.5L18 13M13 18l-1.5 1.5a5 5 0 0 1-8.415-3.51A5 5 0 0 1 4.5 12.5L6 11M9 15l6-6",
  email:
    "M22 7l-8.991 5.727a2 2 0 0 1-2.009 0L2 7M4 4h16a2 2 0 0 1 2 2v12a2 2 0 0 1 -2 2h-16a2 2 0 0 1 -2 -2v-12a2 2 0 0 1 2 -2z",
  phone:
    "M13.832 16.568a1 1 0 0 0 1.213-.303l.355-.465A2 2 0 0 1 17 15h3a2 2 0 0 1 2 2v3a2 2 0 0 1-2 2A18 18 0 0 1 2 4a2 2 0 0 1 2-2h3a2 2 0 0 1 2 2v3a2 2 0 0 1-.8 1.6l-.468.351a1 1 0 0 0-.292 1.233 14 14 0 0 0 6.392 6.384",
  attachment:
    "M16 6l-8.414 8.586a2 2 0 0 0 2.829 2.829l8.414-8.586a4 4 0 1 0-5.657-5.657l-8.379 8.551a6 6 0 1 0 8.485 8.485l8.379-8.551",
  link: "M9 17H7A5 5 0 0 1 7 7h2M15 7h2a5 5 0 1 1 0 10h-2M8 12L16 12",
  created_time:
    "M16 2v3M17 15.5v1.7l1 .625M21 8.936V5a2 2 0 0 0-2-2H5a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h3.935M3 9h9.873M8 2v3M12 17a5 5 0 1 0 10 0a5 5 0 1 0 -10 0",
  created_by:
    "M16 21v-2a4 4 0 0 0-4-4H6a4 4 0 0 0-4 4v2M5 7a4 4 0 1 0 8 0a4 4 0 1 0 -8 0M19 8L19 14M22 11L16 11",
  last_modified_by:
    "M11.5 15H7a4 4 0 0 0-4 4v2M21.378 16.626a1 1 0 0 0-3.004-3.004l-4.01 4.012a2 2 0 0 0-.506.854l-.837 2.87a.5.5 0 0 0 .62.62l2.87-.837a2 2 0 0 0 .854-.506zM6 7a4 4 0 1 0 8 0a4 4 0 1 0 -8 0",
};

/** The icons by name, and by the types of fields. */
const GRID_ICONS: Readonly<Record<string, string>> = {
  ...DRAWINGS,
  rating: DRAWINGS.star,
  single_select: DRAWINGS.select,
  last_modified_time: DRAWINGS.created_time,
};
