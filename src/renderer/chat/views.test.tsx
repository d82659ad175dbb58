import { useState } from 'react';
import { describe, expect, it, vi } from 'vitest';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { ContextLoadedCard, ContextUsageBar } from './insights/ContextLoadedCard.tsx';
import { useInsightsContext } from './insights/insightsContext.ts';
import { InsightsPanel } from './insights/InsightsPanel.tsx';
import { InsightsProvider } from './insights/InsightsProvider.tsx';
import { initialTraceState, type PlanStep, type ToolCallEntry } from './model/activity/activityState.ts';
import { groupCalls } from './model/narration/getGroupNarration.ts';
import { DocumentLifecycleCard, type DocumentLifecycleResult } from './results/DocumentLifecycleCard.tsx';
import { KeyValueResult } from './results/KeyValueResult.tsx';
import { tokenize } from './results/SqlHighlight.tsx';
import { ToolOutputPreview } from './results/ToolOutputPreview.tsx';
import { ActionLine } from './thread/ActionLine.tsx';
import { PlanCard } from './tools/PlanCard.tsx';
import { ToolCallCard, ToolCallGroupCard } from './tools/ToolCallCard.tsx';

/** What is read from the top to the bottom. */
const read = (root: Element) => (root as HTMLElement).innerText.split(/\s*\n\s*/).filter(Boolean);

async function open(content: React.ReactNode) {
  const { screen } = await renderInWindow(<main>{content}</main>);
  const main = screen.container.querySelector('main')!;
  main.querySelector<HTMLElement>('button[aria-expanded=false]')?.click();
  await vi.waitFor(() => expect(main.querySelector('button[aria-expanded=false]:first-child')).toBeNull());
  return { screen, main };
}

describe('a tool call', () => {
  it.each<[string, Partial<React.ComponentProps<typeof ToolCallCard>>, string[]]>([
    ['nothing to see', {}, ['t']],
    [
      'its number and summary',
      { label: 'Save', entityName: 'Prices', index: 2, summary: 'kept', input: { a: 1 } },
      ['2. Save: "Prices" — kept', 'Input:', 'A: 1'],
    ],
    [
      'a query before everything else',
      { input: { query: ' select 1 ', limit: 5, x: [] } },
      ['t', 'Query:', 'select 1'],
    ],
    [
      'a larger input as data',
      { input: { a: 1, b: 2, c: 3 } },
      ['t', 'Input:', '{', '"a": 1,', '"b": 2,', '"c": 3', '}'],
    ],
    [
      'a transaction',
      { input: { Line: [{ Amount: 5, Description: 'Bolts' }] }, name: 'create_purchase' },
      ['create_purchase', 'Input:', 'Expense', '$5.00', 'Bolts', '$5.00'],
    ],
    ['why it failed', { status: 'error', errorMessage: 'No answer' }, ['t', 'Error:', 'No answer']],
    [
      'a drafted section in place of its data',
      { result: { subType: 'section_drafted', id: '1', sectionTitle: 'Scope' } },
      ['t', 'Drafted: Scope', 'Open'],
    ],
    [
      'a saved document',
      { name: 'output_artifact', result: { id: '1' } },
      ['output_artifact', 'Result:', 'Id\t1', 'Show raw JSON', 'Open artifact'],
    ],
  ])('shows %s', async (_, props, lines) => {
    const { main } = await open(<ToolCallCard name="t" status="done" {...props} />);
    expect(read(main)).toEqual(lines);
    expect(accessibilityFindings(main)).toEqual([]);
  });

  it('is not shown as failed when the owner declined it', async () => {
    const toolCall = {
      tool: 'output',
      input: { kind: 'hook', payload: { name: 'Weekly digest' } },
      status: 'error',
      declined: true,
    } as const;
    const { screen } = await renderInWindow(
      <>
        <ActionLine toolCall={toolCall} />
        <ToolCallCard {...toolCall} name={toolCall.tool} />
      </>,
    );
    await expect.element(screen.getByText('You declined Create: Weekly digest')).toBeVisible();
    await expect.element(screen.getByRole('img', { name: 'You declined' })).toBeVisible();
    await expect.element(screen.getByRole('img', { name: 'Failed' })).not.toBeInTheDocument();
  });

  it('says how many more of them wait behind the one that the owner is asked about', async () => {
    const mail = (status: ToolCallEntry['status']) => ({ tool: 'send_email', status });
    const group = groupCalls('send_email', [
      mail('done'),
      mail('running'),
      mail('requested'),
      mail('requested'),
    ]);
    const { screen } = await renderInWindow(<ActionLine toolCall={group} waitsFor="approval" />);
    await expect.element(screen.getByText('Next: Send email ×2')).toBeVisible();
  });

  it('shows calls of one tool in one line', async () => {
    const call = (status: ToolCallEntry['status']) => ({ tool: 'web_search', status });
    const group = groupCalls('web_search', [call('done'), call('error'), call('requested')]);
    const { main } = await open(<ToolCallGroupCard group={group} />);
    expect(read(main)).toEqual([
      'Web search x3 — 1 succeeded, 1 failed, 1 running',
      '1. Web search',
      '2. Web search',
      '3. Web search',
    ]);
  });
});

it('opens a step of the plan when its turn comes, and leaves it to the owner after that', async () => {
  const calls = ['browser_click', 'web_search', 'browser_type', 'fetch_web'].map((tool) => ({
    tool,
    status: 'done' as const,
  }));
  const Plan = () => {
    const [status, setStatus] = useState<PlanStep['status']>('pending');
    return (
      <>
        <PlanCard
          plan={[
            { name: 'Search', status, toolCalls: calls },
            { name: 'Report', status: 'pending', toolCalls: [] },
          ]}
        />
        <button type="button" onClick={() => setStatus(status === 'pending' ? 'active' : 'done')}>
          Go on
        </button>
      </>
    );
  };
  const { screen } = await renderInWindow(<Plan />);
  const detail = screen.getByText('2 browser actions, listed under Tools');
  await expect.element(screen.getByRole('button', { name: /2\. Report/ })).toBeDisabled();
  await expect.element(detail).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'Go on' }).click();
  await expect.element(detail).toBeVisible();
  await screen.getByRole('button', { name: 'Go on' }).click();
  await expect.element(screen.getByText('4 calls')).toBeVisible();
  await expect.element(detail).toBeVisible();
  await screen.getByRole('button', { name: /1\. Search/ }).click();
  await expect.element(detail).not.toBeInTheDocument();
});

it('follows its owner when a section is controlled', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>();
  const { screen } = await renderInWindow(
    <Disclosure label={(isOpen) => (isOpen ? 'Hide' : 'Show')} open={false} onOpenChange={onOpenChange}>
      Inside
    </Disclosure>,
  );
  await screen.getByRole('button', { name: 'Show' }).click();
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(true);
  await expect.element(screen.getByText('Inside')).not.toBeInTheDocument();
});

describe('a result', () => {
  it.each<[string, unknown, string[]]>([
    [
      'hits',
      { results: [{ title: 'A', url: 'https://a.example' }, { snippet: 'b' }] },
      ['2 results', '1.', 'A', '2.', 'b', 'Show raw JSON'],
    ],
    ['rows', [{ unit_price: 1200 }, { unit_price: 3 }], ['Unit price', '$1,200.00', '3', 'Show raw JSON']],
    ['words', 'Sent.', ['Sent.', 'Show raw JSON']],
    ['only data', 5, ['5']],
  ])('shows %s', async (_, value, lines) => {
    const { screen } = await renderInWindow(<ToolOutputPreview value={value} />);
    expect(read(screen.container.firstElementChild!)).toEqual(lines);
  });

  it('shows the data behind it on request, or always', async () => {
    const { screen } = await renderInWindow(<ToolOutputPreview value={{ a: 1 }} />);
    await screen.getByRole('button', { name: 'Show raw JSON' }).click();
    await expect.element(screen.getByText(/"a": 1/)).toBeVisible();
    await screen.getByRole('button', { name: 'Hide raw JSON' }).click();
    await expect.element(screen.getByText(/"a": 1/)).not.toBeInTheDocument();
    const always = await renderInWindow(<ToolOutputPreview value={{ a: 1 }} hideRawWhenStructured={false} />);
    expect(read(always.screen.container.firstElementChild!)).toEqual(['A\t1', '{', '"a": 1', '}']);
  });

  it('writes members for people and links only to web pages', async () => {
    const members = {
      none: null,
      paid: false,
      page: 'https://a.example/x',
      script: 'javascript:alert(1)',
      empty: [],
      tags: ['a', 1],
      rows: [{}, {}],
      json: { a: 'x'.repeat(142) },
      long: { a: 'x'.repeat(200) },
    };
    const entries = Object.entries(members).map(([key, value]) => ({ key, value }));
    const { screen } = await renderInWindow(<KeyValueResult entries={entries} />);
    const cells = [...screen.container.querySelectorAll('td')].map((cell) => cell.textContent);
    expect(cells).toEqual([
      '—',
      'No',
      'https://a.example/x',
      'javascript:alert(1)',
      'Empty list',
      'a, 1',
      '2 items',
      `{"a":"${'x'.repeat(142)}"}`,
      `{"a":"${'x'.repeat(144)}…`,
    ]);
    expect([...screen.container.querySelectorAll('a')].map((link) => [link.href, link.rel])).toEqual([
      ['https://a.example/x', 'noopener noreferrer'],
    ]);
  });

  it('orders the sections of an outline, and shows nothing for a result that it does not know', async () => {
    const section = (order: number, status = 'drafted') => ({
      id: `${order}`,
      title: `S${order}`,
      status,
      order,
    });
    const outline = { sections: [section(2), section(0, 'lost'), section(1)] };
    const { screen } = await renderInWindow(
      <DocumentLifecycleCard data={{ subType: 'document_outline', id: '1', name: 'Quote', outline }} />,
    );
    const lines = [...screen.container.querySelectorAll('li')].map((line) => line.textContent);
    expect(lines).toEqual(['1.S0', '2.S1', '3.S2']);
    await expect.element(screen.getByRole('img', { name: 'Pending' })).toBeVisible();
    const other = { subType: 'other', id: '1' } as unknown as DocumentLifecycleResult;
    const { screen: nothing } = await renderInWindow(<DocumentLifecycleCard data={other} />);
    expect(nothing.container.querySelector('section > h4')).toBeNull();
  });

  it('takes a query apart without losing any of it', () => {
    const sql = "SELECT a, 'it''s' /* x */ FROM t1 WHERE b >= 1.5 -- end\n AND \"c\" = 'open";
    const tokens = tokenize(sql);
    expect(tokens.map(({ text }) => text).join('')).toBe(sql);
    expect(tokens.filter(({ type }) => type === 'keyword').map(({ text }) => text)).toEqual([
      'SELECT',
      'FROM',
      'WHERE',
      'AND',
    ]);
    expect(tokens.filter(({ type }) => type === 'string').map(({ text }) => text)).toEqual([
      "'it''s'",
      '"c"',
      "'open",
    ]);
  });
});

describe('what an agent had in view', () => {
  const item = (kind: string, more: Partial<LoadedContextItem> = {}): LoadedContextItem => ({
    kind,
    name: kind,
    activation: 'smart',
    ...more,
  });

  it.each([
    [
      [item('context_file', { activation: 'always' })],
      ['1 context item loaded', '1 always', 'context_file', 'Linked'],
    ],
    [
      [
        item('artifact'),
        item('memory', { score: 0.876, reason: 'recent' }),
        item('agent_memory', { activation: 'always', reason: 'semantic' }),
      ],
      [
        '3 context items loaded (2 memories)',
        '1 always, 2 smart',
        'Memories (1)',
        'memory',
        'Recent',
        'Cited',
        '88%',
        "The agent's memories (1)",
        'agent_memory',
        'Semantic',
        'Documents (1)',
        'artifact',
        'Smart',
      ],
    ],
  ])('is listed by kind: %#', async (items, lines) => {
    const { main } = await open(<ContextLoadedCard items={items} citedNames={new Set(['memory'])} />);
    expect(read(main)).toEqual(lines);
  });

  it.each([
    [150_000, 100_000, '100%'],
    [12_400, 100_000, '12%'],
    [5, 0, ''],
  ])('takes %i of %i', async (tokenCount, budget, shown) => {
    const { screen } = await renderInWindow(<ContextUsageBar {...{ tokenCount, budget }} />);
    expect(screen.container.textContent).toContain(shown && `Context:${shown}`);
    expect(screen.container.querySelector('progress') !== null).toBe(budget > 0);
  });

  it('opens for one reply, and for the latest one otherwise', async () => {
    const reply = (id: string, tool: string) => ({
      id,
      role: 'assistant',
      traceState: { ...initialTraceState, toolCalls: [{ tool, status: 'done' as const }] },
    });
    const Opener = () => {
      const { openTab } = useInsightsContext();
      return (
        <>
          <button type="button" onClick={() => openTab('tools', 'first')}>
            First
          </button>
          <button type="button" onClick={() => openTab('tools')}>
            Latest
          </button>
        </>
      );
    };
    const { screen } = await renderInWindow(
      <InsightsProvider
        messages={[reply('first', 'web_search'), reply('second', 'fetch_web')]}
        liveTraceState={initialTraceState}
        isStreaming={false}
      >
        <Opener />
        <InsightsPanel variant="sheet" contextTokens={0} contextBudget={0} />
      </InsightsProvider>,
    );
    const panel = screen.getByRole('dialog', { name: 'Reasoning' });
    await screen.getByRole('button', { name: 'First' }).click();
    await expect.element(panel.getByText('1. Web search')).toBeVisible();
    expect(accessibilityFindings(document.body)).toEqual([]);
    await panel.getByRole('button', { name: 'Close' }).click();
    await screen.getByRole('button', { name: 'Latest' }).click();
    await expect.element(panel.getByText('1. Read web page')).toBeVisible();
  });
});
