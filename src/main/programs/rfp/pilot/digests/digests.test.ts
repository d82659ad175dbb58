import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getDb, getSqlite, rfpScanAssessments, timestamp } from '#main/db/index.ts';
import { renderEmailMarkdown } from '#main/email/index.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { buildRfpEvidenceSpans } from '../../discovery/assessment/evidenceSpans.ts';
import { requireOpportunity } from '../../opportunities/opportunityRows.ts';
import { addOpportunity } from '../../proposals/proposals.fixture.ts';
import { zonedInstant } from '../clock.ts';
import {
  addActiveColleague,
  addConversation,
  addRunningPilot,
  COLLEAGUE,
  RECIPIENT,
} from '../pilot.fixture.ts';
import { findConversation } from '../pilotRows.ts';
import { listMail } from '../sending/mailRows.ts';
import { opportunityCard, opportunityTable, previewLine } from './blocks.ts';
import { createPilotDigest, sendWelcomeDigests } from './digests.ts';
import { previewPilotDigest, sendFormatPreview } from './previews.ts';
import { readableQuote } from './reasons.ts';
import { adoptNamedOpportunities, eligibleOpportunity, opportunitySnapshot, threadRef } from './snapshots.ts';

// In Chicago 2:00 is skipped on March 9, and the answer is the moment the clock jumps to 3:00. On
// November 2 the hour from 1:00 comes twice, as does that from 2:00 in Berlin on October 26, and
// the first one counts. Kolkata is five and a half hours ahead, so its midnight falls on the day
// before in UTC.
it.each([
  ['2031-03-09', 2, 'America/Chicago', '2031-03-09T08:00'],
  ['2031-11-02', 1, 'America/Chicago', '2031-11-02T06:00'],
  ['2031-10-26', 2, 'Europe/Berlin', '2031-10-26T00:00'],
  ['2031-06-01', 0, 'Asia/Kolkata', '2031-05-31T18:30'],
])('on %s hour %i begins in %s at %s', (day, hour, zone, utc) => {
  expect(zonedInstant(day, hour, zone)).toBe(Date.parse(`${utc}Z`));
});

it("keeps a stranger's words from becoming links, cells or the end of a card", () => {
  // The text tries a table cell, the end of a card, a markdown link, a bare address and a tag in
  // one go.
  const evil = 'A | B\n:::\n[pay](https://evil.example) www.evil.example <b>';
  const url = 'https://bids.example/a)b?c=d|e';
  const snapshot = { id: 'a', ref: 'RFP-1', title: evil, agency: evil, rationale: `Evidence: ${evil}`, url };
  const card = renderEmailMarkdown(opportunityCard(snapshot, '2031-03-04'));
  const table = renderEmailMarkdown(opportunityTable([snapshot]));
  for (const { html } of [card, table]) {
    // The single link left is the snapshot's own address, with its bracket and bar encoded. The
    // one written into the text must not become a second.
    expect(html.match(/href="[^"]*"/g)).toEqual(['href="https://bids.example/a%29b?c=d%7ce"']);
    expect(html).not.toContain('<b>');
  }
  // With no deadline the due cell is the last one, so the text can end this way only if the
  // title's bar opened no further column.
  expect(table.text).toMatch(/No deadline listed$/);
  expect(card.text).toMatch(/to start a proposal\.$/);
});

it('makes a card urgent in its last seven days, by the day that the notice writes', () => {
  // In UTC this moment is already March 12. The card must keep the 11th, as written, which is
  // seven days after March 4 and eight after March 3.
  const snapshot = { id: 'a', ref: 'RFP-1', title: 'Signs', deadline: '2031-03-11T23:00:00-08:00' };
  expect(opportunityCard(snapshot, '2031-03-04')).toMatch(
    /^:::card warning \| 7 days left.*Due Tue, Mar 11.*dates=20310311\/20310312/s,
  );
  // At eight days both the warning and the calendar links are gone.
  expect(opportunityCard(snapshot, '2031-03-03')).not.toMatch(/warning|Calendar/);
});

it('shortens previews and makes quotes readable', () => {
  // Each sentence takes 19 characters with its space. Seven make 132 once trimmed, and an eighth
  // would pass 140.
  expect(previewLine('Nothing new today. '.repeat(16))).toBe('Nothing new today. '.repeat(7).trim());
  // No sentence ends here, so words are cut: the first 139 characters hold 28 of them, and the
  // last is dropped for the ellipsis.
  expect(previewLine('word '.repeat(60))).toBe(`${'word '.repeat(27).trim()}…`);
  expect(readableQuote('## Title: **Signs** - Ohio')).toBe('Signs · Ohio');
  // Of a quoted JSON object only the readable text is kept, with its escapes resolved and on one
  // line. An object with nothing but an id gives null.
  expect(readableQuote(String.raw`{"id":1,"summary":"Forty \"big\"\nsigns"}`)).toBe('Forty "big" signs');
  expect(readableQuote('{"id":1}')).toBeNull();
});

it('never gives one reference two meanings', () => {
  // The map is shared by all four calls. The second row asks for 1, which the first already holds,
  // and moves on to 2; the last goes past 9 instead of filling the gap at 3.
  const taken = new Map<string, string>();
  const refs = [null, 1, 9, null].map((refNumber, at) => threadRef({ id: `${at}`, refNumber }, taken));
  expect(refs).toEqual(['RFP-1', 'RFP-2', 'RFP-9', 'RFP-10']);
});

describe('with a pilot', () => {
  useTestDatabase();
  const gmail = useGmail();
  const goTo = (day: string) => vi.setSystemTime(`${day}T15:00Z`);
  beforeEach(() => {
    // Only Date is faked, so that timers which asynchronous code waits for still fire. The faked
    // clock moves on with real time.
    vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true });
    goTo('2031-03-04');
  });
  afterEach(() => void vi.useRealTimers());

  it('lists only what can still be bid on', async () => {
    const pilot = await addRunningPilot();
    const isListed = (fields: Parameters<typeof addOpportunity>[0]) =>
      eligibleOpportunity(pilot, requireOpportunity(addOpportunity({ matchScore: 60, ...fields })));
    expect([{}, { responseDeadline: '2031-03-05' }].map(isListed)).toEqual([true, true]);
    // Each entry breaks one condition of a row that would otherwise be listed with its fit of 60.
    // A deadline of today is too late, while tomorrow's passed above; a deadline reported only in
    // the payload counts as well.
    const left = [
      { matchScore: 59 },
      { stage: 'submitted' },
      { stage: 'rejected' },
      { bidDecision: 'no_bid' },
      { responseDeadline: '2031-03-04' },
      { payload: { reportedResponseDeadline: '2031-03-01' } },
      { payload: { type: 'Special Notice' } },
    ] as const;
    expect(left.filter(isListed)).toEqual([]);
  });

  it.each([0, 3, 9])('quotes passage %i of a long notice as the reason', async (at) => {
    const pilot = await addRunningPilot();
    const row = requireOpportunity(addOpportunity({ dedupKey: 'k' }));
    // The umlaut and the emoji take a different number of bytes than of string units, so a passage
    // located by the wrong measure would quote the wrong text.
    const content = Array.from({ length: 600 }, (_, n) => `Sign ${n} für 🏛.`).join(' ');
    const evidence = ['Listing', content].map((text, n) => ({
      id: `e${n}`,
      content: text,
      contentHash: 'h',
      sourceTool: 'fetch_web',
    }));
    // The added 1 steps over the span of the short "Listing" text.
    const span = buildRfpEvidenceSpans(evidence)[at + 1]!;
    const rationale = 'They want the signs that you make.';
    const verdict = { status: 'needs_review', rationale, reasons: ['deadline_unproven'] };
    getDb()
      .insert(rfpScanAssessments)
      .values({
        id: 'a',
        workspaceId: row.workspaceId,
        scanId: 's',
        candidateId: 'c',
        ordinal: 1,
        sourceRevision: 1,
        profileHash: '',
        policyVersion: '',
        judgmentJson: { productEvidence: [{ spanId: span.id }] },
        resultJson: { publicationKey: 'k', ...verdict, evidence },
        createdAt: timestamp(),
      })
      .run();
    const { rationale: told } = opportunitySnapshot(pilot, row, 'RFP-1');
    // The quote is the first 150 units of the passage. The replace drops half an emoji if the cut
    // left one at the end.
    expect(told).toContain(
      `matched: ${rationale}\nTo check before bidding: the deadline.\nEvidence: "${span.text
        .trim()
        .slice(0, 150)
        .replace(/\p{Cs}$/u, '')}`,
    );

    // The card of that assessment carries the same, also without the evidence; that of an older one does not.
    const judgmentJson = {
      rationale,
      productEvidence: [{ spanId: 'gone', quote: span.text }],
    };
    // The stored result now has no evidence, and the span id points nowhere, so the passage can
    // only come from the quote kept in the judgment.
    getDb()
      .update(rfpScanAssessments)
      .set({ judgmentJson, resultJson: { publicationKey: 'k', reasons: [] } })
      .run();
    const reasonOn = (assessmentId: string) =>
      opportunitySnapshot(
        pilot,
        { ...row, payload: { assessmentId, missingFacts: verdict.reasons } },
        'RFP-1',
      ).rationale;
    // The card names its assessment and must tell the same as before. With another id the text
    // starts at the evidence, without the reason for the match.
    expect(reasonOn('a')).toBe(told);
    expect(reasonOn('older')).toMatch(/^Evidence: /);
  });

  it("links a listing on the public web, and no address in the reader's own network", async () => {
    const pilot = await addRunningPilot();
    const linksOf = (url: string) => {
      // The same address fills each field that could supply a link, so a refused one can't be
      // replaced by another.
      const row = requireOpportunity(addOpportunity({ url, payload: { url, discoveryUrl: url } }));
      const card = opportunityCard(opportunitySnapshot(pilot, row, 'RFP-1'), '2031-03-04');
      return renderEmailMarkdown(card).html.match(/(?<=href=")[^"]*/g) ?? [];
    };
    const listings = ['https://www.highergov.com/sl/1/', 'http://town.example/bids'];
    // None of these may leave a link: a script, hosts of the local machine or network, and an
    // address whose familiar name is only the user part before the @, while the host is what
    // follows it.
    const hostile = [
      'javascript:alert(1)',
      'http://192.168.1.1/reboot',
      'http://2130706433/a',
      'http://[::1]/a',
      'http://localhost:3000/a',
      'https://printer.local/a',
      'https://sam.gov@evil.example/opp/1',
    ];
    expect([...listings, ...hostile].flatMap(linksOf)).toEqual(listings);
  });

  it('writes weekly only for news, the summary day and one reminder', async () => {
    const { id } = await addRunningPilot();
    addOpportunity({ matchScore: 80, responseDeadline: '2031-03-15' });
    // Each day has three attempts: a key, the same key again and a new one. Neither of the last
    // two may add a mail.
    for (let day = 4; day <= 15; day++) {
      goTo(`2031-03-${String(day).padStart(2, '0')}`);
      for (const key of ['a', 'a', 'b']) createPilotDigest(id, `${day}${key}`);
    }
    // The 10th is the summary day. Its digest shows the opportunity, but before the last three
    // days begin, so the reminder on the 12th is still due; that one then covers the days to the
    // 15th.
    expect(listMail(id).map(({ subject }) => subject)).toEqual([
      '1 new opportunity · Tue, Mar 4',
      'Your weekly RFP summary: 1 opportunity closing soon · Mon, Mar 10',
      '1 opportunity closing soon · Wed, Mar 12',
    ]);
  });

  it("gives a colleague a digest of their own, also when the main recipient's fails", async () => {
    const pilot = await addRunningPilot();
    await addActiveColleague(gmail, pilot);
    // With nothing to list no welcome is stored, so the colleague is still a newcomer at the next
    // call. After the first welcome the second call finds their digest and sends none.
    expect(sendWelcomeDigests(pilot.id)).toBe(0);
    addOpportunity({ matchScore: 80 });
    expect([sendWelcomeDigests(pilot.id), sendWelcomeDigests(pilot.id)]).toEqual([1, 0]);

    addOpportunity({ matchScore: 90 });
    // The failing insert also undoes the conversation written in the same transaction, so nothing
    // counts as told to the main recipient.
    getSqlite().exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON rfp_email_outbox
      WHEN new.recipient = '${RECIPIENT}' BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    expect(() => createPilotDigest(pilot.id, 'scan:1')).toThrow();
    // The time in the subject shows that this is the colleague's second digest of the day, after
    // the welcome.
    expect(listMail(pilot.id).at(-1)).toMatchObject({
      recipient: COLLEAGUE,
      subject: '1 new opportunity · Tue, Mar 4 · 9:00 AM',
    });
    getSqlite().exec('DROP TRIGGER full');
    createPilotDigest(pilot.id, 'scan:2');
    // Both opportunities are still new to the main recipient: the first went only to the
    // colleague, and the failed digest left no trace.
    expect(listMail(pilot.id).at(-1)).toMatchObject({
      recipient: RECIPIENT,
      subject: '2 new opportunities · Tue, Mar 4',
    });
  });

  it('adopts what a mail names, of its own workspace and once', async () => {
    const pilot = await addRunningPilot();
    const [first, second] = [addOpportunity(), addOpportunity({}, [{ text: 'ISO 9001', mandatory: true }])];
    for (let n = 0; n < 3; n++) addOpportunity({ workspaceId: 'other' });
    const { id } = addConversation(pilot, { snapshots: [{ id: first, ref: 'RFP-7', title: 'Signs' }] });
    // The first two names are the same reference and add one snapshot. RFP-1 is already in the
    // conversation and keeps its name there, RFP-7. RFP-3 can only be a row of the other
    // workspace.
    adoptNamedOpportunities(pilot.id, id, 'Compare rfp-002, RFP-2, RFP-1 and RFP-3');
    expect(findConversation(pilot.id, id)?.snapshots).toMatchObject([
      { id: first, ref: 'RFP-7' },
      { id: second, ref: 'RFP-2', requirements: ['[payload; mandatory] ISO 9001'] },
    ]);
  });

  it('uses up no opportunity for a preview or the samples', async () => {
    const { id, workspaceId } = await addRunningPilot();
    addOpportunity({ matchScore: 80 });
    // A `cid:` address points to a part of the mail itself, which a page outside the mail can't
    // load.
    expect(previewPilotDigest(workspaceId)).toMatchObject({
      count: 1,
      html: expect.not.stringContaining('cid:'),
    });
    await sendFormatPreview(workspaceId);
    expect(gmail.mailbox.sent.map(({ subject }) => /sample (\d)/.exec(subject)?.[1]).join('')).toBe('1234');
    // A digest is still due, so neither the preview nor the four samples recorded the opportunity
    // as sent.
    expect(createPilotDigest(id, 'scan:1')).not.toBeNull();
  });
});
