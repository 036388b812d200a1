import type { McpTransport } from "./records.ts";

/** A service that people are offered to connect, with the way to its keys. */
export interface McpCatalogEntry {
  id: string;
  name: string;
  /** The service's name for people who don't read Chinese. */
  latinName?: string;
  /** The key of the description in the window's language. */
  descriptionKey: McpDescriptionKey;
  category: "dev" | "system" | "collab" | "storage";
  transport: McpTransport;
  /** The rights that are asked for when the person authorises Norvane. */
  scope?: string;
  authKind: "oauth" | "api_key" | "app_credentials";
  /** "vendor_pending": the service doesn't let Norvane in yet. */
  oauthGate?: "ready" | "vendor_pending";
  vendorGate?: VendorGate;
  /** "norvane_backend": the service wants a secret of Norvane's own, which the backend has. */
  oauthHost?: "norvane_backend";
  docsUrl: string;
  credentialUrl: string;
  /** Packages of programs by which the same service was reached before. */
  legacyStdioPackages?: readonly string[];
  legacyRemoteUrls?: readonly string[];
}

type McpDescriptionKey =
  | "vercel"
  | "github"
  | "stripe"
  | "notion"
  | "canva"
  | "supabase"
  | "neon"
  | "cloudflare"
  | "tianyancha"
  | "hithinkAShare"
  | "dingtalk";

export type VendorGate = "github_app" | "vercel_approval" | "canva_callback";

const remote = (url: string, headers?: Record<string, string>): McpTransport => ({
  kind: "http",
  url,
  ...(headers && { headers }),
});

const SUPABASE_SCOPE =
  "organizations:read projects:read projects:write database:write database:read analytics:read secrets:read " +
  "edge_functions:read edge_functions:write environment:read environment:write storage:read storage:write";

export const MCP_CATALOG: readonly McpCatalogEntry[] = [
  {
    id: "vercel",
    name: "Vercel",
    descriptionKey: "vercel",
    category: "dev",
    transport: remote("https://mcp.vercel.com"),
    authKind: "oauth",
    oauthGate: "vendor_pending",
    vendorGate: "vercel_approval",
    docsUrl: "https://vercel.com/docs/mcp/vercel-mcp",
    credentialUrl: "https://vercel.com/account/settings/tokens",
  },
  {
    id: "github",
    name: "GitHub",
    descriptionKey: "github",
    category: "dev",
    transport: remote("https://api.githubcopilot.com/mcp/"),
    authKind: "oauth",
    oauthGate: "ready",
    oauthHost: "norvane_backend",
    docsUrl: "https://github.com/github/github-mcp-server",
    credentialUrl: "https://github.com/settings/personal-access-tokens",
  },
  {
    id: "stripe",
    name: "Stripe",
    descriptionKey: "stripe",
    category: "system",
    transport: remote("https://mcp.stripe.com"),
    scope: "mcp",
    authKind: "oauth",
    oauthGate: "ready",
    docsUrl: "https://docs.stripe.com/mcp",
    credentialUrl: "https://dashboard.stripe.com/apikeys",
  },
  {
    id: "notion",
    name: "Notion",
    descriptionKey: "notion",
    category: "collab",
    transport: remote("https://mcp.notion.com/mcp"),
    scope: "default",
    authKind: "oauth",
    oauthGate: "ready",
    docsUrl: "https://developers.notion.com/docs/mcp",
    credentialUrl: "https://www.notion.so/profile/integrations",
  },
  {
    id: "canva",
    name: "Canva",
    descriptionKey: "canva",
    category: "collab",
    transport: remote("https://mcp.canva.com/mcp"),
    authKind: "oauth",
    oauthGate: "vendor_pending",
    vendorGate: "canva_callback",
    docsUrl: "https://www.canva.dev/docs/connect/canva-mcp-server-setup/",
    credentialUrl: "https://www.canva.com/developers/",
  },
  {
    id: "supabase",
    name: "Supabase",
    descriptionKey: "supabase",
    category: "storage",
    transport: remote("https://mcp.supabase.com/mcp"),
    scope: SUPABASE_SCOPE,
    authKind: "oauth",
    oauthGate: "ready",
    docsUrl: "https://supabase.com/docs/guides/getting-started/mcp",
    credentialUrl: "https://supabase.com/dashboard/account/tokens",
    legacyStdioPackages: ["@supabase/mcp-server-supabase"],
  },
  {
    id: "neon",
    name: "Neon",
    descriptionKey: "neon",
    category: "storage",
    transport: remote("https://mcp.neon.tech/mcp"),
    authKind: "oauth",
    oauthGate: "ready",
    docsUrl: "https://neon.com/docs/ai/neon-mcp-server",
    credentialUrl: "https://console.neon.tech/app/settings/api-keys",
    legacyStdioPackages: ["@neondatabase/mcp-server-neon"],
  },
  {
    id: "cloudflare",
    name: "Cloudflare",
    descriptionKey: "cloudflare",
    category: "dev",
    transport: remote("https://bindings.mcp.cloudflare.com/mcp"),
    authKind: "oauth",
    oauthGate: "ready",
    docsUrl: "https://developers.cloudflare.com/agents/model-context-protocol/mcp-servers-for-cloudflare/",
    credentialUrl: "https://dash.cloudflare.com/profile/api-tokens",
  },
  {
    id: "tianyancha",
    name: "天眼查",
    latinName: "Tianyancha",
    descriptionKey: "tianyancha",
    category: "system",
    transport: remote("https://mcp.tianyancha.com/mcp"),
    scope: "mcp:tools.call mcp:quota.read",
    authKind: "oauth",
    oauthGate: "ready",
    docsUrl: "https://open.tianyancha.com",
    credentialUrl: "https://open.tianyancha.com",
    legacyRemoteUrls: ["https://open.tianyancha.com/mcp"],
  },
  {
    id: "hithink-a-share",
    name: "同花顺 · A股数据",
    latinName: "Hithink",
    descriptionKey: "hithinkAShare",
    category: "storage",
    transport: remote("https://mcp.10jqka.com.cn/mcp", { "X-api-key": "YOUR_HITHINK_API_KEY" }),
    authKind: "api_key",
    docsUrl: "https://www.10jqka.com.cn",
    credentialUrl: "https://www.10jqka.com.cn",
  },
  {
    id: "dingtalk",
    name: "钉钉",
    latinName: "DingTalk",
    descriptionKey: "dingtalk",
    category: "collab",
    transport: {
      kind: "stdio",
      command: "npx",
      args: ["-y", "dingtalk-mcp@latest"],
      env: {
        DINGTALK_Client_ID: "",
        DINGTALK_Client_Secret: "",
        ACTIVE_PROFILES: "dingtalk-contacts,dingtalk-calendar",
      },
    },
    authKind: "app_credentials",
    docsUrl: "https://open.dingtalk.com/document/",
    credentialUrl: "https://open-dev.dingtalk.com",
  },
];

export const needsCredentials = ({ authKind }: McpCatalogEntry): boolean => authKind !== "oauth";
export const isOAuthReady = ({ authKind, oauthGate }: McpCatalogEntry): boolean =>
  authKind === "oauth" && oauthGate === "ready";
export const isBackendOAuth = (entry: McpCatalogEntry): boolean =>
  isOAuthReady(entry) && entry.oauthHost === "norvane_backend";
export const isVendorPending = ({ authKind, oauthGate }: McpCatalogEntry): boolean =>
  authKind === "oauth" && oauthGate === "vendor_pending";
