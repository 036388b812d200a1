/*
 * Shows the placeholders for content that is still loading, as list rows and as whole panels;
 * nothing is fetched, so they stay in that state.
 */
import { ListRowsSkeleton, PanelLoadingState } from "../../skeleton.tsx";
import { Example } from "../example.tsx";

export const title = "Loading";

/**
 * The fixed widths stand for the narrow places that such placeholders fill.
 */
export default function Loading() {
  return (
    <>
      <Example name="List rows">
        <div className="w-72">
          <ListRowsSkeleton count={3} />
        </div>
        <div className="w-72">
          <ListRowsSkeleton count={4} leadingShape="avatar" compact showPreview={false} />
        </div>
      </Example>
      <Example name="Panels">
        {(["list", "card", "detail"] as const).map((variant) => (
          <div key={variant} className="w-64 rounded-card border border-line bg-surface">
            <PanelLoadingState variant={variant} rows={3} />
          </div>
        ))}
      </Example>
    </>
  );
}
