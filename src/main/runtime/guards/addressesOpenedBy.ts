import { addressesIn } from '#main/tools/index.ts';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { textsIn } from '#shared/textsIn.ts';
import { toolFacts } from '#shared/tools/index.ts';
import type { TurnToolCall } from '../turn/turn.ts';
import { collectCredentialNames } from '../credentials/textsOf.ts';
import { reachesPeople } from './dispatch/messageRecipients.ts';
import { fetchedWhenShown } from './fetchedWhenShown.ts';

/** Read as the web reads it: a blank or a line break ends no address there. */
const WITH_SCHEME = /^(?:(?:https?|wss?|s?ftps?):|\/\/)/i;
/** A name with a path, a number, or a name below another one, which can be a message by itself. */
const WITHOUT_SCHEME =
  /^(?:(?:[\w-]+\.)+[a-z][\w-]+(?::\d+)?[/?]\S*|\d+(?:\.\d+){3}(?::\d+)?(?:[/?]\S*)?|(?:[\w-]+\.){2,}[a-z][\w-]+)$/i;

type Opening = Pick<TurnToolCall, 'name' | 'sideEffects' | 'input'>;

/**
 * The web addresses to which a call may lead its tool, or whoever is shown what it writes. What a connection's or the
 * owner's own tool does with one, nobody knows. The browser has rules of its own.
 */
export function addressesOpenedBy(call: Opening): string[] {
  const { name, sideEffects, input } = call;
  const isRead = name === 'fetch_web' || sideEffects === 'external_read';
  const texts = [...textsIn(input)];
  // It is read outside Tavrin, which fetches nothing that a document names.
  if (name === 'save_file') return texts.flatMap(fetchedWhenShown);
  // A search is told what to look for, and opens nothing.
  if (name === 'web_search' || isBrowserToolName(name) || (toolFacts(name) && !isRead)) return [];
  return [...new Set([...(isRead ? [] : texts.flatMap(fetchedWhenShown)), ...openedBy(call, texts, isRead)])];
}

function openedBy(
  { name, sideEffects, input }: Opening,
  texts: readonly string[],
  isRead: boolean,
): string[] {
  // Where a saved secret goes is approved by itself, once for each place.
  if (name !== 'fetch_web' && collectCredentialNames(input).length > 0) return [];
  // A message is judged by who gets it.
  if (reachesPeople(name, sideEffects, input)) return [];
  return texts.flatMap((text) => {
    const value = text.trim();
    if (WITH_SCHEME.test(value)) {
      const parts = value.split(/\s+/);
      const isList = name !== 'fetch_web' && parts.every((part) => WITH_SCHEME.test(part));
      // What follows a "#" stays here.
      return name === 'fetch_web' ? value.replace(/#.*$/s, '') : (isList ? parts : [value]).map(withScheme);
    }
    if (WITHOUT_SCHEME.test(value)) return withScheme(`//${value}`);
    // What is written down may hold links. What is asked for may be looked up.
    return isRead ? addressesIn(value) : [];
  });
}

const withScheme = (address: string): string => (address.startsWith('//') ? `https:${address}` : address);
