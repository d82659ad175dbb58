import { toast } from 'sonner';
import { describe, expect, it, vi } from 'vitest';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { Footer } from '../thread/Footer.tsx';
import { StatusTraceRail } from '../thread/ReplyRow.tsx';
import { StatusDot } from '../thread/StatusDot.tsx';
import { MessageFeedback } from './MessageFeedback.tsx';
import { summarizeResponse } from './PanelAnsweredCard.tsx';
import { PlaybookResultCard } from './PlaybookResultCard.tsx';
import { humanSkippedReason, readTestActivity } from './testActivity.ts';
import { TestActivityRow } from './TestActivityRow.tsx';

const read = (root: Element) => (root as HTMLElement).innerText.split(/\s*\n\s*/).filter(Boolean);

it.each([
  ['yes', 'Responded'],
  [{ _cancelled: true, confirmed: true }, 'Cancelled'],
  [{ action: 'approve', answer: 'Go' }, 'Approved'],
  [{ answer: 'a'.repeat(60) }, 'a'.repeat(60)],
  [{ answer: 'a'.repeat(61) }, `${'a'.repeat(57)}...`],
  [{ selected: [1] }, 'Selected 1 item'],
  [{ selected: [] }, 'Selected 0 items'],
  [{ answered: false, reason: 'unattended' }, 'Nobody was there to answer'],
])('an answer leaves its receipt: %o', (response, receipt) => {
  expect(summarizeResponse('ask_user', response)).toBe(receipt);
});

describe('feedback', () => {
  const reply = { workspaceId: 'w', sessionId: 's', messageId: 'm', content: 'x'.repeat(600) };
  const open = async (more = {}) => {
    const { screen, main } = await renderInWindow(<MessageFeedback {...reply} {...more} />, {
      answers: {
        'knowledge.affirmFromAnswer': () => ({ affirmed: 0 }),
        'memory.recordCorrection': () => ({}),
        'memory.quickCapture': () => ({}),
      },
    });
    const choose = async (name: string) => {
      await screen.getByRole('button', { name: 'Memory' }).click();
      await screen.getByRole('menuitem', { name, exact: false }).click();
    };
    return { screen, main, choose };
  };

  it('remembers an answer once', async () => {
    const { screen, main, choose } = await open();
    await choose('Remember this');
    await expect.element(screen.getByText(/^Nothing to remember/)).toBeVisible();
    await screen.getByRole('button', { name: 'Memory' }).click();
    await expect
      .element(screen.getByRole('menuitem', { name: 'Remembered' }))
      .toHaveAttribute('aria-disabled', 'true');
    expect(main.calls).toEqual([
      { path: 'knowledge.affirmFromAnswer', input: { workspaceId: 'w', assistantMessageId: 'm' } },
    ]);
  });

  it('corrects with words only, and captures as much as fits', async () => {
    const { screen, main, choose } = await open({ memoryIds: ['k'] });
    await choose('Correct this');
    await screen.getByRole('textbox').fill('  ');
    await screen.getByRole('button', { name: 'Save correction' }).click();
    await screen.getByRole('textbox').fill(' Paid in May ');
    await screen.getByRole('button', { name: 'Save correction' }).click();
    await expect.element(screen.getByText('Correction noted')).toBeVisible();
    // It lies over the next button for as long as the mouse is there.
    toast.dismiss();
    await choose('Save to memory');
    await screen.getByRole('button', { name: 'Save', exact: true }).click();
    await expect.element(screen.getByText('Saved to memory')).toBeVisible();
    const ofReply = { sessionId: 's', assistantMessageId: 'm' };
    expect(main.calls.map(({ input }) => input)).toEqual([
      { ...ofReply, content: 'Paid in May', contradictedMemoryIds: ['k'] },
      { ...ofReply, userMessage: '', assistantMessage: 'x'.repeat(500) },
    ]);
  });

  it('forgets what an answer has taught, once the owner is sure', async () => {
    const { screen, main, choose } = await open();
    main.answer('memory.forgetByMessage', () => ({ forgotten: 2 }));
    await choose('Forget this');
    expect(main.calls).toEqual([]);
    await screen.getByRole('button', { name: 'Forget it' }).click();
    await expect.element(screen.getByText('Forgotten')).toBeVisible();
    expect(main.calls).toEqual([{ path: 'memory.forgetByMessage', input: { assistantMessageId: 'm' } }]);
  });

  it('speaks of the room where there is one', async () => {
    const roomSource = { workspaceId: 'w', programId: 'p', source: { requestId: 'r' } };
    const { main, choose } = await open({ roomSource });
    await choose('Remember this');
    await vi.waitFor(() => expect(main.calls).toMatchObject([{ input: roomSource }]));
  });
});

describe('the test of a step', () => {
  const activity = {
    kind: 'test_activity',
    stepId: 's',
    stepLabel: 'Read mail',
    toolName: 'list_mail',
    phase: 'failed',
    validationMode: 'mocked',
    errorMessage: 'No answer',
    outputPreview: { a: 1 },
  } as const;

  it('says what went wrong, without an output that there is none of', async () => {
    const { screen } = await renderInWindow(
      <main>
        <TestActivityRow activity={activity} timestamp="2026-03-05T09:00:00Z" />
      </main>,
    );
    const lines = read(screen.getByRole('main').element());
    expect(lines.slice(0, 2)).toEqual(['Test failed — Read mail', 'No answer']);
    await screen.getByRole('button', { name: 'Details' }).click();
    await expect.element(screen.getByText('list_mail')).toBeVisible();
    expect(screen.getByText('Output').elements()).toEqual([]);
    await screen.rerender(
      <main>
        <TestActivityRow
          activity={{ ...activity, phase: 'completed', inputs: { a: 1 } }}
          timestamp="2026-03-05T09:00:00Z"
        />
      </main>,
    );
    await screen.getByRole('button', { name: 'Details' }).click();
    await expect.element(screen.getByText('Output')).toBeVisible();
  });

  it('is told from other messages, and why it was left out', () => {
    expect(readTestActivity(JSON.stringify(activity))).toEqual(activity);
    expect([readTestActivity('{}'), readTestActivity('Hello')]).toEqual([undefined, undefined]);
    expect(humanSkippedReason('event_only_tool', true)).toBe('Not run: an example stands in for its result.');
    expect(humanSkippedReason('event_only_tool')).toBe(
      'It runs only when something happens, so there is nothing to test.',
    );
    expect(humanSkippedReason('paused')).toBe('paused');
  });
});

it.each([
  [0, 0, []],
  [0.004, 0, ['0.04 credits']],
  [0.01, 1, ['0.10 credits · 1 source read']],
  [0.25, 3, ['2.5 credits · 3 sources read']],
])('a reply that cost %f and read %i sources says so', async (cost, sourceCount, lines) => {
  const { screen } = await renderInWindow(
    <main>
      <Footer {...{ cost, sourceCount }} showDetails={false} onShowDetails={() => {}} />
    </main>,
  );
  expect(read(screen.container.querySelector('main') ?? screen.container)).toEqual(lines);
});

it('cards and rails have names and can be read', async () => {
  const result = {
    name: 'Weekly books',
    description: 'd',
    trigger: 'Mondays',
    steps: ['Read'],
    connections: ['Bank'],
  };
  const { screen } = await renderInWindow(
    <main>
      <PlaybookResultCard result={result} />
      <StatusDot status="requested" />
      <StatusTraceRail messages={['[Compile · plan] Reading', 'Done', 'Done']} />
    </main>,
  );
  await expect.element(screen.getByRole('img', { name: 'Running' })).toBeVisible();
  await expect.element(screen.getByRole('list', { name: 'Run status' })).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
});
