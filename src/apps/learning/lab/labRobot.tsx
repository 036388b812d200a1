/**
 * The robot is drawn as an SVG purely from its props and keeps no state. Calling and thinking show
 * in different parts, so they can be combined: the first lights the lamp on the antenna, the
 * second brightens the eyes, opens the mouth and adds a thought bubble. Screen readers skip the
 * drawing.
 */
interface AgentLabRobotProps {
  thinking?: boolean;
  calling?: boolean;
  face?: "wow" | undefined;
}

/** The agent of the lab, as it feels at the moment. */
export function AgentLabRobot({ thinking = false, calling = false, face }: AgentLabRobotProps) {
  const eye = thinking ? "#9bd0ff" : "#4aa3ff";
  const isOpen = thinking || face === "wow";
  // The eyes blink once in each 4 s round: their height of 6 starts to shrink at 3.72 s (0.93 ×
  // 4), is 0.6 at 3.84 s and is full again at 4 s.
  return (
    <svg viewBox="0 0 120 120" className="size-24 shrink-0" aria-hidden>
      <path d="M60 26V14" stroke="hsl(var(--muted-foreground))" strokeWidth="4" />
      <circle
        cx="60"
        cy="11"
        r="6"
        fill={calling ? "#f59e0b" : "hsl(var(--faint-foreground))"}
        className={calling ? "animate-pulse" : undefined}
      />
      <rect x="22" y="26" width="76" height="58" rx="18" fill="hsl(var(--chart-1))" />
      <rect x="32" y="36" width="56" height="38" rx="12" fill="#14233a" />
      {[48, 72].map((x) => (
        <ellipse key={x} cx={x} cy="50" rx="5" ry="6" fill={eye}>
          <animate
            attributeName="ry"
            values="6;6;0.6;6"
            keyTimes="0;0.93;0.96;1"
            dur="4s"
            repeatCount="indefinite"
          />
        </ellipse>
      ))}
      {isOpen ? (
        <ellipse cx="60" cy="65" rx="5" ry="4.5" fill={eye} />
      ) : (
        <path d="M51 62q9 8 18 0" stroke={eye} strokeWidth="3" fill="none" strokeLinecap="round" />
      )}
      <rect x="40" y="87" width="40" height="24" rx="9" fill="hsl(var(--chart-1))" />
      {thinking && (
        <text x="96" y="26" fontSize="20">
          💭
        </text>
      )}
    </svg>
  );
}
