import { ChevronDown, ChevronUp, X } from "lucide-react";
import { IconButton } from "./button.tsx";

export interface FindStepsProps {
  labels: { previous: string; next: string; close: string };
  /** Whether there is nothing to step through: nothing was found, or nobody has searched yet. */
  isEmpty: boolean;
  size?: "small" | "medium";
  onStep: (by: -1 | 1) => void;
  onClose: () => void;
}

/** What ends a field that finds words in what stands below it: to the previous place, to the next one, away. */
export function FindSteps({ labels, isEmpty, size = "small", onStep, onClose }: FindStepsProps) {
  const pixels = size === "small" ? 14 : 16;
  return (
    <>
      <IconButton size={size} disabled={isEmpty} label={labels.previous} onClick={() => onStep(-1)}>
        <ChevronUp size={pixels} />
      </IconButton>
      <IconButton size={size} disabled={isEmpty} label={labels.next} onClick={() => onStep(1)}>
        <ChevronDown size={pixels} />
      </IconButton>
      <IconButton size={size} label={labels.close} onClick={onClose}>
        <X size={pixels} />
      </IconButton>
    </>
  );
}
