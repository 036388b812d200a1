import { lazy, Suspense } from "react";
import type { VersionPreviewProps } from "./versionSource.ts";

const load = () => import("./preview/documentPreview.tsx");
const Preview = lazy(load);

/** What a document was: its text, or the lines that changed with this version. */
export const DocumentVersionPreview = (props: VersionPreviewProps) => (
  <Suspense>
    <Preview {...props} />
  </Suspense>
);
