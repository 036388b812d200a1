import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { VersionPreviewProps } from "./versionSource.ts";

const load = () => import("./preview/documentPreview.tsx");
const Preview = late(load);

/** What a document was: its text, or the lines that changed with this version. */
export const DocumentVersionPreview = (props: VersionPreviewProps) => (
  <LateParts>
    <Preview {...props} />
  </LateParts>
);
