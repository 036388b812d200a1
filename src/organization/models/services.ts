import type { TFunction } from "i18next";
import type { ModelCatalog } from "#protocol/api/llm.ts";
import { IS_PLAN_OFFERED } from "#src/chat/runtime/deviceModels.ts";

/** Something that people can connect, as they choose it. */
export interface LlmServiceEntry {
  id: string;
  /** The name by which the backend calls services of this kind. */
  providerName: string;
  name: string;
  /** The service's address; empty where people type their own. */
  baseUrl: string;
  /** Where such servers listen unless somebody has changed that: taken when no address is typed. */
  usualUrl?: string;
  key: "required" | "optional" | "none";
  /** The page where one gets a key. */
  keyUrl?: string | undefined;
  /** Whether the service shows only when somebody looks for more. */
  isRare: boolean;
  /** Whether the person signs in there, in the place of a key. */
  isPlan?: boolean;
}

/** A service with neither a name nor an address of its own: any server that speaks the common language. */
const ANY_SERVICE = "openai_compatible";

/** The well-known ones first, then a server of one's own, which needs no key. */
export function buildLlmServiceCatalog(
  services: ModelCatalog["providers"],
  t: TFunction,
  language: string,
): LlmServiceEntry[] {
  const known = Object.entries(services)
    .filter(([type]) => type !== ANY_SERVICE)
    .map(([type, service]): LlmServiceEntry => ({
      id: type,
      providerName: type,
      name: service.display_name,
      baseUrl: service.default_base_url,
      key: service.api_key_required ? "required" : "optional",
      keyUrl: service.key_url,
      isRare: service.group !== "recommended",
      ...(language !== "zh-CN" &&
        service.international && {
          baseUrl: service.international.base_url,
          keyUrl: service.international.key_url,
        }),
    }));
  const own = { providerName: ANY_SERVICE, baseUrl: "" };
  const plan: LlmServiceEntry = {
    id: "chatgpt_codex",
    providerName: "openai",
    name: t("organization:llm.codex.vendorLabel", "ChatGPT（Codex 登录）"),
    baseUrl: "",
    key: "none",
    isRare: false,
    isPlan: true,
  };
  return [
    ...known.filter(({ isRare }) => !isRare),
    ...(IS_PLAN_OFFERED ? [plan] : []),
    {
      ...own,
      id: "local",
      name: t("organization:llm.serviceCatalog.local", "这台电脑"),
      usualUrl: "http://localhost:11434",
      key: "none",
      isRare: false,
    },
    ...known.filter(({ isRare }) => isRare),
    {
      ...own,
      id: ANY_SERVICE,
      name: t("organization:llm.serviceCatalog.openaiCompatible.label", "兼容 OpenAI 的服务"),
      key: "optional",
      isRare: true,
    },
  ];
}

/**
 * An address as people type it: "localhost:11434", "api.example.com/v1". Whatever lies out in the web is spoken with
 * in secret, as a key goes there. Answers nothing for what is no address.
 */
export function completeAddress(typed: string): string | null {
  const text = typed.trim();
  const address = /^[a-z]+:\/\//i.test(text) ? text : `${isNearby(text) ? "http" : "https"}://${text}`;
  if (!text || /\s/.test(text) || !URL.canParse(address)) return null;
  return /^https?:$/.test(new URL(address).protocol) ? address : null;
}

/** A name without a dot, one of a home network, or a bare number: certificates are rare there. */
export function isNearby(address: string): boolean {
  const host = address
    .replace(/^[a-z]+:\/\//i, "")
    .replace(/[/?#].*$/, "")
    .replace(/:\d+$/, "");
  return !host.includes(".") || /^[\d.]+$|^\[.*\]$|\.(localhost|local|lan|internal)$/i.test(host);
}
