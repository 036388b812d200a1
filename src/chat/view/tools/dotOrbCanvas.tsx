import { useCallback } from "react";
import { useIsDark } from "#src/ui/useIsDark.ts";
import { iconMorphField } from "./dotOrb.ts";

/** Draws the orb of an agent at work. It rests while nobody can see it, and for people who want no motion. */
export function DotOrbCanvas({ size }: { size: number }) {
  const isDark = useIsDark();
  const animate = useCallback(
    (canvas: HTMLCanvasElement | null) => {
      const context = canvas?.getContext("2d");
      if (!canvas || !context) return;
      const ratio = Math.min(2, devicePixelRatio || 1);
      canvas.width = canvas.height = Math.round(size * ratio);
      // the colour follows the look
      context.fillStyle = getComputedStyle(canvas).color;
      context.scale(ratio, ratio);
      const paint = (time: number) => {
        context.clearRect(0, 0, size, size);
        for (const { x, y, r } of iconMorphField(size, time / 1_000)) {
          context.beginPath();
          context.arc(x, y, r, 0, 2 * Math.PI);
          context.fill();
        }
      };
      paint(0);
      if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
      let frame = 0;
      const next = (time: number) => {
        paint(time);
        frame = requestAnimationFrame(next);
      };
      const inSight = new IntersectionObserver(([entry]) => {
        cancelAnimationFrame(frame);
        if (entry?.isIntersecting) frame = requestAnimationFrame(next);
      });
      inSight.observe(canvas);
      return () => {
        inSight.disconnect();
        cancelAnimationFrame(frame);
      };
    },
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- drawn anew in the other look's colour
    [size, isDark],
  );
  return <canvas ref={animate} aria-hidden style={{ width: size, height: size }} className="text-mark" />;
}
