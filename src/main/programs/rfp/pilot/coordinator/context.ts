/** All that the coordinator reads for one mail. Its action is held against the same. */
import { and, desc, eq, inArray, lt, ne, notInArray, or, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  getDb,
  rfpEmailMessages as messages,
  rfpEmailOutbox as outbox,
  rfpOpportunities as opportunities,
} from '#main/db/index.ts';
import type { ChannelKnowledgeSnapshot } from '#main/knowledge/index.ts';
import type { OpportunitySnapshot } from '#shared/rfp/index.ts';
import { tokensOf } from '../../discovery/screening/rankRecord.ts';
import { proposalKnowledge } from '../../proposals/roomDrafts.ts';
import { storedNotice } from '../../sources/storedNotice.ts';
import { pilotSetup } from '../clock.ts';
import { coordinatorMaterials } from '../inbound/materials.ts';
import {
  findTask,
  localTime,
  pilotPersona,
  recipientView,
  requirePilot,
  type ReceivedMail,
} from '../pilotRows.ts';
import { latestDrafts } from '../tasks/knownDrafts.ts';
import { refsIn } from './actionContract.ts';
import { conversationOf, findMessage } from './turnRows.ts';

const CONVERSATION_ENTRY_CHARS = 1500;
const TRANSCRIPT_ENTRIES = 10;
/** A conversation only grows: the others are shown without their reasons and requirements. */
const DETAILED_SNAPSHOTS = 15;
const COMPANY_MATERIAL_CHARS = 12_000;
const DRAFT_CHARS = 12_000;
const MAX_NOTICES = 3;
const NOTICE_CHARS = 6000;

/**
 * A kind that is not listed here appears in the transcript under its stored name.
 */
const TAVRIN_EMAIL_KINDS: Readonly<Record<string, string>> = {
  digest: 'digest of opportunities',
  question: 'reply',
  proposal: 'proposal draft, attached',
};

const id = z.string().min(1);
/**
 * Strict, so an unknown key fails the parse, as does another version or an empty id.
 */
export const RfpConversationTurnSchema = z.strictObject({
  version: z.literal(1),
  channel: z.literal('email'),
  messageId: id,
  pilotId: id,
  conversationId: id,
  workspaceId: id,
  agentId: id,
});
export type ConversationTurn = z.infer<typeof RfpConversationTurnSchema>;

interface TranscriptEntry {
  from: 'you' | 'tavrin';
  at: string;
  kind: string;
  text: string;
}

/** The coordinator's own mail ends in what it asks for, so its end is kept too. */
function cutEntry({ from, text }: TranscriptEntry): string {
  // The owner's long mail keeps its first 1500 characters. The coordinator's keeps the first 500
  // and the last 1000: the second slice starts at 500 − 1500 = −1000, counted from the end. A text
  // of 4000 thus keeps 0–500 and 3000–4000.
  if (text.length <= CONVERSATION_ENTRY_CHARS) return text;
  if (from === 'you') return `${text.slice(0, CONVERSATION_ENTRY_CHARS)} […]`;
  const head = Math.floor(CONVERSATION_ENTRY_CHARS / 3);
  return `${text.slice(0, head)} […] ${text.slice(head - CONVERSATION_ENTRY_CHARS)}`;
}

/** Without the signature and the footer. */
function tavrinWords(body: string): string {
  // The last occurrence is taken, so the same words quoted earlier in the mail do not cut it
  // short. A body without the signature is kept whole.
  const signature = body.lastIndexOf('\n\nBest,\n');
  return (signature < 0 ? body : body.slice(0, signature)).trim();
}

function conversationTranscript(conversationId: string, { id: rowId, receivedAt }: ReceivedMail) {
  // Mail received before this one, with the id deciding between equal times, so the mail being
  // answered is not in its own transcript. Skipped and held mail stays out, which keeps its text
  // from the model.
  const received = getDb()
    .select()
    .from(messages)
    .where(
      and(
        eq(messages.conversationId, conversationId),
        notInArray(messages.state, ['skipped', 'held']),
        or(
          lt(messages.receivedAt, receivedAt),
          and(eq(messages.receivedAt, receivedAt), lt(messages.id, rowId)),
        ),
      ),
    )
    .orderBy(desc(messages.receivedAt))
    .limit(TRANSCRIPT_ENTRIES)
    .all();
  // Just what has really gone out. There is no upper limit in time, so a mail sent after this one
  // was received is shown too.
  const sent = getDb()
    .select({ at: outbox.createdAt, kind: outbox.kind, body: sql<string>`${outbox.envelope} ->> '$.body'` })
    .from(outbox)
    .where(
      and(
        eq(outbox.conversationId, conversationId),
        eq(outbox.state, 'sent'),
        ne(outbox.kind, 'verification'),
      ),
    )
    .orderBy(desc(outbox.createdAt))
    .limit(TRANSCRIPT_ENTRIES)
    .all();
  // Each query gives its newest ten, so up to twenty entries are merged. They are sorted oldest
  // first and the last ten kept, whichever side they come from: ten received and ten sent, taking
  // turns, leave five of each.
  return [
    ...received.map(({ receivedAt: at, materialsJson, body: text }): TranscriptEntry => {
      return { from: 'you', at, kind: materialsJson?.forwarded ? 'email with a forward' : 'email', text };
    }),
    ...sent.map(({ at, kind, body }): TranscriptEntry => {
      return { from: 'tavrin', at, kind: TAVRIN_EMAIL_KINDS[kind] ?? kind, text: tavrinWords(body) };
    }),
  ]
    .toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at))
    .slice(-TRANSCRIPT_ENTRIES)
    .map((entry) => ({ ...entry, text: cutEntry(entry).toWellFormed() }));
}

/** What the buyers' texts say, for the few opportunities that the mail names or seems to be about. */
function noticesFor(
  workspaceId: string,
  snapshots: readonly OpportunitySnapshot[],
  named: ReadonlySet<string>,
  about: string,
): Map<string, string> {
  const words = tokensOf(about);
  // A named reference beats any count of shared title words. Two named ones subtract to NaN, which
  // sorting treats as equal, so they keep the order of the snapshots.
  const closeness = ({ ref, title }: OpportunitySnapshot) =>
    named.has(ref) ? Infinity : tokensOf(title).intersection(words).size;
  // No shared word means no notice. With two references named and two other titles sharing four
  // words and one, the named pair and the title with four fill the three places.
  const asked = snapshots
    .filter((snapshot) => closeness(snapshot) > 0)
    .toSorted((a, b) => closeness(b) - closeness(a))
    .slice(0, MAX_NOTICES);
  return new Map(
    asked.flatMap(({ ref, id: opportunityId }) => {
      const isIt = and(eq(opportunities.id, opportunityId), eq(opportunities.workspaceId, workspaceId));
      const row = getDb().select({ key: opportunities.dedupKey }).from(opportunities).where(isIt).get();
      // An opportunity that has no row in this workspace, or no stored text, gets no entry, and
      // its snapshot then has no notice field.
      const text = row && storedNotice(workspaceId, row.key).slice(0, NOTICE_CHARS).toWellFormed();
      return text ? [[ref, text] as const] : [];
    }),
  );
}

/** How far the team is with each that it has taken up, since a thread may be about any of them. */
const stagesOf = (workspaceId: string, snapshots: readonly OpportunitySnapshot[]) =>
  new Map(
    getDb()
      .select({ id: opportunities.id, stage: opportunities.stage })
      .from(opportunities)
      .where(
        and(
          eq(opportunities.workspaceId, workspaceId),
          ne(opportunities.stage, 'discovered'),
          inArray(
            opportunities.id,
            snapshots.map(({ id: opportunityId }) => opportunityId),
          ),
        ),
      )
      .all()
      .map((row) => [row.id, row.stage]),
  );

/**
 * Gathers everything in one pass, and applyAction checks the model's choice against the same
 * result. A knowledge snapshot that is passed in is used as it stands, without a new lookup.
 */
export function buildRfpConversationContext(
  turn: ConversationTurn,
  savedSnapshot?: ChannelKnowledgeSnapshot,
) {
  const pilot = requirePilot(turn.pilotId);
  const message = findMessage(pilot.id, turn.messageId);
  if (!message) throw new Error('The email no longer exists');
  const conversation = conversationOf(pilot, message);
  // References are taken from the body alone. The subject adds to the word matching in noticesFor
  // but does not make an opportunity count as named.
  const named = new Set(refsIn(message.body));
  const about = `${conversation.subject} ${message.body}`;
  const notices = noticesFor(turn.workspaceId, conversation.snapshots, named, about);
  // Opportunities still at "discovered" are missing from this map, so no stage is shown for them.
  const stages = stagesOf(turn.workspaceId, conversation.snapshots);
  const snapshots = conversation.snapshots.map(
    (snapshot, place): OpportunitySnapshot & { notice?: string; stage?: string } => {
      const { rationale: _rationale, requirements: _requirements, ...brief } = snapshot;
      const notice = notices.get(snapshot.ref);
      const stage = stages.get(snapshot.id);
      // Position decides, unless the mail names the opportunity: the eighteenth of twenty is shown
      // in brief, but in full when its reference is in the body.
      const isDetailed = place < DETAILED_SNAPSHOTS || named.has(snapshot.ref);
      return { ...(isDetailed ? snapshot : brief), ...(stage && { stage }), ...(notice && { notice }) };
    },
  );
  // A bare "RFP-2" says little to a knowledge lookup, so the titles of the named opportunities are
  // added to the question.
  const query = [message.body, ...snapshots.filter(({ ref }) => named.has(ref)).map(({ title }) => title)];
  const projectKnowledge =
    savedSnapshot ?? proposalKnowledge(turn.workspaceId, turn.agentId, query.join('\n'));
  const { items: materials, unread } = coordinatorMaterials(message.materialsJson);
  const companyMaterial = conversation.companyMaterial.slice(0, COMPANY_MATERIAL_CHARS).toWellFormed();
  const proposals = latestDrafts(conversation).map(({ id: taskId, ref, revision, state }, place) => {
    // Draft text is long, so a finished proposal is shown in full just when it is first in the
    // list, named in the mail, or among those whose notice was picked.
    const isRead = state === 'ready' && (place === 0 || named.has(ref) || notices.has(ref));
    // The content field has two meanings: the draft when the task is ready, the open question when
    // it awaits a reply. In other states the row is not read at all. A ready draft without content
    // becomes '' and so gets no citation below.
    const content = (isRead || state === 'awaiting_reply') && findTask(taskId)?.content;
    return {
      ref,
      revision,
      state,
      ...(state === 'awaiting_reply' && { question: content }),
      ...(isRead && { draft: content ? content.slice(0, DRAFT_CHARS).toWellFormed() : '' }),
    };
  });

  // The citations are the complete list of what a reply may cite. citationLabels compares ids and
  // labels with these entries, so a change to how they are built changes both what the model sees
  // and what is accepted.
  return {
    turn,
    agentName: pilotPersona(pilot).name,
    today: localTime(pilot.config.timezone).day,
    setup: pilotSetup(recipientView(pilot, conversation.recipient)),
    transcript: conversationTranscript(conversation.id, message),
    snapshots,
    coverage: conversation.coverage,
    proposals,
    companyMaterial,
    materials,
    unreadMaterials: unread,
    citations: [
      ...snapshots.map(({ ref, title }) => ({ id: `opportunity.${ref}`, label: `${ref}: ${title}` })),
      ...proposals
        .filter(({ draft }) => draft)
        .map(({ ref }) => ({ id: `proposal.${ref}`, label: `The ${ref} draft` })),
      ...(companyMaterial ? [{ id: 'company', label: 'Your company material' }] : []),
      ...projectKnowledge.evidence.map(({ sourceRef, title }) => ({ id: sourceRef, label: title })),
      ...materials.map((item) => ({ id: item.id, label: item.label })),
    ],
    // Not the whole row, whose materials are uncut.
    message: { subject: conversation.subject, receivedAt: message.receivedAt, body: message.body },
    projectKnowledge,
  };
}
/**
 * Derived from the builder, so a field added there reaches actions.ts without a second
 * declaration.
 */
export type ConversationContext = ReturnType<typeof buildRfpConversationContext>;
