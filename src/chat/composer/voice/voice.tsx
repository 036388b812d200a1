/*
 * Lets the person dictate into the composer: an idle button starts a recording, and a capsule with
 * levels and time takes its place until the end. The words come from useVoiceRecording, each time
 * all of them since the begin, and `write` exchanges its last text for the new one without
 * touching what the person typed. Names from recent messages and the settings go the other way, as
 * phrases to expect. When the message is being sent, the recording is dropped.
 */
import { Mic, Square, X } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { changeComposer, composerContent, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import { focusComposer, writeAsTyped } from "../focusComposer.ts";
import { applyReplacements } from "./applyReplacements.ts";
import { namesIn } from "./namesIn.ts";
import { mergedHotwords, useVoiceSettingsStore } from "./useVoiceSettingsStore.ts";
import {
  LONGEST_SECONDS,
  type Recording,
  useVoiceRecording,
  type VoiceProblem,
} from "./useVoiceRecording.ts";

interface VoiceProps {
  scopeKey: string;
  sessionId: string | null;
  language: string;
}

const LAST_MESSAGES = 6;

/**
 * Of this recording, in which each time all that was said comes anew: `text` is what stands in the composer of it. Words
 * that the person has changed there since are theirs, and only what came after these `settled` ones is still written.
 */
const NOTHING = { heard: "", settled: "", text: "" };

/** The button that listens, and what it shows meanwhile. */
export default function Voice({ scopeKey, sessionId, language }: VoiceProps) {
  const { t } = useTranslation("chat");
  // Lies in a ref because the recording keeps the `write` of the render in which it began, while
  // this changes with each result.
  const written = useRef(NOTHING);
  const write = (heard: string) => {
    const { text } = composerContent(scopeKey);
    const last = written.current;
    // Before the first result `last.text` is empty, and every text ends with that, so the whole
    // text counts as the person's and stays in front.
    const isChanged = !text.endsWith(last.text);
    // If "Please call Ada" was changed to "Please call Ida,", "call Ada" is settled. When "call
    // Ada tomorrow" is heard next, only "tomorrow" is added.
    const settled = isChanged ? last.heard : last.settled;
    const before = isChanged ? text : text.slice(0, text.length - last.text.length);
    const further = heard.startsWith(settled) ? heard.slice(settled.length).trim() : heard;
    const words = applyReplacements(further, useVoiceSettingsStore.getState().rules);
    // The gap is kept as part of the written text, so that it goes with the words at the next
    // result: "Please right" is cut back to "Please" and not to "Please ".
    const gap = before && !/\s$/.test(before) && words ? " " : "";
    // `heard` stays as it came, before the replacements, because it may become the settled part,
    // which is compared with raw words again.
    written.current = { heard, settled, text: `${gap}${words}` };
    const next = `${before}${gap}${words}`;
    if (next === text) return;
    const isCorrected = !isChanged && last.text !== "";
    // Where writeAsTyped reports that it didn't write, the text goes straight into the composer's
    // state.
    if (!writeAsTyped(scopeKey, next, isCorrected)) changeComposer(scopeKey, { text: next });
  };
  const tell = (problem: VoiceProblem) => {
    if (problem === "silence") toast.info(t("voice.emptyResult", "未检测到语音内容"));
    else if (problem === "permission")
      toast.error(t("voice.micPermission", "麦克风权限被拒绝，请在系统设置中允许使用麦克风。"));
    else if (problem === "language") {
      toast.error(t("voice.noLanguage", "此浏览器无法下载这种语言的语音识别"));
      // prepareHearing has noted the language as missed, but the cached answer never goes stale by
      // itself. This makes the query ask again.
      void queryClient.invalidateQueries({ queryKey: ["hearing"] });
    } else toast.error(t("voice.errorGeneric", "语音识别失败"));
  };
  const { recording, start, stop, cancel } = useVoiceRecording({
    language,
    // Called when the recognition starts, so it reads both stores at that moment and needs no
    // subscription.
    phrases() {
      const { enableDialogContext } = useVoiceSettingsStore.getState();
      const messages = useChatStore.getState().messagesBySessionId[sessionId ?? ""] ?? [];
      const last = enableDialogContext ? messages.slice(-LAST_MESSAGES) : [];
      return mergedHotwords(namesIn(last.map(({ content = "" }) => content)));
    },
    onWords: write,
    onEnd() {
      // Must be emptied after a failure or a cancel, too: the next recording would otherwise take
      // the old words for its own and replace them.
      written.current = NOTHING;
      focusComposer(sessionId);
    },
    onProblem: tell,
  });
  const isSending = useComposerContent(scopeKey, ({ attempt }) => attempt?.isOpen === true);
  // `cancel` is a new function at each render. As an effect event it stays out of the
  // dependencies, so the effect runs only when sending begins or ends.
  const drop = useEffectEvent(cancel);
  useEffect(() => {
    // the message is as it was when it went
    if (isSending) drop();
  }, [isSending]);
  const label = t("voice.inputTitle", "语音输入");
  const keys = useVoiceSettingsStore(({ voiceShortcut }) => voiceShortcut);
  const isIdle = recording.state === "idle";
  // The same keys start and stop, as `run` changes with the state; while preparing, they end the
  // attempt.
  useShortcut({ id: "chat.voice", keys, label: () => label, icon: <Mic />, run: isIdle ? start : stop });
  if (isIdle)
    return (
      <IconButton label={label} shortcut={keys} onClick={start}>
        <Mic size={15} strokeWidth={1.75} />
      </IconButton>
    );
  return <VoiceRecordingCapsule recording={recording} onStop={stop} onCancel={cancel} />;
}

interface VoiceRecordingCapsuleProps {
  recording: Recording;
  onStop: () => void;
  onCancel: () => void;
}

/**
 * The time turns red when this much is left: with a limit of 300 seconds, from 4:50 on.
 */
const LAST_SECONDS = 10;

function VoiceRecordingCapsule({ recording, onStop, onCancel }: VoiceRecordingCapsuleProps) {
  const { t } = useTranslation("chat");
  const { state, levels, seconds } = recording;
  // Without dependencies the listener is renewed after each render and so calls the latest
  // `onCancel`. In the capture phase it takes Escape before handlers further down can act on it.
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      onCancel();
    };
    window.addEventListener("keydown", listen, true);
    return () => window.removeEventListener("keydown", listen, true);
  });
  const isPreparing = state === "preparing";
  return (
    <span className="flex h-7 items-center gap-2 rounded-full bg-hover pl-2.5 text-sm text-muted">
      <span role="status" className="sr-only">
        {isPreparing ? t("voice.connecting", "正在连接...") : t("voice.recording", "语音输入")}
      </span>
      {isPreparing ? (
        <Spinner size={14} />
      ) : (
        <>
          <span aria-hidden className="flex h-4 items-center gap-px text-mark">
            {levels.map((level, place) => (
              <span
                key={place}
                style={{ height: `${level * 100}%` }}
                className="w-0.5 rounded-full bg-current"
              />
            ))}
          </span>
          <span className={cx("tabular-nums", LONGEST_SECONDS - seconds <= LAST_SECONDS && "text-danger")}>
            {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, "0")}
          </span>
        </>
      )}
      {isPreparing ? (
        <IconButton label={t("voice.cancel", "取消")} onClick={onCancel}>
          <X size={14} />
        </IconButton>
      ) : (
        <IconButton label={t("voice.capsuleStop", "停止录音")} onClick={onStop}>
          <Square size={11} fill="currentColor" />
        </IconButton>
      )}
    </span>
  );
}
