import type { Secrets } from "./secrets.ts";

export interface AccessClaims {
  /** The user. */
  sub: string;
  /** The session. */
  sid: string;
  /** Unix seconds. */
  iat: number;
  exp: number;
}

const PURPOSE = "access-token";
const HEADER = encode({ alg: "HS256", typ: "JWT" });

/** Access tokens are JWTs, because the host reads from them when they run out. */
export function writeAccessToken(secrets: Secrets, claims: AccessClaims): string {
  const content = `${HEADER}.${encode(claims)}`;
  return `${content}.${secrets.sign(PURPOSE, content)}`;
}

/** The claims of a token that this installation signed, whether or not they still hold. */
export function readAccessToken(secrets: Secrets, token: string): AccessClaims | null {
  const [header, claims, signature, ...rest] = token.split(".");
  if (header !== HEADER || !claims || !signature || rest.length > 0) return null;
  if (!secrets.matches(PURPOSE, `${header}.${claims}`, signature)) return null;
  return JSON.parse(Buffer.from(claims, "base64url").toString()) as AccessClaims;
}

function encode(part: object): string {
  return Buffer.from(JSON.stringify(part)).toString("base64url");
}
