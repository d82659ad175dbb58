/*
 * Plays the model in a review of one page of mail, and keeps no state: the results so far alone
 * decide the next call. The order is begin, scan, one card for each mail that asks something,
 * commit, complete, and then a closing sentence. Results are read by position, so the cards'
 * results must come back in the order of their calls. The ids found in those results tie each card
 * to its mail when the page is classified.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { Part } from '../script.ts';

interface Candidate {
  sourceItemId: string;
  sourceMessageId: string;
  actor: string;
  title: string;
  occurredAt: string;
  body: string;
  facts: { listUnsubscribe: boolean; precedenceBulk: boolean; autoSubmitted: boolean } | null;
}
interface Page {
  candidates: Candidate[];
  nextCursor: string | null;
  sourceExhausted: boolean;
}

/** The output with this field, wherever the vendor's form and its fences have put it. */
function outputWith<Output>(key: keyof Output & string, value: unknown): Output | undefined {
  // Cutting from the first brace to the last drops fences and prose around the JSON. Text without
  // braces is cut to nothing, so the parse throws and this branch yields undefined.
  if (typeof value === 'string') {
    try {
      return outputWith(key, JSON.parse(value.slice(value.indexOf('{'), value.lastIndexOf('}') + 1)));
    } catch {
      return undefined;
    }
  }
  // The outermost object with the key wins. Only the key's presence is checked, so the cast
  // vouches for nothing about the value's shape.
  if (isRecord(value) && key in value) return value as Output;
  const inside = value && typeof value === 'object' ? Object.values(value) : [];
  return inside.map((one) => outputWith<Output>(key, one)).find(Boolean);
}

const call = (name: string, input: Record<string, unknown>): Part[] => [{ calls: [{ name, input }] }];
/**
 * A body of mere whitespace collapses to an empty string, and the title takes its place.
 */
const gistOf = ({ body, title }: Candidate) => body.replaceAll(/\s+/g, ' ').trim().slice(0, 150) || title;
const isBulk = ({ facts }: Candidate) =>
  facts?.listUnsubscribe || facts?.precedenceBulk || facts?.autoSubmitted;
/**
 * Bulk mail is ruled out first, so a newsletter that asks "Ready for spring?" gets no card.
 */
const asksSomething = (mail: Candidate) => !isBulk(mail) && mail.body.includes('?');

const cardFor = (mail: Candidate) => ({
  source: { kind: 'gmail', messageId: mail.sourceMessageId },
  sourceItemId: mail.sourceItemId,
  workType: 'draft',
  title: mail.title.slice(0, 100) || 'A question',
  finding: gistOf(mail),
  draft: 'Thank you for your message. Could you tell me a little more about what you need?',
});

function classify(mail: Candidate, workItemId: string | undefined) {
  const { sourceItemId, sourceMessageId } = mail;
  const item = {
    sourceItemId,
    sourceMessageId,
    sourceTitle: mail.title,
    sourceActor: mail.actor,
    sourceOccurredAt: mail.occurredAt,
    confidence: 0.9,
  };
  if (workItemId) {
    // When the body lacks "today", the spread of false adds no key at all.
    const rankingSignals = {
      explicitRequest: true,
      ...(/today/i.test(mail.body) && { deadlineState: 'due_soon' }),
    };
    return { ...item, disposition: 'needs_user', reasonKey: 'reply_needed', workItemId, rankingSignals };
  }
  const fastPath = { tool: 'gmail_archive', input: { messageId: sourceMessageId } };
  const archive = { key: 'archive', label: 'Archive', objective: 'Archive this email.', fastPath };
  // autoSubmitted also makes isBulk true, so it has to be tested first. With it the mail is a
  // notification that proposes archiving; with listUnsubscribe alone it is a newsletter without a
  // proposal.
  const isNotice = mail.facts?.autoSubmitted;
  const reasonKey = isNotice ? 'notification' : isBulk(mail) ? 'newsletter' : 'worth_knowing';
  return {
    ...item,
    disposition: 'cleared',
    reasonKey,
    gist: gistOf(mail),
    ...(isNotice && { proposedAction: archive }),
  };
}

/** Reviews one page of a room's mail: a person's question becomes a card, the rest is cleared. */
export function answerAsReviewer(
  said: string,
  results: string[],
  tools: readonly string[],
): Part[] | undefined {
  const begin = 'begin_program_work_session';
  if (!said.includes(begin) || !tools.includes(begin) || !tools.includes('scan_source')) return undefined;
  const scanMode = /This is an? (incremental|full) scan/.exec(said)?.[1];
  // The first two results belong to begin and scan, and all after them to the cards, the commit
  // and the completion.
  const [begun, scanned, ...later] = results;
  if (!begun) return call(begin, { scanMode });
  if (!scanned) return call('scan_source', { scanMode });

  const { workSessionId } = outputWith<{ workSessionId: string }>('workSessionId', begun) ?? {};
  const page = outputWith<Page>('candidates', scanned);
  if (!workSessionId || !page) return ['I could not read the mail. Check this room’s Sources.'];
  const asking = page.candidates.filter(asksSomething);
  // With three asking mails, results 2 to 4 are the cards, 5 the commit and 6 the completion. With
  // none, 0 < 0 is false and the commit follows the scan at once.
  if (later.length < asking.length)
    return [{ calls: asking.map((mail) => ({ name: 'publish_room_result', input: cardFor(mail) })) }];

  const [committed, completed] = later.slice(asking.length);
  const { sourceExhausted, nextCursor } = page;
  const position = { workSessionId, sourceExhausted, nextCursor };
  if (!committed) {
    // For a mail that asks nothing indexOf gives -1, and later[-1] is undefined. So no id is
    // found, and classify takes its cleared branch.
    const cardOf = (mail: Candidate) => outputWith<{ id: string }>('id', later[asking.indexOf(mail)])?.id;
    const classifications = page.candidates.map((mail) => classify(mail, cardOf(mail)));
    return call('commit_program_work_batch', { ...position, batchKey: 'page-1', classifications });
  }
  if (!completed)
    return call('complete_program_work_session', { ...position, limitReached: !sourceExhausted });
  const summary = outputWith<{ summary: string }>('summary', completed)?.summary;
  return [summary ?? 'The review could not be finished.'];
}
