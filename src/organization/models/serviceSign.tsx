import { Monitor } from "lucide-react";

/** A server on the person's own machine, or the first letter of a service's name. */
export function ServiceSign({ name, isNearby }: { name: string; isNearby: boolean }) {
  return (
    <span
      aria-hidden
      className="flex size-7 shrink-0 items-center justify-center rounded-control bg-hover text-sm font-semibold text-muted"
    >
      {isNearby ? <Monitor size={14} /> : name.charAt(0).toUpperCase()}
    </span>
  );
}
