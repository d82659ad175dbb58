/*
 * Lists for a chat up to three unsent messages by jobs whose recipients the owner's message seems
 * to name. Outside a plain chat, or with no provider of heldMessages, the text is empty.
 */
import { heldMessages, type HeldMessage } from '#main/contracts/heldMessages.ts';
import { isProvided } from '#main/contracts/service.ts';
import { excerpt } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

const MAX_MESSAGES = 3;
const MESSAGE_CHARS = 2000;

/** Of whom the owner speaks in a chat: he may want it changed or sent from there. */
export function heldMessagesLayer({ request, isNew }: PromptDraft): string {
  const { type, roomScope, incognito, workspaceId } = request.task;
  if (type !== 'chat' || roomScope || incognito || !isProvided(heldMessages)) return '';
  const words = new Set(wordsIn(request.message));
  // One shared word is enough: "anna.berg" before the @ gives "anna" and "berg", and either fits.
  const isMeant = ({ to }: HeldMessage) =>
    to.some((address) => wordsIn(address.split('@')[0] ?? '').some((name) => words.has(name)));
  // The cut to three comes before isNew, so lines that isNew turns down still use up places.
  const lines = heldMessages
    .list(workspaceId)
    .filter(isMeant)
    .slice(0, MAX_MESSAGES)
    .map(({ job, input }) => `- “${job}”: ${excerpt(JSON.stringify(input), MESSAGE_CHARS)}`)
    .filter(isNew);
  return lines.length > 0
    ? `# Written by jobs, not sent, and waiting on Home. An answer sent from here takes the place of the one there.\n${lines.join('\n')}`
    : '';
}

/**
 * Shorter names, such as "Jo", never match.
 */
const wordsIn = (text: string): string[] => text.toLowerCase().match(/\p{L}{3,}/gu) ?? [];
