import { norvane } from "#src/bridge/host.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { ToolPicture } from "./toolPicture.tsx";

/** A picture of this computer that the agent has looked at, as it is now. */
export const SeenPicture = ({ path, mediaType }: { path: string; mediaType: string | undefined }) => (
  <div className="flex justify-center p-2">
    <ToolPicture
      name={fileNameOf(path)}
      address={[path]}
      load={async () => {
        const read = await norvane()?.fileSystem?.readBinaryFile?.(path);
        return read && new Blob([read.data as BlobPart], mediaType ? { type: mediaType } : {});
      }}
    />
  </div>
);
