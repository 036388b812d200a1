import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideGradient } from "#protocol/slides/model.ts";

/** A gradient for the `fill` of a drawing: from left to right when it isn't turned, as on the page. */
export function GradientDefinition({ id, gradient }: { id: string; gradient: SlideGradient }) {
  const { type, rotate, colors, center } = gradient;
  const stops = colors.map(({ pos, color }, at) => (
    <stop key={at} offset={pos} stopColor={cssColor(color) ?? "#ffffff"} />
  ));
  if (type === "linear")
    return (
      <linearGradient id={id} gradientTransform={rotate ? `rotate(${rotate} 0.5 0.5)` : undefined}>
        {stops}
      </linearGradient>
    );
  const { x, y } = center ?? { x: 0.5, y: 0.5 };
  // to the farthest corner
  const radius = Math.hypot(Math.max(x, 1 - x), Math.max(y, 1 - y));
  return (
    <radialGradient id={id} cx={x} cy={y} r={radius}>
      {stops}
    </radialGradient>
  );
}
