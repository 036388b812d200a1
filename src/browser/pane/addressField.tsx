/*
 * Shows a short form of the page's address at rest and the full one while the person edits it.
 * Focus copies the address into local state, typing changes that copy, and blur drops it, so an
 * unfinished entry never reaches the page. Enter turns the text into an address or a search and
 * hands it to the owner.
 */
import { Lock, LockOpen } from "lucide-react";
import { type RefObject, useLayoutEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { shownAddress } from "#src/services/shownAddress.ts";
import { Input } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useBrowserPreferences } from "../browserPreferences.ts";
import { normalizeAddressInput } from "./addressInput.ts";

export interface AddressFieldProps {
  url: string;
  inputRef: RefObject<HTMLInputElement | null>;
  onGo: (url: string) => void;
  /** Called when the person goes back to the page. */
  onLeave: () => void;
}

/** Where the page is, and where the person wants to go: to an address, or to what a search finds. */
export function AddressField({ url, inputRef, onGo, onLeave }: AddressFieldProps) {
  const { t } = useTranslation("crawl");
  // Null means that nobody is editing; an empty string is a field the person has cleared, and it
  // stays empty.
  const [typed, setTyped] = useState<string | null>(null);
  const isTyping = typed !== null;
  // the whole address stands there now, and the next letter takes its place
  useLayoutEffect(() => {
    // Selecting has to wait until the full address has replaced the short one in the field. The
    // effect depends on isTyping and not on the text, otherwise each letter would select
    // everything again.
    if (isTyping) inputRef.current?.select();
  }, [isTyping, inputRef]);
  const isSecure = url.startsWith("https:");
  const sign = isSecure
    ? t("addressBar.secureTitle", "安全连接")
    : t("addressBar.insecureTitle", "不安全连接");
  return (
    <Input
      ref={inputRef}
      size="small"
      aria-label={t("addressBar.placeholder", "输入网址...")}
      placeholder={t("addressBar.placeholder", "输入网址...")}
      spellCheck={false}
      autoComplete="off"
      value={typed ?? shownAddress(url)}
      icon={
        url && (
          <span role="img" aria-label={sign} title={sign}>
            {isSecure ? <Lock /> : <LockOpen />}
          </span>
        )
      }
      onFocus={() => setTyped(url)}
      onBlur={() => setTyped(null)}
      onChange={({ target }) => setTyped(target.value)}
      onEnter={() => {
        if (!typed?.trim()) return;
        const address = URL.parse(
          normalizeAddressInput(typed, useBrowserPreferences.getState().searchEngine),
        )?.href;
        if (!address) {
          toast.error(
            t("urlInput.errors.invalid", "请输入有效的网址（例如：example.com 或 https://example.com）"),
          );
          // Returns without leaving, so the typed text stays there to be corrected.
          return;
        }
        onGo(address);
        onLeave();
      }}
      onEscape={(event) => {
        event.preventDefault();
        onLeave();
      }}
    />
  );
}
