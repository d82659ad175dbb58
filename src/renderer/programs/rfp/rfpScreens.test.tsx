/*
 * Drives the bid screens in a test window, with each server procedure answered by a function that
 * the test supplies. The helper show places the content in a stand-alone room and returns ways to
 * find buttons, wait for text and read what was sent. A test then clicks through a flow and checks
 * both what is visible and which inputs reached the procedures. Several tests start with a refusal
 * or an unfinished answer and change it midway, to see what the screen keeps.
 */
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { RoomContext, type Room } from '#renderer/rooms/screen/roomContext.ts';
import { RfpSourcesConnect } from '#renderer/rooms/setup/RfpSourcesConnect.tsx';
import { MomentRow } from '#renderer/rooms/timeline/MomentRow.tsx';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { pilotConfigSchema } from '#shared/rfp/index.ts';
import type { RoomMoment } from '#shared/rooms/index.ts';
import { opportunityOf } from './opportunities/opportunity.fixture.ts';
import { RfpWall } from './opportunities/RfpWall.tsx';
import { RfpEmailPilot } from './pilot/RfpEmailPilot.tsx';
import { RfpScanControl } from './scans/RfpScanControl.tsx';
import { useRfpRoomSlots } from './useRfpRoomSlots.tsx';

const key = { workspaceId: 'default', programId: 'rfp' };
/**
 * Holds just the room fields these tests rely on, hence the cast. A component that starts reading
 * another field of the room will find it undefined here.
 */
const room = { ...key, key, program: { personas: [] }, wall: {} } as unknown as Room;
/**
 * Returns a function, so the rejected promise is made when the procedure is called. One made in
 * advance could be reported as an unhandled rejection.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));

/**
 * The answers are keyed by procedure path, such as "rfp.stopScan". The address sets where the
 * window starts, which the first test uses to open a bucket of the wall.
 */
async function show(content: ReactNode, answers: Record<string, (input: unknown) => unknown>, address = '/') {
  const { screen, main } = await renderInWindow(<RoomContext value={room}>{content}</RoomContext>, {
    answers,
    address,
  });
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  return {
    screen,
    main,
    button,
    // Matches part of a text and retries until it is visible, so it also serves to wait for a step
    // to finish.
    see: (text: string) => expect.element(screen.getByText(text, { exact: false })).toBeVisible(),
    // Gives the inputs sent to one procedure, in call order. An empty list shows that it was not
    // called.
    sent: (path: string) => main.calls.filter((call) => call.path === path).map(({ input }) => input),
  };
}

test('a failed draft can be started again, and only a web address becomes a link', async () => {
  // A file address stands where a web address is usual, so the details must show no link for it.
  const pursued = { stage: 'pursuing', url: 'file:///etc/passwd' } as const;
  const { screen, button, see, sent } = await show(
    <RfpWall />,
    {
      'rfp.listOpportunities': () => [opportunityOf('Signs', pursued)],
      'rfp.proposalDraftTasks': () => [{ opportunityId: 'Signs', status: 'failed', artifactId: null }],
      'settings.getStateFirstQualificationEnabled': () => false,
      'programs.getRoomSession': () => ({}),
      'rfp.startProposalDraft': refuse('The budget is used up.'),
    },
    '/?bucket=inprogress',
  );
  await button('Show details: Signs').click();
  await see('The last draft did not finish.');
  expect(screen.getByRole('article').getByRole('link').elements()).toEqual([]);
  await button('Draft for me: Signs').click();
  await see('The budget is used up.');
  await expect.element(button('Draft for me: Signs')).toBeEnabled();
  // The setting for qualifying first is answered with false above, so drafting must not ask for a
  // qualification.
  expect(sent('rfp.qualification')).toEqual([]);
});

test('a brief leaves with the owner’s words, which a failed approval does not lose', async () => {
  // The run pauses on this review. Its question becomes the label of the text field that is filled
  // in below.
  const pendingInput = {
    inputId: 'review',
    panelType: 'review',
    props: { question: 'Send this brief?', context: 'One bid.' },
  };
  const { screen, main, button, see, sent } = await show(<RfpWall />, {
    'rfp.listOpportunities': () => [opportunityOf('Signs')],
    'settings.getShareableOutputEnabled': () => true,
    'rfp.briefRecipients': () => ['kim@shop.example'],
    'rfp.setBriefRecipients': () => null,
    'rfp.emailBrief': () => ({ success: true, runId: 'run' }),
    'runs.getById': () => ({ status: 'awaiting_input', pendingInput }),
    'runs.provideInput': refuse('Try again.'),
  });
  await button('Email a brief').click();
  await button('Prepare email').click();
  await screen.getByLabelText('Send this brief?').fill('One good bid.');
  await button('Send email').click();
  await see('Try again.');
  // Replaces the refusal while the screen stays open. The field is not filled again before the
  // second click, so the words sent can only be those kept from the first attempt.
  main.answer('runs.provideInput', () => ({}));
  await button('Send email').click();
  await see('Approved — sending from your Gmail');
  // Compared as a string, so the order of the keys counts too. The last call is the one checked,
  // because the refused attempt was recorded as well.
  const answer = '{"decision":"continue","answer":"One good bid."}';
  expect(sent('runs.provideInput').at(-1)).toMatchObject({ runId: 'run', inputId: 'review', answer });
});

/**
 * The slots come from a hook, so they have to be made inside a component that is rendered within
 * the room.
 */
function ScanResult({ dedupKey }: { dedupKey: string }) {
  const told = {
    id: 'scan',
    type: 'scan_result',
    at: '2026-03-02T12:00:00Z',
    persona: 'Tamsin',
    text: 'Found',
  };
  const moment = { ...told, doors: [], payload: { top: { dedupKey } } } as unknown as RoomMoment;
  return (
    <MomentRow
      moment={moment}
      itemId=""
      slots={useRfpRoomSlots()}
      session={undefined}
      withReceiptNote={false}
    />
  );
}

test('the best find is decided from the timeline, which is recorded even when it is refused', async () => {
  // Banners stands first in the list, so a screen that took the first bid instead of matching the
  // key would send the wrong id.
  const { main, button, see, sent } = await show(<ScanResult dedupKey="key-Signs" />, {
    'rfp.listOpportunities': () => [opportunityOf('Banners'), opportunityOf('Signs')],
    'rfp.setBidDecision': refuse('The disk is full.'),
  });
  await expect.element(button('Pursue')).toBeVisible();
  // From now on the list says that Signs is being pursued. The button can then disappear through a
  // refetch, although the decision itself is refused.
  main.answer('rfp.listOpportunities', () => [opportunityOf('Signs', { stage: 'pursuing' })]);
  await button('Pursue').click();
  await see('The disk is full.');
  expect(sent('rfp.setBidDecision')).toMatchObject([{ id: 'Signs', decision: 'bid', origin: 'room' }]);
  // The timeline's own record is expected despite the error from the decision.
  expect(sent('home.recordDecision')).toMatchObject([{ cardKind: 'moment_scan_result', actionId: 'bid' }]);
  await expect.element(button('Pursue')).not.toBeInTheDocument();
});

test('a search can be stopped, and a hidden window does not ask how it is going', async () => {
  // Only intervals are faked. Timeouts stay real, so the retrying assertions go on working while
  // the polling is driven by hand.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const visibility = vi.spyOn(document, 'visibilityState', 'get');
  // Registered before anything can fail, so the clock and the visibility are restored even when an
  // assertion throws.
  onTestFinished(() => {
    vi.useRealTimers();
    visibility.mockRestore();
  });
  const tasks = [{ channel: 'sled', sourceRole: 'public_web', status: 'running' }];
  const { button, see, sent } = await show(<RfpScanControl />, {
    'rfp.latestScanReport': () => ({ scanId: 'scan', lifecycle: 'running', phase: 'discovering', tasks }),
  });
  await see('Public web: Running');
  visibility.mockReturnValue('hidden');
  // A minute would hold thirty polls at the two-second interval. The count further down must still
  // be one, the request made when the screen opened.
  await vi.advanceTimersByTimeAsync(60_000);
  await button('Stop search').click();
  expect(sent('rfp.stopScan')).toMatchObject([{ scanId: 'scan' }]);
  expect(sent('rfp.latestScanReport')).toHaveLength(1);
  visibility.mockReturnValue('visible');
  // One polling interval after the window is visible again is enough for another request. It is
  // polled for because the call arrives asynchronously.
  await vi.advanceTimersByTimeAsync(2000);
  await expect.poll(() => sent('rfp.latestScanReport').length).toBeGreaterThan(1);
});

test('the pilot saves one form with the other settings as they are, and processes nothing while it is off', async () => {
  const addresses = { sender: 'shop@shop.example', recipient: 'ada@shop.example' };
  const ids = { workspaceId: 'default', agentId: 'lead', connectionId: 'gmail' };
  // Parsing fills in the defaults, among them the coordinator's name and title that the form shows
  // below. The minimumFit of 75 belongs to a form that is not touched and has to come back
  // unchanged.
  const config = pilotConfigSchema.parse({ ...ids, ...addresses, timezone: 'UTC', minimumFit: 75 });
  const people = {
    recipient: { address: config.recipient },
    colleagues: [{ state: 'active' }, { state: 'invited' }],
  };
  // This mail can be processed as far as its own fields go, which leaves the switched-off pilot as
  // the reason for the disabled button.
  const held = {
    id: 'mail',
    firstLine: 'Draft it',
    state: 'Held for review',
    receivedAt: '2026-03-02',
    canProcess: true,
  };
  // Keeps the save unfinished until the test resolves it, which gives time to type while the
  // request is under way.
  const saved = Promise.withResolvers<null>();
  const setup = { dailySearch: { next: 'after you resume the email pilot', runningNow: false } };
  const { screen, button, see, sent } = await show(<RfpEmailPilot />, {
    'rfp.emailPilotStatus': () => ({
      pilot: { config, people, setup, verified: true, enabled: false },
      tasks: [],
      deliveries: [],
    }),
    'rfp.emailPilotMailLog': () => [held],
    'rfp.configureEmailPilot': () => saved.promise,
  });
  await see('ada@shop.example · 1 colleague · 1 waiting to confirm');
  await expect.element(button('Process this email')).toBeDisabled();

  await screen.getByText('Who writes').click();
  expect(localStorage.getItem('rfp-email-pilot:section:persona')).toBe('1');
  const name = screen.getByLabelText('Coordinator name');
  // With a blank name the preview sentence falls back to the default name.
  await name.fill(' ');
  await see('Emails come from “Tamsin, RFP Coordinator”. Saving keeps the pilot running.');
  // This equals the saved name, so there is nothing to save and the button must be disabled.
  await name.fill('Tamsin');
  await expect.element(button('Save')).toBeDisabled();
  await name.fill('Noor');
  await button('Save').click();
  // toEqual compares the whole input: one changed name, and every other setting as it was.
  await expect.poll(() => sent('rfp.configureEmailPilot')).toEqual([{ ...config, coordinatorName: 'Noor' }]);
  // Typed after the save was sent. The refetched status still carries the old name, so the last
  // check shows that neither the save nor the refetch overwrites newer typing.
  await name.fill('Noor Amin');
  saved.resolve(null);
  await see('Saved');
  await expect.element(name).toHaveValue('Noor Amin');
});

test('the sources card completes itself once a check finds a source that can search', async () => {
  const onReady = vi.fn<() => void>();
  const { screen, button, see } = await show(
    <RfpSourcesConnect workspaceId="default" onReady={onReady}>
      {null}
    </RfpSourcesConnect>,
    {
      'rfp.sourceHealth': () => ({ searchable: false, blockedReason: 'status_unreachable' }),
      'rfp.refreshSourceHealth': () => ({ searchable: true, blockedReason: null }),
    },
  );
  await see('could not find out');
  // While the check is blocked there must be no link, and the card must not yet have called
  // onReady.
  expect([screen.getByRole('link').elements(), onReady.mock.calls]).toEqual([[], []]);
  await button('Check again').click();
  await see('The sources can search.');
  await expect.poll(() => onReady).toHaveBeenCalledOnce();
});
