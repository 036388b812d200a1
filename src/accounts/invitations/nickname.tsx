import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { JoinRequest } from "#protocol/api/organization.ts";
import { Input } from "#src/ui/input.tsx";
import { useAuthStore } from "../authStore.ts";

const NICKNAME_LENGTH = 50;

export type NicknameProblem = "required" | "length";

/** What is wrong with a name; nothing for one that can be carried in an organisation. */
function validateInvitationNickname(text: string): NicknameProblem | undefined {
  const { length } = text.trim();
  if (length === 0) return "required";
  return length > NICKNAME_LENGTH ? "length" : undefined;
}

/** The name that the signed-in user wants to carry, at first the one of their account. */
export function useInvitationNickname() {
  const { t } = useTranslation("organization");
  const accountName = useAuthStore((state) => state.user?.nickname ?? "");
  const [value, setValue] = useState(accountName);
  const [problem, setProblem] = useState<NicknameProblem>();
  const errors = {
    required: t("invitation.nickname.errors.required", "请输入昵称"),
    length: t("invitation.nickname.errors.length", "昵称不能超过 50 个字符"),
  };
  return {
    input: {
      value,
      error: problem && errors[problem],
      onChange(text: string) {
        setValue(text);
        setProblem(undefined);
      },
    },
    /** What to join with; nothing when the name has to be mended first. */
    check(): JoinRequest | undefined {
      const found = validateInvitationNickname(value);
      setProblem(found);
      if (found) return undefined;
      const nickname = value.trim();
      // without a name of its own the organisation follows the account's
      return nickname === accountName ? {} : { nickname };
    },
  };
}

export interface InvitationNicknameInputProps {
  inputId: string;
  value: string;
  error?: string | null | undefined;
  disabled?: boolean;
  onChange: (text: string) => void;
}

export function InvitationNicknameInput({
  inputId,
  value,
  error,
  disabled = false,
  onChange,
}: InvitationNicknameInputProps) {
  const { t } = useTranslation("organization");
  const [hintId, errorId] = [`${inputId}-hint`, `${inputId}-error`];
  return (
    <div className="flex flex-col gap-1">
      <label htmlFor={inputId} className="text-sm font-semibold">
        {t("invitation.nickname.label")}
      </label>
      <Input
        id={inputId}
        value={value}
        // a disabled field would lose the focus, and whoever has to mend the name their place
        readOnly={disabled}
        invalid={Boolean(error)}
        autoComplete="nickname"
        placeholder={t("invitation.nickname.placeholder")}
        aria-describedby={error ? `${hintId} ${errorId}` : hintId}
        onChange={({ target }) => onChange(target.value)}
      />
      <p id={hintId} className="text-sm text-muted">
        {t("invitation.nickname.visibilityHint")}
      </p>
      {error && (
        <p id={errorId} role="alert" className="text-sm text-danger">
          {error}
        </p>
      )}
    </div>
  );
}
