import { Suspense } from "react";
import { late } from "#src/ui/late.ts";
import type { VersionPreviewProps } from "./versionSource.ts";

const load = () => import("./preview/documentPreview.tsx");
const Preview = late(load);

/** What a document was: its text, or the lines that changed with this version. */
export const DocumentVersionPreview = (props: VersionPreviewProps) => (
  <Suspense>
    <Preview {...props} />
  </Suspense>
);
