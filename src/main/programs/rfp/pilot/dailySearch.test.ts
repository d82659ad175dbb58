import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getDb, rfpScans, timestamp, userProfile } from '#main/db/index.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { answerWithAssessments } from '#tests/support/standIns/offline/rfpAssessments.ts';
import { listOpportunities } from '../opportunities/opportunityRows.ts';
import { endOf, startScan, useScans } from '../scans/scans.fixture.ts';
import { pilotSetup } from './clock.ts';
import { setPilotEnabled } from './configure.ts';
import { finishScan } from './dailySearch.ts';
import { requestPilotVerification } from './people/verification.ts';
import {
  addActiveColleague,
  addPilot,
  addRunningPilot,
  answerPilot,
  askedBy,
  COLLEAGUE,
  RECIPIENT,
  WORKSPACE,
} from './pilot.fixture.ts';
import { requirePilot, updatePilot } from './pilotRows.ts';
import { flushPilotOutbox } from './sending/pilotOutbox.ts';
import { runEmailPilotCycle } from './worker.ts';

const scans = useScans();
const gmail = useGmail();

const HOUR_MS = 3_600_000;
const subjects = () => gmail.mailbox.sent.map(({ subject }) => subject);
/**
 * Moves the date alone. Timers are real here, so work in progress goes on at its own pace.
 */
const wait = (ms: number) => vi.setSystemTime(Date.now() + ms);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true });
  // Seven in the morning of the pilot's zone, an hour before its search.
  vi.setSystemTime(new Date().setUTCHours(24 + 7, 0, 0, 0));
  scans.answer = (request) => {
    const judgments = answerWithAssessments(request);
    return judgments ? [judgments] : undefined;
  };
});
afterEach(() => void vi.useRealTimers());
const SETTINGS = { timezone: 'UTC', minimumFit: 0, digestCadence: 'daily' } as const;

// Runs the whole path: the owner confirms by mail, the pilot is switched on, the hour comes, the
// search ends, and the digest leaves.
it('notices the "Yes", searches at its hour, and mails one digest, across a restart', async () => {
  const now = timestamp();
  const profile = {
    id: WORKSPACE,
    workspaceId: WORKSPACE,
    profileText: 'signs',
    createdAt: now,
    updatedAt: now,
  };
  getDb().insert(userProfile).values(profile).run();
  const { id } = await addPilot(SETTINGS);
  await requestPilotVerification(WORKSPACE);
  answerPilot(gmail, 'Yes');
  await runEmailPilotCycle();
  setPilotEnabled(WORKSPACE, true);
  // It is still seven, so this pass must not start the search; the setup names 8:00 AM as its
  // time.
  await runEmailPilotCycle();
  expect(pilotSetup(requirePilot(id)).dailySearch).toMatchObject({ runningNow: false, time: '8:00 AM' });

  wait(HOUR_MS);
  await runEmailPilotCycle();
  await endOf(getDb().select().from(rfpScans).get()?.id ?? '');
  // The search has ended but no cycle has seen it yet, so the digest has to come from what the
  // database kept.
  await scans.restart();
  // Two cycles at once and one more after them: the finished search must be turned into mail by
  // just one.
  await Promise.all([runEmailPilotCycle(), runEmailPilotCycle()]);
  await runEmailPilotCycle();

  // Skips the mail that went out before the search. A second digest would land in `more`.
  const [, digest, ...more] = gmail.mailbox.sent;
  expect(more).toEqual([]);
  expect(getDb().select().from(rfpScans).all()).toHaveLength(1);
  expect(digest).toMatchObject({ to: RECIPIENT, subject: expect.stringMatching(/^\d+ new opportunit/) });
  expect(digest?.text).toMatch(/^Good morning, Rita\..*federal.*Why it matched.*"Draft RFP-\d+"/s);
  for (const { title } of listOpportunities(WORKSPACE)) expect(digest?.text).toContain(title);
});

it('tells once of a search that cannot start, and tries it once more that day', async () => {
  const { id } = await addRunningPilot(SETTINGS);
  // The clock reads 8, 8, 10 and 13 o'clock. The start at 8 fails and plans a retry for 10, which
  // the second pass leaves alone. At 10 the retry is used up and fails too, and at 13 nothing is
  // planned, so `scanRetryAt` is set just for the first two.
  for (const hours of [1, 0, 2, 3]) {
    wait(hours * HOUR_MS);
    await runEmailPilotCycle();
    expect(requirePilot(id).scanRetryAt !== null).toBe(hours < 2);
  }
  // One mail for both failures: it names the time of the retry, and the retry's own failure is not
  // mailed.
  expect(gmail.mailbox.sent).toMatchObject([{ text: expect.stringMatching(/10:00 AM UTC.*company sells/s) }]);
});

it('says once a day that it is signed out, and searches nothing', async () => {
  const { id } = await addRunningPilot(SETTINGS);
  // Leaves neither a key nor a token. The pass at seven says nothing yet; of the two at eight, one
  // sends the notice.
  Object.assign(scans.credentials, { keys: {}, accessToken: null });
  await runEmailPilotCycle();
  expect(subjects()).toEqual([]);
  wait(HOUR_MS);
  await runEmailPilotCycle();
  await runEmailPilotCycle();
  expect(subjects()).toEqual(['Tavrin is signed out']);
  // `admitDailyScan` returns before it marks the day as used, so signing in later can still start
  // the search.
  expect(pilotSetup(requirePilot(id)).dailySearch.next).toBe('as soon as you sign in to Tavrin');
});

// Each row gives a way to start a search, which returns its group id, and the mails expected
// afterwards, in order.
describe('a search that a colleague asked for', () => {
  it.each([
    [startScan, [[COLLEAGUE, /I found \d+ opportunit.* for "signs"/]]],
    [
      () => {
        // Answers the assessment with text that holds no judgments, so finds remain unassessed and
        // the reply has to say so.
        scans.answer = ({ prompt }) => (prompt.includes('assessmentItems') ? ['No idea.'] : undefined);
        return startScan();
      },
      [[COLLEAGUE, /couldn't assess everything/]],
    ],
    [
      () => {
        // One source refuses its key while the others answer: the reply lists those as checked and
        // gives the reason for the missing one.
        scans.sources.trouble('govcon.api', { status: 401, body: {} });
        return startScan();
      },
      [[COLLEAGUE, /I checked state and local and public web sources.*federal: its API key was refused/s]],
    ],
    [
      async () => 'gone',
      [
        [RECIPIENT, /couldn't put the results/],
        [COLLEAGUE, /couldn't get you the results/],
      ],
    ],
  ] as const)('is answered in their thread, also when it is lost (%#)', async (start, expected) => {
    const pilot = await addRunningPilot(SETTINGS);
    await addActiveColleague(gmail, pilot);
    const { threadId, origin } = await askedBy(gmail, pilot, COLLEAGUE);
    // Inviting the colleague and their request cause mail as well; the comparison starts after it.
    const before = gmail.mailbox.sent.length;
    const startedAt = timestamp();
    const groupId = await start();
    // With `daily` false no digest is made, and `origins` names the thread to answer. The id
    // "gone" matches no search, which brings the owner a notice before the colleague gets theirs.
    updatePilot(pilot.id, { scanState: { groupId, startedAt, errors: [], daily: false, origins: [origin] } });
    // `finishScan` does nothing while the search runs, so it is called again until it clears
    // `scanState`.
    await vi.waitFor(
      () => {
        finishScan(requirePilot(pilot.id));
        expect(requirePilot(pilot.id).scanState).toBeNull();
      },
      { timeout: 60_000 },
    );
    await flushPilotOutbox(pilot.id);
    expect(gmail.mailbox.sent.slice(before)).toMatchObject(
      expected.map(([to, text]) => ({ to, text: expect.stringMatching(text) })),
    );
    // The colleague's mail is the last in each row, and it must stay in the thread where they
    // asked.
    expect(gmail.mailbox.sent.at(-1)?.threadId).toBe(threadId);
  });
});
