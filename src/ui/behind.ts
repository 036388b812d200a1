/**
 * The attributes of what lives on out of sight: nobody sees, hears or reaches it (look.css). `inert` and `visibility`
 * would do so, too, but all within inherits them, and a long document is styled anew at each coming and going.
 */
export const behind = (isBehind: boolean) =>
  isBehind ? ({ "data-behind": "", "aria-hidden": true } as const) : undefined;
