/** The answer to a search that a mail asked for. */
import { gte, or } from 'drizzle-orm';
import { getDb, rfpOpportunities as opportunities } from '#main/db/index.ts';
import { opportunityFit, presentRfpOpportunity, type SearchOrigin } from '#shared/rfp/index.ts';
import { findConversation, requirePilot } from '../pilotRows.ts';
import { enqueueEmail } from '../sending/enqueueEmail.ts';
import { replyBinding } from '../sending/replyBinding.ts';
import { searchResultsEmail } from './emails.ts';
import {
  appendSnapshots,
  eligibleOpportunity,
  opportunitiesOf,
  opportunitySnapshot,
  referencesOf,
  threadRef,
} from './snapshots.ts';

const CLOSEST = 3;

interface ScanResult {
  groupId: string;
  startedAt: string;
  sources: readonly string[];
  coverage: string;
  searched: boolean;
}

export function replySearchResults(pilotId: string, origin: SearchOrigin, scan: ScanResult): void {
  const { conversationId, messageId, focus } = origin;
  const { groupId, startedAt, sources: checked, coverage, searched } = scan;
  const pilot = requirePilot(pilotId);
  const conversation = findConversation(pilotId, conversationId);
  if (!conversation) return;

  // An opportunity that was known before and updated by this scan counts as found too, not only
  // one that is new.
  const since = or(gte(opportunities.createdAt, startedAt), gte(opportunities.updatedAt, startedAt));
  const filed = opportunitiesOf(pilot, since);
  const taken = referencesOf(conversation);
  const known = new Map(conversation.snapshots.map((snapshot) => [snapshot.id, snapshot]));
  // What the thread was already told keeps its snapshot and reference. `threadRef` records each
  // new reference in `taken`, so later rows can't get the same one. If RFP-4 is taken here,
  // another opportunity numbered 4 becomes RFP-5, and one numbered 5 after it RFP-6.
  const listed = filed
    .filter((row) => eligibleOpportunity(pilot, row))
    .map((row) => known.get(row.id) ?? opportunitySnapshot(pilot, row, threadRef(row, taken)));
  // Near misses are offered only when nothing could be listed. One without a fit sorts as 0 but is
  // passed on without a number.
  const closest = (listed.length > 0 ? [] : filed)
    .map((row) => ({ title: presentRfpOpportunity(row).title, fit: opportunityFit(row) }))
    .toSorted((a, b) => (b.fit ?? 0) - (a.fit ?? 0))
    .slice(0, CLOSEST);

  const { minimumFit } = pilot.config;
  const markdown = searchResultsEmail(pilot, {
    focus,
    listed,
    checked,
    coverage,
    searched,
    minimumFit,
    closest,
  });
  const key = `search-results:${groupId}:${conversationId}`;
  const thread = {
    conversationId,
    subject: conversation.subject,
    ...replyBinding(conversationId, messageId),
  };
  // The mail names references that a later answer must find in the conversation, so both are saved
  // or neither. Known snapshots are left out, as they would be stored twice.
  getDb().transaction(() => {
    appendSnapshots(
      conversation,
      listed.filter(({ id }) => !known.has(id)),
    );
    enqueueEmail(pilot, { key, kind: 'question', markdown, ...thread });
  });
}
