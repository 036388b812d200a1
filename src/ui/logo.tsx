/** Norvane's mark in the accent colour. The name beside it is for the reader, so the mark itself says nothing. */
export function Logo({ size = 32, className }: { size?: number; className?: string }) {
  return (
    <svg viewBox="0 0 32 32" width={size} height={size} aria-hidden className={className}>
      <rect width="32" height="32" rx="8" className="fill-(--accent-fill)" />
      <path
        d="M10.5 22.5v-13l11 13v-13"
        fill="none"
        strokeWidth="3"
        strokeLinecap="round"
        strokeLinejoin="round"
        className="stroke-on-primary"
      />
    </svg>
  );
}
