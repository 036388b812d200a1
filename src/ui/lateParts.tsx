import { type ReactNode, Suspense, useLayoutEffect, useReducer } from "react";
import { onLoaded } from "./late.ts";

interface LatePartsProps {
  /** What stands there until the parts have loaded. */
  fallback?: ReactNode;
  children: ReactNode;
}

/**
 * Stands around components whose code loads late, and shows them as soon as it is there. With `Suspense` alone React
 * leaves the fallback for a third of a second, however quick the code was.
 */
export function LateParts({ fallback, children }: LatePartsProps) {
  const [, lookAgain] = useReducer((count: number) => count + 1, 0);
  return (
    <Suspense
      fallback={
        <>
          <Waiting onLoaded={lookAgain} />
          {fallback}
        </>
      }
    >
      {children}
    </Suspense>
  );
}

function Waiting({ onLoaded: tell }: { onLoaded: () => void }) {
  // what was loaded ahead comes right after this commit
  useLayoutEffect(() => onLoaded(tell), [tell]);
  return null;
}
