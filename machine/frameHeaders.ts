import { FRAME_SCRIPT, type FrameKind } from "#protocol/host/content.ts";

/** The addresses from which pages in documents take their libraries, unless `NORVANE_FRAME_ORIGINS` says otherwise. */
const FRAME_ORIGINS = [
  "https://cdn.jsdelivr.net",
  "https://unpkg.com",
  "https://cdnjs.cloudflare.com",
  "https://fonts.googleapis.com",
  "https://fonts.gstatic.com",
];

/** The origins in a list, whole ones only: nothing else of a setting or an address gets into a policy. */
export function originsIn(list: readonly string[]): string[] {
  const origins = list.flatMap((text) => URL.parse(text)?.origin ?? []);
  return [...new Set(origins.filter((origin) => /^https?:\/\/[\w.:-]+$/.test(origin)))];
}

export function readFrameOrigins(setting: string | undefined): string[] {
  return setting === undefined ? FRAME_ORIGINS : originsIn(setting.split(/[\s,]+/));
}

export interface FrameOptions {
  kind: FrameKind;
  /** The origin of the frames themselves. */
  origin: string;
  /** Where the pages are that may show the content: an origin, or "'self'" or "'none'". */
  pagesOrigin: string;
  frameOrigins: readonly string[];
  /** The addresses from where the person lets pictures, films and pages in. */
  shown: readonly string[];
  /** For a page that is one of several files: the address below which they lie. */
  site?: string;
}

/** The headers that hold framed content, whatever it tries: no origin, so no storage and no cookies, and no way out. */
export function frameHeaders({ kind, origin, pagesOrigin, frameOrigins, shown, site }: FrameOptions) {
  const isWeb = kind === "web";
  const beside = site ? [site] : [];
  const [libraries, media] = isWeb
    ? [
        [...beside, ...frameOrigins],
        [...beside, ...shown],
      ]
    : [[], []];
  const directives = {
    "default-src": ["'none'"],
    // parts of a document are HTML, too, whose scripts nobody wants
    "script-src": kind === "docx" ? [`${origin}/${FRAME_SCRIPT}`] : ["'unsafe-inline'", ...libraries],
    "style-src": ["'unsafe-inline'", ...libraries],
    "font-src": ["data:", ...(kind === "docx" ? ["blob:"] : libraries)],
    "img-src": ["data:", "blob:", ...media],
    "media-src": ["data:", "blob:", ...media],
    ...(media.length > 0 && { "frame-src": media }),
    ...(site && { "connect-src": beside, "worker-src": ["blob:"] }),
    "base-uri": ["'none'"],
    "form-action": ["'none'"],
    "frame-ancestors": [pagesOrigin],
    sandbox: ["allow-scripts"],
  };
  const own = kind === "docx" ? [origin] : [];
  const reachable = originsIn([...own, ...libraries, ...media]).map((origin) => JSON.stringify(origin));
  return {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": Object.entries(directives)
      .map(([name, values]) => `${name} ${values.join(" ")}`)
      .join("; "),
    // the policy above knows neither a frame's own way to another page nor calls between browsers
    "Connection-Allowlist": `(${reachable.join(" ")})`,
    "Cross-Origin-Resource-Policy": "cross-origin",
    "Referrer-Policy": "no-referrer",
    "X-DNS-Prefetch-Control": "off",
    "X-Content-Type-Options": "nosniff",
    "Cache-Control": "no-cache",
  };
}
