import { Eye, EyeOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Input, type InputProps } from "#src/ui/input.tsx";

/** A field for an API key: hidden, and no password that a browser should keep or fill in. */
export function SecretInput(props: Omit<InputProps, "type" | "trailing" | "autoComplete">) {
  const { t } = useTranslation("organization");
  const [isShown, setIsShown] = useState(false);
  return (
    <Input
      {...props}
      type={isShown ? "text" : "password"}
      autoComplete="new-password"
      spellCheck={false}
      trailing={
        <IconButton
          size="small"
          label={isShown ? t("llm.apiKey.hide", "隐藏密钥") : t("llm.apiKey.show", "显示密钥")}
          onClick={() => setIsShown(!isShown)}
        >
          {isShown ? <EyeOff size={14} /> : <Eye size={14} />}
        </IconButton>
      }
    />
  );
}
