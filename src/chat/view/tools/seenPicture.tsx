import { useQuery } from "@tanstack/react-query";
import { useCallback } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { fileNameOf } from "#src/services/paths.ts";

/** A picture of this computer that the agent has looked at, as it is now. */
export function SeenPicture({ path, mediaType }: { path: string; mediaType: string | undefined }) {
  const { t } = useTranslation("chat");
  const { data, isError } = useQuery({
    queryKey: ["seen-picture", path],
    queryFn: async () => {
      const read = norvane()?.fileSystem?.readBinaryFile;
      if (!read) throw new Error("This window can't read files.");
      const { data: bytes } = await read(path);
      return new Blob([bytes as BlobPart], mediaType ? { type: mediaType } : {});
    },
    retry: false,
  });
  const show = useCallback(
    (image: HTMLImageElement | null) => {
      if (!image || !data) return;
      const address = URL.createObjectURL(data);
      image.src = address;
      return () => URL.revokeObjectURL(address);
    },
    [data],
  );
  if (isError)
    return <p className="px-3 py-2 text-muted">{t("attachment.imageLoadFailed", "图片加载失败")}</p>;
  return (
    <div className="flex min-h-24 justify-center p-2">
      {data && <img ref={show} alt={fileNameOf(path)} className="max-h-80 max-w-full object-contain" />}
    </div>
  );
}
