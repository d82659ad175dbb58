/** Which opportunities a conversation is told of, under which reference, and what it keeps of them. */
import { and, eq, notInArray, sql, type SQL } from 'drizzle-orm';
import {
  getDb,
  rfpEmailConversations as conversations,
  rfpOpportunities as opportunities,
  rfpRequirements as requirements,
} from '#main/db/index.ts';
import {
  nonBidNotice,
  opportunityDeadline,
  opportunityFit,
  presentRfpOpportunity,
  publicListingUrl,
  TERMINAL_STAGES,
  type OpportunitySnapshot,
} from '#shared/rfp/index.ts';
import { tokensOf } from '../../discovery/screening/rankRecord.ts';
import type { OpportunityRow } from '../../opportunities/opportunityRows.ts';
import { findConversation, requirePilot, type Conversation, type Pilot } from '../pilotRows.ts';
import { opportunityReason } from './reasons.ts';

const MAX_OPEN_ADOPTED = 10;
const MIN_SHARED_WORDS = 2;
const MAX_CALLED = 3;

/** The opportunity's id by its reference, within one conversation. */
type References = Map<string, string>;

export const opportunitiesOf = ({ workspaceId }: Pilot, condition?: SQL): OpportunityRow[] =>
  getDb()
    .select()
    .from(opportunities)
    .where(and(eq(opportunities.workspaceId, workspaceId), condition))
    .orderBy(opportunities.id)
    .all();

/** Infinity without one. A date alone counts from the start of that day in UTC. */
export function deadlineTime(row: OpportunityRow): number {
  const { date } = opportunityDeadline(row);
  return date ? Date.parse(date) : Infinity;
}

export const eligibleOpportunity = ({ config }: Pilot, row: OpportunityRow, now = Date.now()): boolean =>
  row.stage !== 'submitted' &&
  !TERMINAL_STAGES.includes(row.stage) &&
  row.bidDecision !== 'no_bid' &&
  (opportunityFit(row) ?? 0) >= config.minimumFit &&
  deadlineTime(row) >= now &&
  !nonBidNotice({ ...row.payload, title: row.title });

/** What each of these opportunities demands, by its id. */
export function demandsOf(rows: readonly Pick<OpportunityRow, 'id'>[]): Map<string, string[]> {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const { opportunityId: id, source, mandatory, text } = requirements;
  const demands = new Map<string, string[]>();
  for (const one of getDb()
    .select({ id, source, mandatory, text })
    .from(requirements)
    .where(sql`${id} IN (SELECT value FROM json_each(${ids}))`)
    .orderBy(requirements.orderIdx)
    .all()) {
    const line = `[${one.source}; ${one.mandatory ? 'mandatory' : 'requirement'}] ${one.text}`;
    demands.set(one.id, [...(demands.get(one.id) ?? []), line]);
  }
  return demands;
}

export function opportunitySnapshot(
  pilot: Pilot,
  row: OpportunityRow,
  ref: string,
  demands = demandsOf([row]),
): OpportunitySnapshot {
  const { id, title, url, agency } = presentRfpOpportunity(row);
  const { date: deadline, source } = opportunityDeadline(row);
  const { discoveryUrl, url: listedUrl } = row.payload ?? {};
  const listingUrl = url
    ? null
    : (publicListingUrl(discoveryUrl) ?? publicListingUrl(listedUrl) ?? publicListingUrl(row.url));
  return {
    ref,
    id,
    title,
    url,
    agency,
    deadline,
    ...(source && { deadlineSource: source }),
    ...(listingUrl && { listingUrl }),
    fit: opportunityFit(row),
    rationale: opportunityReason(pilot, row),
    requirements: demands.get(id) ?? [],
  };
}

export const referencesOf = ({ snapshots }: Pick<Conversation, 'snapshots'>): References =>
  new Map(snapshots.map(({ ref, id }) => [ref, id]));

/** Its number in the workspace, unless that means another opportunity here. Records it as taken. */
export function threadRef(
  { id, refNumber }: Pick<OpportunityRow, 'id' | 'refNumber'>,
  taken: References,
): string {
  let ref = `RFP-${refNumber}`;
  if (!refNumber || (taken.get(ref) ?? id) !== id) {
    const numbers = [...taken.keys()].map((other) => Number(other.slice('RFP-'.length)) || 0);
    ref = `RFP-${Math.max(0, ...numbers) + 1}`;
  }
  taken.set(ref, id);
  return ref;
}

/** Snapshots are only ever added: answers and drafts rest on what the person was told. */
export function appendSnapshots(conversation: Conversation, added: readonly OpportunitySnapshot[]): void {
  if (added.length === 0) return;
  getDb()
    .update(conversations)
    .set({ snapshots: [...conversation.snapshots, ...added] })
    .where(eq(conversations.id, conversation.id))
    .run();
}

/** Who begins a thread of their own asks about the same bids as in a reply to a digest. */
const bestOpen = (pilot: Pilot): OpportunityRow[] =>
  opportunitiesOf(pilot, notInArray(opportunities.stage, [...TERMINAL_STAGES]))
    .filter((row) => eligibleOpportunity(pilot, row))
    .toSorted((a, b) => (opportunityFit(b) ?? 0) - (opportunityFit(a) ?? 0))
    .slice(0, MAX_OPEN_ADOPTED);

/** Those that a mail calls by their titles. One that is handed in, or fits less, is asked about as well. */
function calledByTitle(pilot: Pilot, text: string): OpportunityRow[] {
  const words = tokensOf(text);
  return opportunitiesOf(pilot)
    .map((row) => ({ row, shared: tokensOf(row.title).intersection(words).size }))
    .filter(({ shared }) => shared >= MIN_SHARED_WORDS)
    .toSorted((a, b) => b.shared - a.shared)
    .slice(0, MAX_CALLED)
    .map(({ row }) => row);
}

/** So that a person can ask about any opportunity of the workspace by its reference, or in a new thread by its title. */
export function adoptNamedOpportunities(pilotId: string, conversationId: string, text: string): void {
  const pilot = requirePilot(pilotId);
  const conversation = findConversation(pilotId, conversationId);
  if (!conversation) return;
  const taken = referencesOf(conversation);
  const listed = new Set(taken.values());
  const numbers = new Set([...text.matchAll(/\bRFP-(\d{1,6})\b/gi)].map(([, digits]) => Number(digits)));
  const named = [...numbers]
    .filter((number) => !taken.has(`RFP-${number}`))
    .flatMap((number) => opportunitiesOf(pilot, eq(opportunities.refNumber, number)))
    .filter(({ id }) => !listed.has(id));
  const open =
    listed.size === 0 ? [...calledByTitle(pilot, `${conversation.subject} ${text}`), ...bestOpen(pilot)] : [];
  const added = [...new Map([...named, ...open].map((row) => [row.id, row])).values()];
  appendSnapshots(
    conversation,
    added.map((row) => opportunitySnapshot(pilot, row, threadRef(row, taken))),
  );
}
