import { useState } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import { latestOnly } from "#src/services/flow.ts";
import { type FormMessage, formI18nMessage, formPlainMessage } from "../accountForms.ts";
import { useCountdown } from "./useCountdown.ts";

interface CodeRequest {
  send: () => Promise<{ message?: string } | void>;
  onSent: (message: FormMessage) => void;
  onFailed: (error: unknown) => void;
  /** The words that say that a code was sent, unless the server says something of its own. */
  successKey: TextKey;
}

/** Asks for a verification code and counts down until the next one may be asked for. */
export function useCodeRequest() {
  const [codeSending, setCodeSending] = useState(false);
  const { countdown, start } = useCountdown();
  const [requests] = useState(latestOnly);

  const request = async ({ send, onSent, onFailed, successKey }: CodeRequest) => {
    const isLatest = requests.start();
    setCodeSending(true);
    try {
      const answer = await send();
      if (!isLatest()) return;
      start();
      onSent(answer?.message ? formPlainMessage(answer.message) : formI18nMessage(successKey));
    } catch (error) {
      if (isLatest()) onFailed(error);
    } finally {
      if (isLatest()) setCodeSending(false);
    }
  };
  return {
    codeSending,
    countdown,
    request,
    /** The code should go elsewhere: what was sent, or still is, counts for nothing, nor does the wait. */
    forget() {
      requests.cancel();
      setCodeSending(false);
      start(0);
    },
  };
}
