/*
 * Draws the small square sign that stands for a connector. The query is resolved to a brand, the
 * brand's key picks a drawing from the table, and a plug takes its place when either step finds
 * nothing. The drawings are stroked in the current text colour, so they follow the theme around
 * them.
 */
import { Plug } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { cx } from "#src/ui/className.ts";
import { type ConnectorIconQuery, resolveConnectorBrand } from "./brands.ts";

/** Simple signs, drawn for these lists; a brand without one shows as a plug. */
const SIGNS: Readonly<Record<string, ReactNode>> = {
  cloudflare: <path d="M7 18h10.5a3.5 3.5 0 0 0 .4-7A6 6 0 0 0 6.300 10.300 4 4 0 0 0 7 18ZM14 14h6" />,
  dingtalk: <path d="M4 5c5 3 10 4 16 4l-4 5h3l-8 6 1.500-5H9.500C7 12 5 9 4 5Z" />,
  github: (
    <>
      <circle cx="7" cy="5.500" r="2.500" />
      <circle cx="7" cy="18.500" r="2.500" />
      <circle cx="17" cy="8.500" r="2.500" />
      <path d="M7 8v8M17 11c0 3.500-4 4-7.600 5.600" />
    </>
  ),
  "hithink-a-share": (
    <path d="M6 4v3M6 15v4M4 7h4v8H4zM12 3v5M12 14v7M10 8h4v6h-4zM18 5v2M18 17v3M16 7h4v10h-4z" />
  ),
  neon: <path d="M5 19V7a2 2 0 0 1 2-2h10a2 2 0 0 1 2 2v12l-6-7v7H7a2 2 0 0 1-2-2" />,
  notion: <path d="M5 5.500 16 4l3 2.500V19L8 20l-3-3zM9 16V9l6 7V9" />,
  stripe: (
    <path d="M16 8c-1-1.300-2.600-2-4.300-2C9.600 6 8 7 8 8.700c0 4 8 2.300 8 6.500C16 17 14.300 18 12 18c-1.800 0-3.600-.700-4.600-2" />
  ),
  supabase: <path d="M13 3 4.500 14H12v7l8-11h-7z" />,
  tianyancha: (
    <>
      <path d="M3 12s3.500-6 9-6 9 6 9 6-3.500 6-9 6-9-6-9-6Z" />
      <circle cx="12" cy="12" r="2.500" />
    </>
  ),
  vercel: <path d="M12 5 21 19H3z" />,
};

interface ConnectorBrandIconProps {
  query: ConnectorIconQuery;
  size?: number;
  className?: string;
}

/** A connector's sign. It is decorative: the connector's name stands beside it. */
export function ConnectorBrandIcon({ query, size = 34, className }: ConnectorBrandIconProps) {
  const { brandKey, catalogId, name, endpointUrl, commandArgs } = query;
  // Joined to one string so that the memo compares the arguments by content: a new array with the
  // same words doesn't resolve the brand again. The null character keeps words with spaces apart
  // when they are split below.
  const words = commandArgs?.join("\0");
  const sign = useMemo(() => {
    // The first three fields are left out when empty because their types don't name undefined; the
    // last two do and can be passed as they are.
    const found = resolveConnectorBrand({
      ...(brandKey && { brandKey }),
      ...(catalogId && { catalogId }),
      ...(name && { name }),
      endpointUrl,
      commandArgs: words?.split("\0"),
    });
    return found && SIGNS[found.key];
  }, [brandKey, catalogId, name, endpointUrl, words]);
  // The drawing takes 58 percent of the square but at least 14 pixels: 34 gives 19.72, so 20,
  // while 20 gives 12 and is raised to 14.
  const inner = Math.max(14, Math.round(size * 0.58));
  return (
    <span
      aria-hidden
      style={{ width: size, height: size }}
      className={cx(
        "flex shrink-0 items-center justify-center rounded-control bg-hover text-muted",
        className,
      )}
    >
      {sign ? (
        <svg
          width={inner}
          height={inner}
          viewBox="0 0 24 24"
          fill="none"
          stroke="currentColor"
          strokeWidth={1.8}
          strokeLinecap="round"
          strokeLinejoin="round"
        >
          {sign}
        </svg>
      ) : (
        <Plug size={inner} />
      )}
    </span>
  );
}
