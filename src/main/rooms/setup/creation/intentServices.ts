/** Which services the owner's description of a room points at. */
import { findBuiltinConnection, INTEGRATION_CATALOG } from '#main/connections/index.ts';
import { distinctWords, isStopword } from '#main/lib/index.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { integrationIdOf, isUsable, listAccounts } from '../accounts.ts';

export const EMAIL_INTEGRATION_ID = 'google-workspace';
const MAX_OPTIONS = 8;
const MAX_WORK_FROM = 3;
const MAX_GAPS = 2;
/**
 * A forced service (100) ranks above one that is merely connected (50), and both rank above plain
 * word matches, which count one point for each shared word. The points add up: a connected mailbox
 * scores at least 150 when the intent mentions receipts.
 */
const FORCED_SCORE = 100;
const CONNECTED_SCORE = 50;
/**
 * Matches whole words in any case: "E-mails" and "receipt" count, "emailing" does not.
 */
const MENTIONS_EMAIL = /\b(?:e-?mails?|gmail|inbox|mailbox|receipts?)\b/i;
const MENTIONS_BOOKS = /\b(?:quickbooks|accounting|bookkeep\w*|expenses?|invoices?|ledger)\b/i;

export interface CapabilityOption {
  id: string;
  name: string;
  categories: string[];
  isConnected: boolean;
}

export interface CapabilityNotes {
  workFrom: string[];
  gaps: { integrationId: string; name: string }[];
}

export const needsEmailSource = (intent: string): boolean => MENTIONS_EMAIL.test(intent);

/**
 * Words under four letters are dropped, so "tax" can never cause a match through this function.
 */
export const significantWords = (text: string): string[] =>
  [...distinctWords(text)].filter((word) => word.length >= 4 && !isStopword(word));

const offeredTemplates = () => INTEGRATION_CATALOG.filter(({ deprecated }) => !deprecated);

/** Best first. What is connected always counts: the owner's sentence seldom says where its matter arrives. */
export function proposalCapabilityOptions(intent: string): CapabilityOption[] {
  // Short words stay in here, unlike in significantWords, because a weak match only adds one point
  // to a ranking.
  const words = new Set([...distinctWords(intent)].filter((word) => !isStopword(word)));
  // An account that is not usable, such as a revoked one, does not make its service connected.
  const connected = new Set(listAccounts().filter(isUsable).map(integrationIdOf));
  const isForced = (id: string) =>
    (id === EMAIL_INTEGRATION_ID && needsEmailSource(intent)) ||
    (id === 'quickbooks' && MENTIONS_BOOKS.test(intent));
  // A service with no points at all is left out. The limit of eight applies to the place in the
  // sorted list, but a connected service passes it at any place, so the result can hold more than
  // eight. Equal scores are ordered by name, which keeps the order stable between calls.
  return offeredTemplates()
    .map(({ id, name, description, categories = [], domain = '' }) => {
      const shared = words.intersection(distinctWords([name, description, ...categories, domain].join(' ')));
      const isConnected = connected.has(id);
      return {
        option: { id, name, categories, isConnected },
        score: (isForced(id) ? FORCED_SCORE : 0) + (isConnected ? CONNECTED_SCORE : 0) + shared.size,
      };
    })
    .filter(({ score }) => score > 0)
    .toSorted((one, other) => other.score - one.score || one.option.name.localeCompare(other.option.name))
    .filter(({ option }, at) => option.isConnected || at < MAX_OPTIONS)
    .map(({ option }) => option);
}

/**
 * One shared word is enough. The description is left out of the comparison, so this test is
 * narrower than the scoring in proposalCapabilityOptions.
 */
const entryMatchesIntent = (
  { name, categories = [] }: IntegrationTemplate,
  intentWords: ReadonlySet<string>,
) => significantWords([name, ...categories].join(' ')).some((word) => intentWords.has(word));

/** What the room could work from today, and what would have to be connected. */
export function deriveCapabilityNotes(workspaceId: string, intent: string): CapabilityNotes {
  const words = new Set(significantWords(intent));
  const needsEmail = needsEmailSource(intent);
  // Object.groupBy creates no key for a group without entries, hence the two empty defaults.
  const { connected = [], missing = [] } = Object.groupBy(
    offeredTemplates().filter(
      (entry) => entryMatchesIntent(entry, words) || (needsEmail && entry.id === EMAIL_INTEGRATION_ID),
    ),
    ({ id }) => (findBuiltinConnection(workspaceId, id)?.status === 'connected' ? 'connected' : 'missing'),
  );
  // Both lists keep the order of the catalog and are cut, not ranked. An intent that needs mail
  // gets no web search as a substitute: "Sort my receipts" without a connected mailbox gives an
  // empty workFrom and the mailbox as a gap.
  return {
    workFrom: [
      ...connected.slice(0, MAX_WORK_FROM).map(({ name }) => name),
      ...(needsEmail ? [] : ['open-web search']),
    ],
    gaps: missing.slice(0, MAX_GAPS).map(({ id, name }) => ({ integrationId: id, name })),
  };
}
