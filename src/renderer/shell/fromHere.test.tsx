/*
 * Tests where an owner ends up when slow work finishes: still on the page, gone to another, or in
 * another workspace. A small set of places stands in for the app, and its button takes hold of the
 * starting place when clicked. The work finishes only when the test calls `end`, so each test can
 * move the owner in between.
 */
import { Link, useLocation, useNavigate } from 'react-router';
import { expect, it } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { fromHere, type LeadOn } from './fromHere.ts';
import { useNotingShown } from './shownPlaces.ts';
import { useUIStore } from './uiStore.ts';

function Places({ finish }: { finish: (leadOn: LeadOn, open: () => void) => void }) {
  useNotingShown();
  const navigate = useNavigate();
  const { pathname, search } = useLocation();
  return (
    <>
      <output>{pathname + search}</output>
      <Link to="/documents?q=tax">Documents</Link>
      {pathname === '/wizard' && (
        <button type="button" onClick={() => finish(fromHere(), () => void navigate('/result'))}>
          Write it
        </button>
      )}
    </>
  );
}

async function begin() {
  // The click puts the finishing step into `end`. The arrow returned below reads the variable when
  // it is called, not when it is made.
  let end = () => {};
  const { screen } = await renderInWindow(
    <Places finish={(leadOn, open) => (end = () => void leadOn('Deck created', open))} />,
    { address: '/wizard' },
  );
  await screen.getByRole('button', { name: 'Write it' }).click();
  // The output element has the status role and shows path and query, so it serves as the address
  // bar.
  const isAt = (address: string) =>
    expect.element(screen.getByRole('status').first()).toMatchTextContent(address);
  return { screen, end: () => end(), isAt };
}

it('leads an owner who has stayed to what was made', async () => {
  const { end, isAt } = await begin();
  end();
  await isAt('/result');
});

it('lets an owner who has gone elsewhere stay there, with a way to what was made', async () => {
  const { screen, end, isAt } = await begin();
  await screen.getByRole('link', { name: 'Documents' }).click();
  await isAt('/documents?q=tax');
  end();
  await expect.element(screen.getByText('Deck created')).toBeVisible();
  await isAt('/documents?q=tax');
  // The button in the toast runs the same `open` that an owner who stayed would have had run at
  // once.
  await screen.getByRole('button', { name: 'Open' }).click();
  await isAt('/result');
});

it('offers no way into another workspace', async () => {
  const { screen, end, isAt } = await begin();
  // Only the workspace changes, not the address. That alone has to count as having left, and the
  // toast then comes without its button.
  useUIStore.getState().setActiveProjectId('another');
  end();
  await expect.element(screen.getByText('Deck created')).toBeVisible();
  expect(screen.getByRole('button', { name: 'Open' }).query()).toBeNull();
  await isAt('/wizard');
});
