import { useState } from "react";

interface KeyboardState {
  getModifierState?: (key: "CapsLock") => boolean;
}

/** The keyboard tells only with an event, so what one password field has learned serves the next one. */
let remembered: boolean | undefined;

/** Whether to warn of caps lock beside a password field. Spread `inputHandlers` on its input. */
export function useCapsLock() {
  const [capsLockOn, setCapsLockOn] = useState(false);

  const handleKeyEvent = (event: KeyboardState) => {
    const isOn = readCapsLock(event);
    if (isOn === undefined) return;
    remembered = isOn;
    setCapsLockOn(isOn);
  };
  const handleFocus = () => {
    if (remembered !== undefined) setCapsLockOn(remembered);
  };
  const handleBlur = () => setCapsLockOn(false);
  const resetCapsLockWarning = () => {
    remembered = undefined;
    setCapsLockOn(false);
  };
  const inputHandlers = {
    onKeyDown: handleKeyEvent,
    onKeyUp: handleKeyEvent,
    onMouseDown: handleKeyEvent,
    onPointerDown: handleKeyEvent,
    onFocus: handleFocus,
    onBlur: handleBlur,
  };
  return { capsLockOn, inputHandlers, handleKeyEvent, handleFocus, handleBlur, resetCapsLockWarning };
}

function readCapsLock(event: KeyboardState): boolean | undefined {
  try {
    return event.getModifierState?.("CapsLock");
  } catch {
    // an event that some extension made up
    return undefined;
  }
}
