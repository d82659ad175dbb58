import { AUTHORING_SESSION_TITLE_PREFIX } from '#shared/schemas/chatSessionTitles.ts';
import type { SessionMessage } from '../session/sessionMessages.ts';

const UNTITLED = 'New Chat';
const MAX_CHARS = 60;

/** What a chat is called. Until it has a title of its own, its first message stands for it. */
export function chatTitle(
  session: { title: string; incognito: boolean } | undefined,
  messages: readonly Pick<SessionMessage, 'role' | 'content'>[],
): string {
  if (session && session.title !== UNTITLED) {
    const { title } = session;
    return title.startsWith(AUTHORING_SESSION_TITLE_PREFIX)
      ? title.slice(AUTHORING_SESSION_TITLE_PREFIX.length)
      : title;
  }
  const first = messages
    .find(({ role }) => role === 'user')
    ?.content.trim()
    .split('\n')[0];
  return first?.slice(0, MAX_CHARS) || (session?.incognito ? 'Incognito chat' : 'New chat');
}
