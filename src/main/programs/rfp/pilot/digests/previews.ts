/** The pilot's mail for the owner to look at: in the window, and as samples in the recipient's inbox. */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, rfpEmailConversations as conversations, rfpEmailOutbox as outbox } from '#main/db/index.ts';
import { gmailPilotTransport } from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { TAVRIN_MARK_CID, TAVRIN_MARK_PNG_BASE64 } from '#shared/email/brandMark.ts';
import { presentRfpOpportunity, type OpportunitySnapshot } from '#shared/rfp/index.ts';
import { DAY_MS } from '../../discovery/assessment/relevance.ts';
import { getPilot, isRunning, localTime, type Pilot } from '../pilotRows.ts';
import { enqueueEmail, renderPilotEmail } from '../sending/enqueueEmail.ts';
import { flushPilotOutbox } from '../sending/pilotOutbox.ts';
import { deadlineLabel } from './blocks.ts';
import { composePilotDigest } from './digests.ts';
import { digestEmail, searchResultsEmail } from './emails.ts';
import { opportunitiesOf } from './snapshots.ts';

/**
 * The preview and the samples run no search, so they take this finished one, with no retry
 * pending, as their search state.
 */
const FULL_SEARCH = { searched: true, retryAt: null, checked: ['federal', 'state and local', 'public web'] };
const SAMPLE_FOCUS = 'AI traffic cameras in Oregon';

/** The renderer has escaped all else; only the mark, a part of the message, needs another source. */
const viewableHtml = (html: string): string =>
  html.replaceAll(`src="cid:${TAVRIN_MARK_CID}"`, `src="data:image/png;base64,${TAVRIN_MARK_PNG_BASE64}"`);

/** Queues nothing, and works for a pilot that is off. */
export function previewPilotDigest(workspaceId: string) {
  const pilot = getPilot(workspaceId);
  if (!pilot) return { subject: null, reason: 'Save the email pilot settings first.' };
  // Null means there is nothing to report. The caller then gets a reason in place of a mail, with
  // `subject: null` as the mark of that case, just as when no pilot is saved.
  const digest = composePilotDigest(pilot, '', FULL_SEARCH, Date.now(), { manual: true });
  if (!digest) {
    const reason =
      'No digest would go out now: nothing new clears the fit bar, and nothing already sent closes within a week.';
    return { subject: null, reason };
  }
  const { body: text, htmlBody } = renderPilotEmail(pilot, { ...digest.email, footer: true });
  return { subject: digest.subject, html: viewableHtml(htmlBody), text, count: digest.snapshots.length };
}

/**
 * Reads the mail as it was queued, from the stored envelope, so later changes to the settings or
 * to the digest code don't alter what is shown.
 */
export function sentPilotEmail(workspaceId: string, mailId: string) {
  // Both ids must match: a mail that belongs to another workspace's pilot is refused in the same
  // way as an id that doesn't exist.
  const isIt = and(eq(outbox.id, mailId), eq(outbox.pilotId, getPilot(workspaceId)?.id ?? ''));
  const mail = getDb().select().from(outbox).where(isIt).get();
  if (!mail) throw refusal('That email is not in this project');
  const { subject, recipient: to, createdAt: at, state, kind } = mail;
  // Its code is for the recipient alone, also while the mail waits.
  const { body: text = '', htmlBody = '' } = kind === 'verification' ? {} : mail.envelope;
  return { subject, to, at, state, html: viewableHtml(htmlBody), text };
}

/** Those of the latest digest. */
function openOpportunities(pilot: Pilot): OpportunitySnapshot[] {
  // The newest digest conversation by creation time. With no digest yet this is undefined, and the
  // list below comes out empty.
  const latest = getDb()
    .select({ snapshots: conversations.snapshots })
    .from(conversations)
    .where(and(eq(conversations.pilotId, pilot.id), eq(conversations.origin, 'digest')))
    .orderBy(desc(conversations.createdAt))
    .get();
  // A snapshot may lack its agency, so the present rows supply it by id. The snapshot's own agency
  // wins, and an opportunity that is no longer stored ends with null.
  const agencies = new Map(opportunitiesOf(pilot).map((row) => [row.id, presentRfpOpportunity(row).agency]));
  return (latest?.snapshots ?? []).map((one) => ({
    ...one,
    agency: one.agency ?? agencies.get(one.id) ?? null,
  }));
}

/**
 * Builds the four mails without queueing them. The first shows what the latest digest really
 * listed, the second adds made-up finds to that, and the last two are made up throughout. Position
 * and total are written into the subjects by hand, so another sample means changing them all.
 */
function samples(pilot: Pilot) {
  // A calendar day in the pilot's own timezone, counted from now, so the made-up deadlines stay
  // ahead whenever the samples are sent. Called on the 1st at noon, `inDays(5)` gives the 6th.
  const inDays = (days: number) => localTime(pilot.config.timezone, Date.now() + days * DAY_MS).day;
  const fresh: OpportunitySnapshot[] = [
    {
      id: 'sample-1',
      ref: 'RFP-1',
      title: 'Traffic cameras with automatic incident detection',
      agency: 'Sample County Public Works',
      deadline: inDays(5),
      fit: 88,
      rationale:
        'Why it matched: They want traffic cameras with software, which is what you sell.\nEvidence: "Supply and commission 40 cameras with video analytics."',
    },
    {
      id: 'sample-2',
      ref: 'RFP-2',
      title: 'Signal modernization on the Main Street corridor',
      agency: 'City of Sampleton',
      deadline: inDays(24),
      fit: 71,
      rationale:
        'Why it matched: Your cameras are one part of a larger contract.\nTo check before bidding: whether you are eligible.',
    },
  ];
  const open = openOpportunities(pilot);
  const search = { ...FULL_SEARCH, coverage: '', earlierDigests: true };
  // The made-up finds hold RFP-1 and RFP-2, so the real ones go on from there: the first gets 2 +
  // 0 + 1, RFP-3. Without this one mail could use a reference for two opportunities. These are
  // copies, so the first sample keeps the real references.
  const renumbered = open.map((one, at) => ({ ...one, ref: `RFP-${fresh.length + at + 1}` }));
  const quiet = digestEmail(pilot, { ...search, fresh: [], open });
  const full = digestEmail(pilot, { ...search, fresh, open: renumbered });
  const results = { focus: SAMPLE_FOCUS, listed: fresh, minimumFit: pilot.config.minimumFit, closest: [] };
  return [
    { ...quiet, subject: `${quiet.subject} (sample 1 of 4)`, footer: true },
    { ...full, subject: `${full.subject} (sample 2 of 4, sample data)`, footer: true },
    {
      subject: `${SAMPLE_FOCUS} (sample 3 of 4, sample data)`,
      markdown: searchResultsEmail(pilot, { ...search, ...results }),
      footer: true,
    },
    {
      subject: 'Compare RFP-9 and RFP-13 (sample 4 of 4, sample data)',
      text: [
        '**RFP-9 is the better fit.**',
        '',
        `- RFP-9, Intersection camera upgrade, due ${deadlineLabel(inDays(12))}. Cameras are the whole contract, and you meet every stated requirement.`,
        `- RFP-13, Corridor fiber and signals, due ${deadlineLabel(inDays(20))}. Cameras are a small part, so you would need a partner.`,
        '',
        'Reply "Draft RFP-9" to start a proposal.',
      ].join('\n'),
      sources: [
        'RFP-9: Intersection camera upgrade',
        'Project knowledge: Target Customer Profile & RFP Themes',
      ],
      footer: false,
    },
  ];
}

/** Answers how many were queued. */
export async function sendFormatPreview(
  workspaceId: string,
  transport = gmailPilotTransport,
): Promise<number> {
  // Unlike the preview above, this really sends mail, so a pilot that is missing or not running is
  // refused before anything is built.
  const pilot = getPilot(workspaceId);
  if (!isRunning(pilot)) throw refusal('Enable the verified email pilot first');
  // Sets the keys of one request apart from those of an earlier one, while the position tells the
  // four mails of a request apart: the third has a key that ends in `:3`.
  const batch = Date.now();
  const mails = samples(pilot);
  for (const [at, mail] of mails.entries())
    enqueueEmail(pilot, { key: `format-preview:${batch}:${at + 1}`, kind: 'notice', ...mail });
  // Runs once, after all four are queued, and is awaited, so an error it throws reaches the caller
  // although the mails are already in the outbox.
  await flushPilotOutbox(pilot.id, transport);
  return mails.length;
}
