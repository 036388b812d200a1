import { type ComponentType, lazy, Suspense } from "react";

const [load] = Object.values(
  import.meta.glob<{ ConnectionStatusIndicator: ComponentType }>("../../realtime/connectionIndicator.tsx"),
);
const Indicator = load && lazy(async () => ({ default: (await load()).ConnectionStatusIndicator }));

/** Where the window tells of its connections. A build without the indicator leaves no gap. */
export function ConnectionStatus() {
  return <Suspense>{Indicator && <Indicator />}</Suspense>;
}
