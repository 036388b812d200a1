import { useEffect } from "react";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useUserProfile, useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";

export interface UserMessageBubbleProps {
  message: ChatMessage;
  sessionId: string;
  tabScopeKey: string | null;
}

export function UserMessageBubble({ message }: UserMessageBubbleProps) {
  return (
    <div className="flex flex-col items-end gap-1.5 pl-12">
      <Author message={message} />
      {message.content?.trim() && (
        <div className="max-w-full rounded-dialog rounded-tr-[4px] bg-hover px-3 py-2 [overflow-wrap:anywhere] whitespace-pre-wrap">
          {message.content}
        </div>
      )}
    </div>
  );
}

function Author({ message }: { message: ChatMessage }) {
  const own = useAuthStore((state) => state.user);
  const userId = message.sender_user_id ?? own?.id;
  const profile = useUserProfile(userId);
  useEffect(() => {
    if (userId) useUserProfileCache.getState().ensureProfiles([userId]);
  }, [userId]);
  const account = userId === own?.id ? own : undefined;
  const name =
    profile?.nickname || message.sender_display_name || account?.nickname || account?.username || "";
  if (!name) return null;
  return (
    <div className="flex items-center gap-2 text-sm text-muted">
      {name}
      <UserAvatar name={name} avatarUrl={profile?.avatar} seed={userId} size={24} decorative />
    </div>
  );
}
