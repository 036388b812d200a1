import { inlineScripts } from "#machine/inlineScripts.ts";
import type { PageEnvironment, PageStart } from "#protocol/host/environment.ts";

/**
 * What a page may load and talk to. Everything is bundled: no code but ours, nothing evaluated at run time,
 * and no connection except to this host and the backend.
 */
export function contentPolicy(
  html: string,
  { environment, contentOrigin }: Pick<PageStart, "environment" | "contentOrigin">,
  hostOrigin: string,
): string {
  const backend = backendOrigins(environment);
  const web = [contentOrigin, ...backend.filter((origin) => origin.startsWith("http"))];
  const directives = {
    "default-src": ["'self'"],
    "script-src": ["'self'", ...inlineScripts(html)],
    "worker-src": ["'self'", "blob:"],
    // components set styles of their own while they run
    "style-src": ["'self'", "'unsafe-inline'"],
    // presentations bring fonts along
    "font-src": ["'self'", "data:", "blob:"],
    // pictures in documents and messages come from anywhere
    "img-src": ["'self'", "data:", "blob:", "https:", ...web],
    "media-src": ["'self'", "blob:", "https:", ...web],
    "connect-src": ["'self'", hostOrigin.replace("http", "ws"), "blob:", contentOrigin, ...backend],
    // films in documents, once somebody wants to see them
    "frame-src": ["'self'", "blob:", "https://www.youtube-nocookie.com", ...web],
    "frame-ancestors": ["'self'"],
    "object-src": ["'none'"],
    "base-uri": ["'self'"],
    "form-action": ["'self'"],
  };
  return Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources.join(" ")}`)
    .join("; ");
}

function backendOrigins(environment: PageEnvironment): string[] {
  const addresses = Object.values(environment).flatMap((value) =>
    // the page's other settings may look like one: "chat:input"
    /^(http|ws)s?:/.test(value) ? (URL.parse(value) ?? []) : [],
  );
  return [...new Set(addresses.map(({ protocol, host }) => `${protocol}//${host}`))];
}
