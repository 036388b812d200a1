import { isDetachedIMWindow } from "#src/im/detachedWindow.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** What a signed-in person works in. The sign-in needs none of its code. */
export const SignedInFrame = preloadable(() =>
  isDetachedIMWindow() ? import("./messagesFrame.tsx") : import("./signedInFrame.tsx"),
);
