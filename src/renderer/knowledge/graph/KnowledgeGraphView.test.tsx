/*
 * Checks in a browser the messages that end a build, and that keyboard selection and the type
 * filter work together, all on faked procedure answers.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { KnowledgeGraphView } from './KnowledgeGraphView.tsx';

/**
 * Answers given by a test override the empty defaults, so each test names only what it needs.
 */
const show = (answers: Record<string, () => unknown>) =>
  renderInWindow(
    <div className="flex h-150 w-200 flex-col">
      <KnowledgeGraphView workspaceId="w" />
    </div>,
    {
      answers: {
        'knowledge.getGraph': () => ({ entities: [], edges: [] }),
        'knowledge.listClaims': () => [],
        ...answers,
      },
    },
  );

const nothing = { processed: 0, failed: 0, entitiesCreated: 0, claimsCreated: 0, wikiPagesCreated: 0 };

test.each([
  [{ outcome: 'no_model' }, /Configure an AI model to enable/],
  [{ outcome: 'over_budget' }, /budget is spent/],
  [{ outcome: 'failed', failed: 2 }, /could not read your knowledge/],
  [{ outcome: 'up_to_date' }, /Nothing new to read/],
  [
    { outcome: 'built', entitiesCreated: 2, consolidationDropped: 1 },
    /2 entities \(1 merged\/dropped\), 0 claims/,
  ],
])('a build that ends with %j says so', async (result, text) => {
  // Empty stats mean nothing is pending or building, so the screen with the build button shows
  // instead of the mapping one.
  await show({ 'knowledge.getStats': () => ({}), 'knowledge.buildGraph': () => ({ ...nothing, ...result }) });
  await page.getByRole('button', { name: 'Build Knowledge Graph' }).click();
  await expect.element(page.getByText(text).first()).toBeVisible();
});

test('a node is chosen by keyboard, and hiding its type closes its pane', async () => {
  const entities = [
    { id: 'a', canonicalName: 'Dana', type: 'person', confidence: 1 },
    { id: 'b', canonicalName: 'A name of 19 letter', type: 'bid_policy', confidence: 0.5 },
  ];
  await show({ 'knowledge.getGraph': () => ({ entities, edges: [] }) });
  // At 19 characters the label is cut to 16 and an ellipsis.
  await expect.element(page.getByText('A name of 19 let…')).toBeVisible();
  (page.getByRole('button', { name: 'Dana' }).element() as SVGElement).focus();
  // Left from the first node wraps to the last of the two, whose 0.5 shows as 50%.
  await userEvent.keyboard('{ArrowLeft}{Enter}');
  await expect.element(page.getByText(/50% confidence/)).toBeVisible();
  // The id stays selected but is no longer among the shown nodes, so the pane goes.
  await page.getByRole('button', { name: 'Bid Policy' }).click();
  await expect.element(page.getByRole('complementary')).not.toBeInTheDocument();
});
