/*
 * Two browser tests run sourced claims against a main process whose answers are scripted through
 * `renderInWindow`. The first mounts a whole editor inside `ClaimContainer`, then refreshes,
 * removes and restores claims while `stored` follows the text that the editor emits. The second
 * draws bare surfaces on fake timers to pin down how absent claims are looked for. In both,
 * `main.answer` swaps an answer midway, so its place among the clicks matters.
 */
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { blockSelfText, parseDocumentJson } from '#shared/documents/index.ts';
import type { SourcedClaimRecord } from '#shared/schemas/sourcedClaim.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DocumentEditor } from '../editor/DocumentEditor.tsx';
import { ClaimContainer, useEnsureClaimLoaded } from './ClaimContainer.tsx';
import { upsertClaim, useSourcedClaim } from './claimStore.ts';

/**
 * `more` is spread last, so a test names just the fields it depends on and the rest describes a
 * verified inline value without evidence.
 */
const claim = (
  containerId: string,
  id: string,
  more: Partial<SourcedClaimRecord> = {},
): SourcedClaimRecord => ({
  id,
  workspaceId: 'w',
  containerType: 'artifact',
  containerId,
  anchor: {},
  claimType: 'computed_value',
  renderKind: 'inline',
  textSnapshot: '',
  status: 'verified',
  sourceRefs: [],
  evidence: [],
  lastVerifiedAt: null,
  lastError: null,
  createdAt: '',
  updatedAt: '',
  ...more,
});
const worth = (lastValue: unknown) => ({
  computedValuePayload: { sourceType: 'duckdb', sourceId: 'orders', lastValue },
});
const words = (text: string) => ({ type: 'text', text, styles: {} });
const warningOf = (counts: string) =>
  `This document has unreliable sourced claims — ${counts}. Refresh or audit before sharing.`;
const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();

test('claims are refreshed, and removed at any depth, and the warning counts those that still stand', async () => {
  // The narrative claim wraps words of its own, while the chip and the table carry nothing but an
  // id and draw their content from the record.
  const passage = { type: 'sourcedClaimNarrative', props: { id: 'c-rent' }, content: [words('Rent stays')] };
  const chip = { type: 'sourcedClaimInline', props: { id: 'c-total' } };
  const nested = { id: 'b', type: 'bulletListItem', content: [passage, words(' at '), chip, words('.')] };
  const table = { id: 't', type: 'sourcedClaimBlock', props: { id: 'c-table' } };
  const blocks = [{ id: 'a', type: 'bulletListItem', content: [words('Costs')], children: [nested] }, table];
  // Assigned again inside `onChange`, so the assertions read the text that a host would save.
  let stored = JSON.stringify({ schemaVersion: 1, blocks });
  function Page() {
    const [content, setContent] = useState(stored);
    return (
      <ClaimContainer type="artifact" id="quote" content={content}>
        <DocumentEditor isEditable content={content} onChange={(text) => setContent((stored = text))} />
      </ClaimContainer>
    );
  }
  // Both answers hold the same ids, and just the status and value of `c-total` differ.
  // `c-unplaced` has failed but stands nowhere in the document, so the expected warning, "1 out of
  // date, 1 assumption", leaves it out.
  const listing = (status: string, value: number) => [
    claim('quote', 'c-total', { status, ...worth(value) }),
    claim('quote', 'c-rent', { claimType: 'assumption', renderKind: 'text_span' }),
    claim('quote', 'c-table', { renderKind: 'block_table', ...worth([{ item: 'Brass', year: 2026 }]) }),
    claim('quote', 'c-unplaced', { status: 'error' }),
  ];
  // Put in before any listing, it must not stand for the whole container.
  upsertClaim(listing('stale', 30)[0]!);
  const { main } = await renderInWindow(<Page />, {
    answers: {
      'sourcedClaims.listForContainer': () => listing('stale', 30),
      'sourcedClaims.refreshContainer': () => listing('verified', 45),
    },
  });
  // Matches the opening words alone, so the locator still finds the warning after its counts
  // change.
  const warning = page.getByText(/^This document has unreliable/);
  await expect.element(warning).toHaveTextContent(warningOf('1 out of date, 1 assumption'));
  await expect.element(page.getByRole('cell', { name: '2026' })).toBeVisible();
  await press('Refresh');
  await expect.element(warning).toHaveTextContent(warningOf('1 assumption'));
  // From here a listing agrees with the refresh. With the old answer, a reload would bring back
  // the stale 30.
  main.answer('sourcedClaims.listForContainer', () => listing('verified', 45));

  // The names belong to the chip, the passage and the table, in that order. The first two sit in a
  // nested list item, the last at the top level.
  for (const name of ['45', 'Rent stays: Inspect assumption provenance', 'Source']) {
    await press(name);
    await press('Remove');
  }
  await expect.element(warning).not.toBeInTheDocument();
  expect(stored).not.toContain('sourcedClaim');
  // Removing the passage keeps its words and removing the chip leaves nothing: "Rent stays" + " at
  // " + "" + "." gives "Rent stays at .".
  expect(blockSelfText(parseDocumentJson(stored).blocks[0]!.children[0]!)).toBe('Rent stays at .');

  await page.getByText('Costs').click();
  // Three undo steps for three removals. The chip went first and so comes back last, which makes
  // its button proof that all three were undone.
  await userEvent.keyboard('{ControlOrMeta>}zzz{/ControlOrMeta}');
  await expect.element(page.getByRole('button', { name: '45' })).toBeVisible();
});

test('absent claims share their reloads, are given up on, and are found by a retry', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // Registered before anything can fail, so the real timers return even when an assertion throws.
  onTestFinished(() => void vi.useRealTimers());
  function Surface({ id }: { id: string }) {
    const found = useSourcedClaim(id);
    const { retriesExhausted, retry } = useEnsureClaimLoaded(id, found);
    return (
      <button
        onClick={retry}
      >{`${id} ${found?.status ?? (retriesExhausted ? 'missing' : 'waiting')}`}</button>
    );
  }
  const { main } = await renderInWindow(
    <ClaimContainer type="artifact" id="late" content="">
      {['a', 'b', 'c'].map((id) => (
        <Surface key={id} id={id} />
      ))}
    </ClaimContainer>,
    { answers: { 'sourcedClaims.listForContainer': () => [] } },
  );
  await vi.advanceTimersByTimeAsync(1000);
  // Three claims are absent, yet a second brings two listings in all, not a reload for each claim.
  expect(main.calls.filter(({ path }) => path === 'sourcedClaims.listForContainer')).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();

  main.answer('sourcedClaims.listForContainer', () => [claim('late', 'a')]);
  await expect.element(page.getByText('a missing')).toBeVisible();
  // Just the date is faked this time, a minute ahead. Timeouts run for real while the page is
  // clicked.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  await press('a missing');
  await expect.element(page.getByText('a verified')).toBeVisible();
  // The retry's listing holds `a` alone, so finding it must not change what `b` shows.
  await expect.element(page.getByText('b missing')).toBeVisible();
});
