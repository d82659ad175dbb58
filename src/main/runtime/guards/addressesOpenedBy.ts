import { addressesIn } from '#main/tools/index.ts';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { textsIn } from '#shared/textsIn.ts';
import { toolFacts } from '#shared/tools/index.ts';
import type { TurnToolCall } from '../turn/turn.ts';
import { collectCredentialNames } from '../credentials/textsOf.ts';
import { reachesPeople } from './dispatch/messageRecipients.ts';

/** A web address and nothing else, with its scheme or without. */
const ADDRESS = /^(?:https?:\/\/\S+|(?:[\w-]+\.)+[a-z][\w-]+(?::\d+)?[/?]\S*)$/i;

/**
 * The web addresses to which a call may lead its tool. What a connection's or the owner's own tool does with one, nobody
 * knows. The browser has rules of its own, and a message is judged by who gets it.
 */
export function addressesOpenedBy({
  name,
  sideEffects,
  input,
}: Pick<TurnToolCall, 'name' | 'sideEffects' | 'input'>): string[] {
  const isRead = name === 'fetch_web' || sideEffects === 'external_read';
  // A search is told what to look for, and opens nothing.
  if (name === 'web_search' || (toolFacts(name) && !isRead)) return [];
  // Where a saved secret goes is approved by itself, once for each place.
  if (name !== 'fetch_web' && collectCredentialNames(input).length > 0) return [];
  if (isBrowserToolName(name) || reachesPeople(name, sideEffects, input)) return [];
  const addresses = [...textsIn(input)].flatMap((text) => {
    const value = text.trim();
    if (ADDRESS.test(value)) return /^https?:/i.test(value) ? value : `https://${value}`;
    // What is written down may hold links. What is asked for may be looked up.
    return isRead ? addressesIn(value) : [];
  });
  return [...new Set(addresses)];
}
