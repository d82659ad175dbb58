import { useLocation } from 'react-router';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Locator } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { useChatRequest } from '#renderer/shell/askChat.ts';
import { modelAccessKnown } from '#renderer/testing/modelAccessKnown.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import type { DecisionCard } from '#shared/feed/index.ts';
import { PulseFeedStream } from '../feed/PulseFeedStream.tsx';
import { rowOf, type Slot } from '../feed/streamEntries.ts';
import { panelCard, stepCard, todoCard } from './decisionCard.fixture.ts';
import { decisionKindLabel } from './decisionKinds.ts';
import { DecisionCardView } from './DecisionCardView.tsx';
import { HOLD_MS, useDecisionStates } from './heldDecisions.ts';
import { useDecisionStack } from './useDecisionStack.ts';

const billOf = (amount: number) =>
  panelCard('tool_approval', {
    toolName: 'create_purchase',
    integrationId: 'quickbooks',
    args: { params: { Purchase: { EntityRef: { name: 'Pellworth' }, Line: [{ Amount: amount }] } } },
  });

function Stack() {
  const { data, onResolved, setShowAll } = useDecisionStack();
  const { pathname, search } = useLocation();
  return (
    <>
      <button type="button" onClick={() => setShowAll(true)}>
        Show all
      </button>
      <output>{pathname + search}</output>
      <Sheet>
        {data?.cards.map((card, at) => (
          <DecisionCardView
            key={card.id}
            card={card}
            position={at + 1}
            count={data.cards.length}
            onResolved={onResolved}
          />
        ))}
      </Sheet>
    </>
  );
}

const start = window.setTimeout.bind(window);

/** Lets the time of held decisions pass on demand, however slow the machine. */
function holdTime(): () => void {
  const ends: (() => void)[] = [];
  const spy = vi
    .spyOn(window, 'setTimeout')
    .mockImplementation(((end: () => void, delay?: number) =>
      delay === HOLD_MS ? ends.push(end) : start(end, delay)) as typeof setTimeout);
  onTestFinished(() => spy.mockRestore());
  return () => ends.at(-1)?.();
}

/** Home with cards, each of which leaves once its call has gone through. */
async function showStack(cards: DecisionCard[], { hasKey = true } = {}) {
  // Else a toast says what has failed once more when the card leaves, in the next test.
  onTestFinished(() => useDecisionStates.setState({}, true));
  const pass = holdTime();
  let open = cards;
  const settle = () => {
    open = open.slice(1);
    return { success: true };
  };
  const { screen, main, queryClient } = await renderInWindow(<Stack />, {
    answers: {
      'home.decisionStack': () => ({ cards: open }),
      'home.recordDecision': () => null,
      'settings.getHomeDisplay': () => ({}),
      'settings.getApiKeyStatus': () => ({ anthropic: hasKey }),
      'auth.getStatus': () => ({ user: null }),
      'runs.provideInput': settle,
      'runs.approve': settle,
      'todos.update': settle,
      'todos.chatOf': () => ({ sessionId: null }),
    },
  });
  const undo = screen.getByRole('button', { name: 'Undo' });
  const acts = /^(runs|todos\.update|home\.(recordDecision|answerSetupCard))/;
  return {
    screen,
    main,
    queryClient,
    undo,
    pass,
    /** Decides, and lets the time pass in which that could be taken back. */
    async decide(button: Locator, press: (button: Locator) => Promise<void> = (one) => one.click()) {
      await press(button);
      await expect.element(undo).toBeVisible();
      pass();
    },
    change: (...next: DecisionCard[]) => (open = next),
    acts: () => main.calls.filter(({ path }) => acts.test(path)),
    done: () => main.calls.flatMap(({ path }) => (acts.test(path) ? path : [])),
  };
}

it('tells the age of a card anew when it is read again', async () => {
  const asked = (hours: number) => ({ ...billOf(900), ageMs: hours * 3_600_000 });
  const { screen, change } = await showStack([asked(8)]);
  await expect.element(screen.getByText('8h ago')).toBeVisible();
  change(asked(9));
  await screen.getByRole('button', { name: 'Show all' }).click();
  await expect.element(screen.getByText('9h ago')).toBeVisible();
});

it('answers a run’s panel as its room does, once however often it is clicked', async () => {
  const { screen, acts, decide } = await showStack([billOf(900)]);
  await expect.element(screen.getByText('$900.00').first()).toBeVisible();
  expect(accessibilityFindings(document.body)).toEqual([]);
  const approve = screen.getByRole('button', { name: 'Enter expense' });
  await decide(approve, (button) => button.dblClick());
  await expect.poll(acts).toMatchObject([
    {
      path: 'runs.provideInput',
      input: { runId: 'run', inputId: 'input', answer: '{"action":"approve"}', origin: 'home_stack' },
    },
    {
      path: 'home.recordDecision',
      input: { actionId: 'answer', origin: 'home_stack', ageAtDecisionMs: 720_000 },
    },
  ]);
  await expect.element(screen.getByRole('article')).not.toBeInTheDocument();
});

it('keeps an answer that was not sent while the owner looks elsewhere', async () => {
  const { panel: _panel, ...question } = panelCard('ask_user', { question: 'When do they open?' });
  const answerBox = async () => {
    const { screen } = await showStack([question]);
    return { screen, box: screen.getByRole('textbox', { name: 'Your answer' }) };
  };
  const first = await answerBox();
  await first.box.fill('At nine, except');
  await first.screen.unmount();
  await expect.element((await answerBox()).box).toHaveValue('At nine, except');
});

it('does not use an approval of one amount for another', async () => {
  const { screen, change, done, decide } = await showStack([billOf(100)]);
  const approve = screen.getByRole('button', { name: 'Enter expense' });
  await expect.element(approve).toBeVisible();
  change(billOf(900));
  await decide(approve);
  await expect.element(screen.getByRole('alert')).toMatchTextContent(/changed or answered in the meantime/);
  await expect.element(screen.getByText('$900.00').first()).toBeVisible();
  expect(done()).toEqual([]);
});

it('shows no decision as taken that could not be carried out', async () => {
  const { screen, main, decide } = await showStack([stepCard]);
  main.answer('runs.approve', () => Promise.reject(new Error('The run has ended.')));
  const approve = screen.getByRole('button', { name: 'Approve' });
  await decide(approve);
  await expect.element(screen.getByRole('alert')).toMatchTextContent('The run has ended.');
  await expect.element(approve).toBeEnabled();
});

it('says why a decision was not used where its card has gone meanwhile', async () => {
  const { screen, main, change, decide } = await showStack([stepCard]);
  const approve = screen.getByRole('button', { name: 'Approve' });
  await expect.element(approve).toBeVisible();
  main.answer('runs.approve', () => {
    change();
    return Promise.reject(new Error('The run has ended.'));
  });
  await decide(approve);
  await expect.element(approve).not.toBeInTheDocument();
  await expect.element(screen.getByText('The run has ended.')).toBeVisible();
});

it('holds a decision for a moment, in which it can be taken back and the window closed', async () => {
  const cards = [1, 2].map((step) => ({ ...stepCard, id: `approval:${step}` }));
  const { screen, done, undo, decide } = await showStack(cards);
  const approve = screen.getByRole('button', { name: 'Approve' });
  await approve.first().click();
  await expect.element(screen.getByText('Approving')).toBeVisible();
  await undo.click();
  await expect.poll(() => approve.length).toBe(2);
  expect(done()).toEqual([]);

  await approve.first().click();
  await expect.element(undo).toBeVisible();
  dispatchEvent(new Event('pagehide'));
  await expect.poll(done).toEqual(['runs.approve', 'home.recordDecision']);
  await expect.element(undo).not.toBeInTheDocument();

  await decide(approve);
  await expect.element(screen.getByRole('article')).not.toBeInTheDocument();
  expect(done()).toHaveLength(4);
});

it('says of a card that has left what the owner decided, and nothing of one that went by itself', async () => {
  const cards = ['Pay the mill?', 'Pay the printer?'].map((title, at) => ({
    ...stepCard,
    id: `${at}`,
    title,
  }));
  const choice = { held: 'Declining', done: 'Declined', isNo: true } as const;
  useDecisionStates.setState({ 'default:0': { phase: 'done', choice } });
  const slots = cards.map((card): Slot => {
    const value = { type: 'decision', card } as const;
    return { row: rowOf({ id: card.id, value, band: 'needs_you' }), isGone: true };
  });
  const { screen } = await renderInWindow(
    <PulseFeedStream slots={slots} drawDecision={() => null} openKey={null} onOpen={vi.fn()} />,
  );
  await expect.element(screen.getByText('Declined: Pay the mill?', { exact: true })).toBeVisible();
  await expect.element(screen.getByText('Pay the printer?', { exact: true })).toBeVisible();
});

it('hands a to-do to an agent without a record, and notes that it was marked as done', async () => {
  const { screen, done } = await showStack([todoCard]);
  await screen.getByRole('button', { name: 'Run with agent' }).click();
  await expect.element(screen.getByText('/?view=chat')).toBeVisible();
  expect(useChatRequest.getState().request?.message).toMatch(/^Help me complete this to-do: "Renew/);
  expect(done()).toEqual([]);
  await screen.getByRole('button', { name: 'Mark done' }).click();
  await expect.poll(done).toEqual(['home.recordDecision', 'todos.update']);
});

it('says what is missing while no agent can start, and notices once it is there', async () => {
  const { screen, main, queryClient } = await showStack([todoCard], { hasKey: false });
  const run = screen.getByRole('button', { name: 'Run with agent' });
  await expect.element(run).toBeVisible();
  await modelAccessKnown(queryClient);
  await run.click();
  await expect.element(screen.getByText('Add an AI key to get started')).toBeVisible();
  main.answer('settings.getApiKeyStatus', () => ({ anthropic: true }));
  await screen.getByRole('button', { name: 'Cancel' }).click();
  await run.click();
  await expect.element(screen.getByText('/?view=chat')).toBeVisible();
});

it('asks for the whole stack on request, and for three days back', async () => {
  const { screen, main } = await showStack([]);
  await screen.getByRole('button', { name: 'Show all' }).click();
  const asked = () =>
    main.calls.filter(({ path }) => path === 'home.decisionStack').map(({ input }) => input);
  await expect.poll(() => asked().at(-1)).toMatchObject({ cap: 50 });
  const [first] = asked() as { since: string; cap?: number }[];
  expect(first?.cap).toBeUndefined();
  expect((Date.now() - Date.parse(first?.since ?? '')) / 3_600_000).toBeCloseTo(72.5, 0);
});

it.each([
  ['work_ready', 'Ready'],
  ['source_degraded', 'Source'],
  ['rfp_deadline', 'RFP'],
  ['mail_sender', 'Decision'],
] as const)('calls a card of kind %s %s', (kind, label) => {
  expect(decisionKindLabel({ kind })).toBe(label);
});
