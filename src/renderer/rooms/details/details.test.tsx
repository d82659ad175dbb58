/*
 * Renders the panes of a room's details in a browser page against scripted answers, and checks
 * both what the user sees and what was sent. Each test hands `show` a component and a table of
 * answers, acts through roles and labels, and reads the recorded inputs back. Where an answer
 * closes over a `let`, that variable plays the stored state: a mutation changes it and a later
 * query returns the new value. The room is one fixed object shared by all tests, which is why its
 * ids recur in the expected inputs.
 */
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { RoomContext, type Room } from '../screen/roomContext.ts';
import { AboutPane } from './AboutPane.tsx';
import { AddRoomServiceDialog } from './AddRoomServiceDialog.tsx';
import { AdvancedPane } from './AdvancedPane.tsx';
import { RoomChannelsTab } from './channels/RoomChannelsTab.tsx';
import { KnowledgePane } from './KnowledgePane.tsx';
import { ResponsibilityRows } from './schedule/ResponsibilityRows.tsx';

const key = { workspaceId: 'shop', programId: 'orders' };
/**
 * Holds just a few fields of a room, hence the cast through unknown. The empty `view` brings no
 * Channels component, so `RoomChannelsTab` has to choose by the kind of email channel.
 */
const room = {
  ...key,
  key,
  program: { id: 'orders', name: 'Orders', contributingPackIds: [] },
  session: { agentId: 'penny' },
  view: {},
} as unknown as Room;

/**
 * The name must match in full, so a button found by `Doc free Notes` shows exactly the title and
 * the folder.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Matches part of a text, so callers can give the telling words alone; it waits until the text is
 * visible.
 */
const sees = (text: string) => expect.element(page.getByText(text, { exact: false })).toBeVisible();
/**
 * Extra fields are spread last and so override the defaults, as `revoked` does for one account
 * below.
 */
const account = (id: string, more = {}) => ({
  id,
  name: `${id}@example.com`,
  status: 'connected',
  config: { integrationId: 'google-workspace' },
  ...more,
});

/** Answers what a procedure of `programs` was sent. */
async function show(content: ReactNode, answers: Record<string, (input: unknown) => unknown>) {
  // A name with a dot is taken as a full path, such as `connections.list`. Any other gets the
  // prefix, so `getCharter` answers `programs.getCharter`.
  const { main } = await renderInWindow(<RoomContext value={room}>{content}</RoomContext>, {
    answers: Object.fromEntries(
      Object.entries(answers).map(([name, answer]) => [
        name.includes('.') ? name : `programs.${name}`,
        answer,
      ]),
    ),
  });
  // The calls are filtered anew each time the returned function runs, so it also sees those made
  // after `show` returned. The leading dot makes the whole last part of the path count, not just
  // its ending.
  return (name: string) =>
    main.calls.filter(({ path }) => path.endsWith(`.${name}`)).map(({ input }) => input);
}

it("keeps a text that could not be saved, and saves a model's wording only when told to", async () => {
  let charter = { goalText: 'Ship on time', guardrailsText: '' };
  // Makes saving fail until the test sets it to false, so that the same button press can first
  // fail and then work.
  let isFull = true;
  const sent = await show(<AboutPane />, {
    getCharter: () => charter,
    roomExtras: () => ({ standingRules: [] }),
    roomBackground: () => ({}),
    improveGuardrails: () => ({ improved: 'Never refund.' }),
    upsertCharter(input) {
      if (isFull) throw new Error('The disk is full.');
      charter = input as typeof charter;
    },
  });
  // Goal gets the focus and loses it again without a change. The empty list of saves checked below
  // therefore covers this as well as the suggestion.
  await page.getByLabelText('Goal').click();
  await button('Suggest guardrails').click();
  await expect.element(page.getByLabelText('Guardrails')).toHaveValue('Never refund.');
  expect(sent('upsertCharter')).toEqual([]);

  await page.getByLabelText('Goal').fill('Ship early');
  // Leaving the field is what sets off the save; no button is pressed for it.
  await userEvent.tab();
  await sees("Couldn't save: The disk is full.");
  isFull = false;
  await button('Retry').click();
  await expect.element(page.getByText('Saved', { exact: true })).toBeVisible();
  // The retry saves the goal alone: the suggested guardrails stand in their field, yet the stored
  // text is still empty.
  expect(charter).toMatchObject({ goalText: 'Ship early', guardrailsText: '' });
  await button('Save guardrails').click();
  // Polled, because the click returns before the save has reached `charter`.
  await expect.poll(() => charter).toMatchObject({ goalText: 'Ship early', guardrailsText: 'Never refund.' });
});

// Covers two kinds of dead job: an active one whose schedule stopped, which is resumed, and a
// blocked one, which is reactivated.
it('says why a job is dead, and offers what revives it', async () => {
  const job = { accountableAgentName: 'Penny', cadence: { description: 'Every hour' }, latestRun: null };
  const sent = await show(<ResponsibilityRows machinery={undefined} openJob={undefined} />, {
    roomResponsibilities: () => [
      {
        ...job,
        id: 'chase',
        title: 'Chase',
        status: 'active',
        scheduleStopped: true,
        blockedReason: 'Its schedule stopped.',
        latestRun: { error: 'The key was refused.', claimedAt: '2030-01-01T09:00:00Z' },
      },
      { ...job, id: 'count', title: 'Count', status: 'blocked', blockedReason: 'Its teammate is gone.' },
    ],
    // Always rejects, to show that the reason for a failed reactivation reaches the page.
    reactivateRoomResponsibility: () => Promise.reject(new Error('Review the room setup.')),
  });
  await sees('Its schedule stopped.');
  await sees('The key was refused.');
  // The job's status is still `active`, but the label must not say so while its schedule is
  // stopped.
  await expect.element(page.getByText('Active', { exact: true })).not.toBeInTheDocument();
  await button('Resume Chase').click();
  // Resuming goes through the pause procedure with `paused: false`.
  expect(sent('setRoomResponsibilityPaused')).toEqual([{ ...key, responsibilityId: 'chase', paused: false }]);
  await button('Reactivate Count').click();
  await sees('Review the room setup.');
});

it('starts the jobs that an early end of the setup has left as drafts only when the owner says so', async () => {
  // Switches the list of jobs from empty to one job, as if starting the drafts had created it.
  let isStarted = false;
  const job = { id: 'chase', playbookId: 'p', title: 'Chase', status: 'active', latestRun: null };
  const sent = await show(<ResponsibilityRows machinery={undefined} openJob={undefined} />, {
    roomResponsibilities: () =>
      isStarted
        ? [{ ...job, accountableAgentName: 'Penny', cadence: { mode: 'manual', description: '' } }]
        : [],
    draftedRoomJobs: () => [{ key: 'chase', title: 'Chase', cadence: 'Every hour' }],
    // `void` makes the answer undefined while the assignment still takes place.
    startDraftedRoomJobs: () => void (isStarted = true),
  });
  await sees('Not started');
  // Showing the drafts must not start them; the start comes with the click that follows.
  expect(sent('startDraftedRoomJobs')).toEqual([]);
  await button('Looks good, start').click();
  // The button belongs to a real job, so finding it proves that the list was fetched again after
  // the start.
  await expect.element(button('Run now: Chase')).toBeVisible();
});

it('never takes a mistyped budget for another one, or for none', async () => {
  const sent = await show(<AdvancedPane />, {
    roomBudget: () => ({ monthlyLimitCredits: 100, spentCredits: 3, reservedCredits: 0 }),
  });
  // The first text has two letters O in place of zeros, the second a comma as its decimal sign.
  // Neither may be read as 2, 25 or an empty budget.
  for (const text of ['2OO', '2,5']) {
    await page.getByLabelText('Monthly budget').fill(text);
    await userEvent.keyboard('{Enter}');
    await sees('Give the budget as a number');
  }
  // Checked after both texts, so neither attempt may have sent anything.
  expect(sent('setRoomBudget')).toEqual([]);
});

it('shares saved work as it was read, and offers only free documents', async () => {
  const at = '2030-01-01T09:00:00Z';
  // The status doubles as id and as part of the title, so each button can be found by the state it
  // stands for.
  const candidate = (status: string) => ({
    docId: status,
    title: `Doc ${status}`,
    folder: 'Notes',
    status,
    otherProgramId: 'gone',
  });
  const sent = await show(<KnowledgePane />, {
    roomKnowledge: () => [
      {
        id: 'record:1',
        summary: 'Brass is dear',
        savedAt: at,
        source: {},
        documentId: 'doc',
        scopeKey: 'program:orders',
        applicabilityUpdatedAt: at,
      },
    ],
    roomDocCandidates: () => ['instruction', 'context', 'other_room', 'free'].map(candidate),
  });
  await button('Actions for Brass is dear').click();
  await page.getByRole('menuitem', { name: 'Share with all rooms' }).click();
  // The target is the `documentId`, not the id of the record. The timestamp that was read goes
  // back as `expectedUpdatedAt`, tying the change to the state the user saw.
  expect(sent('changeApplicability')).toMatchObject([
    { targetId: 'doc', scopeKey: '*', usage: 'context', originProgramId: 'orders', expectedUpdatedAt: at },
  ]);

  // Several buttons bear this name; the last one attaches as `context`, as the call expected at
  // the end shows.
  await button('+ Attach doc').last().click();
  // Each button reads out its reason in place of the folder, so the full names check the wording
  // along with the disabled state.
  for (const name of [
    'instruction An instruction in this room',
    'context Already in this room',
    'other_room In another room',
  ])
    await expect.element(button(`Doc ${name}`)).toBeDisabled();
  await button('Doc free Notes').click();
  expect(sent('attachRoomDoc')).toEqual([{ ...key, docId: 'free', usage: 'context' }]);
});

it('adds a service through the chosen account, and stays open when that fails its check', async () => {
  const onClose = vi.fn();
  const sent = await show(
    <AddRoomServiceDialog {...key} integrationId="google-workspace" name="Google" onClose={onClose} />,
    {
      'connections.list': () => [account('ann'), account('bob'), account('old', { revoked: true })],
      // The call itself succeeds and reports the failed check in its answer, so the dialog must
      // look at `ready` and not just wait for an error.
      addRoomService: () => ({ ready: false, detail: 'Reconnect it.' }),
    },
  );
  // With two usable accounts none is chosen beforehand, so the button waits for the user's choice.
  await expect.element(button('Add Google')).toBeDisabled();
  await page.getByLabelText('Account').click();
  await expect.element(page.getByRole('option', { name: 'old@example.com' })).not.toBeInTheDocument();
  await page.getByRole('option', { name: 'bob@example.com' }).click();
  await button('Add Google').click();
  await sees('Reconnect it.');
  expect(sent('addRoomService')).toMatchObject([{ connectionId: 'bob' }]);
  // Closing would take the detail text away before the user could act on it.
  expect(onClose).not.toHaveBeenCalled();
});

it('gives a room its address, then shows a broken link and who may write', async () => {
  // Counts from the present moment, since the labels under test depend on the time left.
  const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString();
  // Null shows the form first; configuring sets it, and the next status answer brings the rows.
  let channel: object | null = null;
  const sent = await show(<RoomChannelsTab />, {
    'connections.list': () => [account('ann')],
    // A function and not a fixed object, so each query reads the present `channel`. The three
    // senders differ in the days left, which also serve as their ids.
    emailIntakeStatus: () => ({
      supported: true,
      channel,
      sendersEnabled: true,
      notTakenIn: [],
      senders: [1.2, 0.5, -1].map((days) => ({
        id: `${days}`,
        address: 'bo@example.com',
        role: 'sender',
        state: 'invited',
        inviteExpiresAt: inDays(days),
      })),
    }),
    configureEmailIntake() {
      channel = {
        intakeAddress: 'ann+receipts@example.com',
        enabled: false,
        link: { state: 'broken', text: 'Not being read.', fix: { kind: 'relink' } },
      };
    },
  });
  // Chosen because 19.99 times 100 falls just short of 1999 in binary fractions; the expected 1999
  // cents prove the rounding.
  await page.getByLabelText('Most that can be approved', { exact: false }).fill('19.99');
  await button('Create address').click();
  await sees('ann+receipts@example.com');
  // The agent comes from the session and the tag from the default, since there is no channel yet
  // to take them from.
  expect(sent('configureEmailIntake')).toEqual([
    { ...key, agentId: 'penny', connectionId: 'ann', intakeTag: 'receipts', approvalCapCents: 1999 },
  ]);
  // The times left of 1.2, 0.5 and -1 days, in this order: part of a day rounds up, and a past
  // date reads as expired.
  for (const text of ['Invited, expires in 2 days', 'Invited, expires in 1 day', 'Invitation expired'])
    await sees(text);
  await button('Re-link Gmail').click();
  // The call carries the room's key and nothing else.
  expect(sent('relinkEmailIntake')).toEqual([key]);
});

it('tells why an email to the room was not taken in', async () => {
  // The null date must leave no empty part in the hint, which is joined from what is present.
  const mail = { id: '1', subject: 'Parking', from: 'ann@example.com', date: null };
  const sent = await show(<RoomChannelsTab />, {
    'connections.list': () => [account('ann')],
    emailIntakeStatus: () => ({
      supported: true,
      channel: { intakeAddress: 'ann+receipts@example.com', enabled: true, link: { state: 'ok' } },
      sendersEnabled: false,
      notTakenIn: [],
      senders: [],
    }),
    probeEmailIntake: () => ({ rows: [{ ...mail, admission: { kind: 'skip', reason: 'automated' } }] }),
  });
  // The mailbox may be queried only once the section is opened, so nothing has been sent at this
  // point.
  expect(sent('probeEmailIntake')).toEqual([]);
  await button('Recent email to this address').click();
  await sees('Not taken in: an automatic message');
});
