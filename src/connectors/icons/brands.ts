/** A service that people know by its sign. */
interface ConnectorBrand {
  /** Whether the brand may show: only an approved one does. */
  status: "approved" | "pending";
  file: string;
  title: string;
  /**
   * Each list is a separate clue. One that is left out matches nothing.
   */
  match: { ids?: string[]; hosts?: string[]; npm?: string[]; names?: string[] };
}

export interface ConnectorBrandRegistry {
  brands: Readonly<Record<string, ConnectorBrand>>;
}

/** What is known of a connector, wherever it shows. */
export interface ConnectorIconQuery {
  brandKey?: string;
  catalogId?: string;
  name?: string;
  endpointUrl?: string | undefined;
  commandArgs?: readonly string[] | undefined;
}

/**
 * The given match is spread last, so an entry adds hosts and packages to the default id and name,
 * and could replace those too.
 */
const brand = (key: string, title: string, match: ConnectorBrand["match"]): [string, ConnectorBrand] => [
  key,
  { status: "approved", file: `${key}.svg`, title, match: { ids: [key], names: [title], ...match } },
];

const CONNECTOR_BRANDS: ConnectorBrandRegistry = {
  brands: Object.fromEntries([
    brand("vercel", "Vercel", { hosts: ["vercel.com"] }),
    brand("github", "GitHub", {
      hosts: ["github.com", "githubcopilot.com"],
      npm: ["@modelcontextprotocol/server-github"],
    }),
    brand("stripe", "Stripe", { hosts: ["stripe.com"], npm: ["@stripe/mcp"] }),
    brand("notion", "Notion", { hosts: ["notion.com", "notion.so"], npm: ["@notionhq/notion-mcp-server"] }),
    brand("canva", "Canva", { hosts: ["canva.com"] }),
    brand("supabase", "Supabase", { hosts: ["supabase.com"], npm: ["@supabase/mcp-server-supabase"] }),
    brand("neon", "Neon", { hosts: ["neon.tech", "neon.com"], npm: ["@neondatabase/mcp-server-neon"] }),
    brand("cloudflare", "Cloudflare", {
      hosts: ["cloudflare.com"],
      npm: ["@cloudflare/mcp-server-cloudflare"],
    }),
    brand("tianyancha", "天眼查", { hosts: ["tianyancha.com"] }),
    brand("hithink-a-share", "同花顺", { hosts: ["10jqka.com.cn", "51ifind.com"] }),
    brand("dingtalk", "钉钉", { hosts: ["dingtalk.com"], npm: ["dingtalk-mcp"] }),
  ]),
};

export interface ResolvedBrand {
  key: string;
  file: string;
  title: string;
}

/**
 * Which service a connector belongs to. Its name says that only where nothing else says what it is: a stranger's server
 * can have any name.
 */
export function resolveConnectorBrand(
  query: ConnectorIconQuery,
  { brands }: ConnectorBrandRegistry = CONNECTOR_BRANDS,
): ResolvedBrand | undefined {
  // A brand needs both the approval and a file; the rest drop out before any clue is compared.
  const usable = Object.entries(brands).filter(([, { status, file }]) => status === "approved" && file);
  const find = (isIt: (brand: ConnectorBrand, key: string) => boolean) => {
    // The first match in the registry's order wins. Without a match the empty array leaves both
    // parts undefined, and so the result.
    const [key, found] = usable.find(([each, known]) => isIt(known, each)) ?? [];
    return key && found && { key, file: found.file, title: found.title };
  };
  const [wanted, id, name] = [query.brandKey, query.catalogId, query.name].map(normal) as [
    string,
    string,
    string,
  ];
  const host = hostOf(query.endpointUrl);
  const packages = packagesIn(query.commandArgs);
  // A host or a package counts even if no brand knows it. "Notion" at an unknown host therefore
  // gets no brand by its name.
  const isKnownOtherwise = host !== "" || packages.length > 0;
  // The clues are tried from the most explicit to the weakest, and a miss goes on to the next.
  // Catalog id "supabase" with the name "Neon" gives Supabase, as the id is tried first.
  return (
    (wanted && find((_, key) => key === wanted)) ||
    (id && find(({ match }) => includes(match.ids, id))) ||
    (host &&
      find(({ match }) => (match.hosts ?? []).some((each) => host === each || host.endsWith(`.${each}`)))) ||
    find(({ match }) => packages.some((each) => includes(match.npm, each))) ||
    (name &&
      !isKnownOtherwise &&
      find(({ match }) => (match.names ?? []).some((each) => isNamed(name, normal(each))))) ||
    undefined
  );
}

const normal = (text = "") => text.trim().toLowerCase();
/**
 * Only the registry's side is normalised here, so the wanted text must already be trimmed and in
 * lower case.
 */
const includes = (all: readonly string[] = [], wanted: string) => all.some((each) => normal(each) === wanted);
/**
 * The brand must open the name and end at a mark: "stripe · test" fits "stripe", while "my stripe"
 * and "stripes" don't.
 */
const isNamed = (name: string, brandName: string) =>
  name === brandName || [" ", "·", "-"].some((mark) => name.startsWith(brandName + mark));

/**
 * An address without a scheme gets https first, so "MCP.notion.com/mcp" yields "mcp.notion.com".
 * URL.parse gives null where it can't read the address, which becomes the empty host.
 */
function hostOf(address = ""): string {
  const plain = address.trim();
  return (
    URL.parse(/^[a-z][\w+.-]*:\/\//i.test(plain) ? plain : `https://${plain}`)?.hostname.toLowerCase() ?? ""
  );
}

function packagesIn(args: readonly string[] = []): string[] {
  // Options are dropped, then words with a leading @ or with "mcp" in them are kept and lose their
  // version: "dingtalk-mcp@latest" becomes "dingtalk-mcp". The lookbehind spares the @ that opens
  // a scope.
  const named = args
    .map((each) => each.trim())
    .filter((each) => each && !each.startsWith("-") && (each.startsWith("@") || /mcp/i.test(each)))
    .map((each) => each.replace(/(?<=.)@[^@/]*$/, "").toLowerCase());
  return [...new Set(named)];
}
