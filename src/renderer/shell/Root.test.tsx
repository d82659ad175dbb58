/*
 * Draws the whole window against answers given by the test, then checks the recorded calls to see
 * that a second draw asks nothing new.
 */
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { standInMain } from '#renderer/testing/standInMain.ts';
import { Root } from './Root.tsx';

test('the window starts at the login wall and asks for the account once, however often it is drawn', async () => {
  const methods = { google: false, github: false, thisComputer: true };
  const main = standInMain({ 'auth.getStatus': () => ({ tier: 'anonymous', user: null, methods }) });
  const screen = await render(<Root />);
  await expect.element(screen.getByRole('img', { name: 'Tavrin' })).toBeVisible();
  // Drawing again keeps the state of `Root`, so the same query cache already holds the answer.
  await screen.rerender(<Root />);
  await expect.element(screen.getByRole('button', { name: 'Set up on this computer' })).toBeVisible();
  expect(main.calls).toEqual([{ path: 'auth.getStatus', input: undefined }]);
});
