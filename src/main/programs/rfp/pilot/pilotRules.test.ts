import { describe, expect, it } from 'vitest';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { draftAttachments, draftsAhead, draftsStartedToday, teamDraft } from './drafts.ts';
import {
  coordinatorMaterials,
  emailSummaryLine,
  pilotMaterials,
  REASONS,
  rereadMaterials,
  unread,
} from './inbound/materials.ts';
import { rfpEmailMailState } from './mailLog.ts';
import { addConversation, addRunningPilot, addTask, COLLEAGUE, queueMail } from './pilot.fixture.ts';
import { personLabel } from './pilotRows.ts';
import { plainFailureReason, plainSourceProblem } from './plainWords.ts';

it('reads the links that the writer wrote, and of a forward only those to solicitations', () => {
  // The second address differs from the first only in its fragment and is dropped as a repeat, and
  // the unsubscribe link is left out. The bracket and full stop after the first must not end up in
  // the address.
  const words = '(https://news.example/a#1). https://news.example/a#2 https://x.example/unsubscribe?id=1';
  // The news link is dropped here although the same site is accepted in the writer's own words;
  // the bid page stays.
  const forwarded = '**Subject:** Road works\nhttps://news.example/b <https://city.example/bids/7>';
  const materialsJson = pilotMaterials(forwarded, [], words);
  expect(materialsJson?.links?.map(({ url }) => url)).toEqual([
    'https://news.example/a#1',
    'https://city.example/bids/7',
  ]);
  // With an empty body, the summary falls back on the subject line found in the forwarded text.
  expect(emailSummaryLine({ body: '', materialsJson })).toBe('Forwarded: Road works');
});

it('keeps the materials within their limits, and reads again only what may work now', () => {
  const file = (filename: string) => ({ filename, mimeType: 'application/pdf', size: 1, occurrence: 1 });
  // One file too many: the eleventh, 10.pdf, is unread from the start and stays so when the
  // materials are read again.
  const materials = pilotMaterials(
    null,
    Array.from({ length: 11 }, (_, n) => file(`${n}.pdf`)),
  )!;
  // Four texts of 25,000 characters are more than the bundle takes. The position of the "rest"
  // note shows how much of each was kept: 21,000, 21,000 and the 18,000 left of 60,000. Nothing
  // remains for 3.pdf, which is therefore listed as unread.
  for (const read of materials.attachments.slice(0, 4))
    Object.assign(read, { state: 'read', text: 'x'.repeat(25_000) });
  // Slowness may pass, so rereading turns 4.pdf back to pending, while 0.pdf keeps the text it
  // has.
  Object.assign(materials.attachments[4]!, unread(REASONS.slow));

  const bundle = coordinatorMaterials(materials);
  expect(bundle.items.map(({ text }) => text.indexOf('\n[The rest'))).toEqual([21_000, 21_000, 18_000]);
  expect(bundle.unread.map(({ filename }) => filename)).toEqual(['3.pdf', '4.pdf', '10.pdf']);
  const again = rereadMaterials(materials)?.attachments;
  expect([0, 4, 10].map((n) => again?.[n]?.state)).toEqual(['read', 'pending', 'unread']);
});

// "Reconnect" must not be taken for a network error although it contains "econn", and a file path
// in a failure must not reach the reader.
it.each([
  [plainFailureReason, 'Provider overloaded (529)', "The AI service didn't respond in time."],
  [plainFailureReason, 'read ECONNRESET', "The AI service didn't respond in time."],
  [
    plainFailureReason,
    'Reconnect Google Workspace',
    'Tavrin could not reach your Gmail or search connection.',
  ],
  [plainFailureReason, 'SQLITE_FULL at /data/workspace.db', 'Something went wrong on my side.'],
  [plainSourceProblem, 'Scan deadline exceeded', 'ran out of time'],
])('puts failure %# in plain words', (plain, error, words) => expect(plain(error)).toBe(words));

// A superseded task does not keep a mail open, a paused reply outranks a ready task, and one
// failed or waiting task outranks a ready one. A search whose reply is sent but which has no tasks
// yet still counts as work in progress.
it.each([
  [[], ['superseded'], 'answer', 'Answered'],
  [['paused'], ['ready'], 'answer', 'Paused'],
  [['sent'], ['ready', 'failed'], 'answer', "Couldn't finish"],
  [['sent'], ['ready', 'awaiting_reply'], 'answer', 'Waiting for you'],
  [['sent'], [], 'search_opportunities', 'Working on it'],
] as const)('labels a mail with replies %o and tasks %o', (replies, tasks, actionKind, label) => {
  expect(
    rfpEmailMailState({
      state: 'processed',
      replies: replies.map((state) => ({ state, key: 'p:reply:1' })),
      tasks: tasks.map((state) => ({ state })),
      actionKind,
    }),
  ).toBe(label);
});

describe('drafts', () => {
  useTestDatabase();
  useGmail();

  it("are shared among the pilot's people, and counted for each by the pilot's day", async () => {
    const pilot = await addRunningPilot();
    // The first conversation has no recipient and so belongs to the main recipient.
    const [hers, his] = [addConversation(pilot), addConversation(pilot, { recipient: COLLEAGUE })];
    // Midnight in Chicago is at 06:00.
    addTask(hers, { opportunityId: 'o', createdAt: '2026-01-10T05:59:00.000Z' });
    // Of her three tasks one counts. The first was made at 23:59 on the 9th in Chicago, and the
    // two on the 10th concern the same opportunity, one of them superseded.
    addTask(hers, { opportunityId: 'o', createdAt: '2026-01-10T09:00:00.000Z', state: 'superseded' });
    addTask(hers, { opportunityId: 'o', createdAt: '2026-01-10T10:00:00.000Z', state: 'failed' });
    const task = addTask(his, { opportunityId: 'o', createdAt: '2026-01-10T06:01:00.000Z', state: 'ready' });
    const attachments = [{ filename: 'RFP-1.docx', data: 'UEs=' }];
    queueMail(pilot, 'draft', { kind: 'proposal', taskId: task.id, attachments });

    // In Chicago it is still 21:00 on the 10th, though the 11th has begun in UTC; counting by the
    // UTC day would find none of these tasks.
    const now = new Date('2026-01-11T03:00:00Z');
    expect([null, COLLEAGUE].map((person) => draftsStartedToday(pilot, person, now))).toEqual([1, 1]);
    // His ready draft is found although her tasks on the same opportunity include later ones.
    const shared = teamDraft(pilot.id, 'o');
    expect([shared?.task.id, personLabel(pilot, shared?.conversation.recipient)]).toEqual([
      task.id,
      COLLEAGUE,
    ]);
    expect([draftsAhead(pilot.id), draftAttachments(task)]).toEqual([1, attachments]);
  });
});
