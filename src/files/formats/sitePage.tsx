/*
 * Draws a page together with the files of its folder. The host is asked to open that folder as a
 * site and answers with a key; the frame then gets the content with this key, and links followed
 * in it come back through `LinkContext`. Without a path or a key the caller's fallback shows.
 */
import { useQuery } from "@tanstack/react-query";
import { type ReactNode, use } from "react";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { LinkContext } from "#src/ui/linkContext.ts";
import { ForeignFrame } from "../foreignFrame.tsx";
import type { HtmlFilePreviewProps } from "./htmlFilePreview.tsx";

interface SitePageProps extends Omit<HtmlFilePreviewProps, "truncated" | "className"> {
  /** Shows the page by itself, where nothing beside it may be read. */
  fallback: ReactNode;
}

/** A page as it is in its folder, with the styles, scripts and pictures that lie there. */
export function SitePage({ content, fileName, filePath = "", folder, onLink, fallback }: SitePageProps) {
  const openElsewhere = use(LinkContext);
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const file = normalizeSlashPath(filePath);
  // "/a/b.html" gives "/a"; for "/b.html" the slice is empty, hence "/".
  const ownFolder = file.slice(0, file.lastIndexOf("/")) || "/";
  const root = folder && pathBelow(folder, file) ? normalizeSlashPath(folder) : ownFolder;
  const { data: key, isPending } = useQuery({
    queryKey: ["site", root, organizationId],
    // A query may not resolve to undefined, so a missing bridge or answer becomes null.
    queryFn: async () => (await norvane()?.content?.openSite?.(root, organizationId)) ?? null,
    enabled: filePath !== "",
    retry: false,
  });
  // The path is checked first because a disabled query stays pending and would leave the pane
  // empty.
  if (!filePath || (!key && !isPending)) return fallback;
  if (!key) return null;
  const open = (address: string, isOutside?: boolean) => {
    const [, path] = address.split(`/${key}/`);
    if (path === undefined) openElsewhere(address, isOutside);
    // another page of the site
    else onLink?.(`${root}/${decodeURIComponent(path.replace(/[?#].*/, ""))}`);
  };
  return (
    <LinkContext value={open}>
      <ForeignFrame
        kind="web"
        html={content}
        title={fileName}
        site={{ key, path: pathBelow(root, file) ?? fileName }}
        className="flex-1"
      />
    </LinkContext>
  );
}
