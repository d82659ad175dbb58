/*
 * Draws one row for each chat that waits for the owner, flagged with the word for its kind of
 * wait. The waiting chats come from a shared hook and their titles from the session list. A click
 * stores the chat's id before the link opens the chat view, which therefore needs no id in its
 * address.
 */
import { Link } from 'react-router';
import { chatTitle } from '#renderer/chat/standalone/chatTitle.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { useWaitingChats } from '#renderer/shell/useWaitingChats.ts';
import { Entry, Sheet } from '#renderer/ui/Sheet.tsx';
import { WAIT_WORDS } from '#shared/schemas/waitingChat.ts';

/** Where Home's flag in the rail leads: the chats in which an agent has stopped for the owner. */
export function WaitingChats() {
  const workspaceId = useActiveProjectId();
  const openChat = useUIStore((state) => state.setActiveChatSessionId);
  const waiting = useWaitingChats();
  // Asked for only while some chat waits. With staleTime 0 a cached list counts as old at once, so
  // a new mount fetches again.
  const { data: sessions } = api.chat.listSessions.useQuery(
    { workspaceId },
    { enabled: waiting.length > 0, staleTime: 0 },
  );
  // Until the first list has arrived there is nothing to draw titles from, so the whole sheet
  // stays away.
  if (waiting.length === 0 || !sessions) return null;
  return (
    <Sheet className="mt-4">
      {waiting.map(({ sessionId, kind }) => (
        <Entry key={sessionId} flag={WAIT_WORDS[kind]} className="relative">
          <Link
            to="/?view=chat"
            onClick={() => openChat(sessionId)}
            className="block truncate rounded-1 text-title font-medium after:absolute after:inset-0 hover:underline"
          >
            {chatTitle(
              sessions.find(({ id }) => id === sessionId),
              [],
            )}
          </Link>
        </Entry>
      ))}
    </Sheet>
  );
}
