/*
 * Renders the price notice with the date faked as 2099 and waits for its text. The component takes
 * the date once, on its first render, so the real clock can come back before the wait.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { PriceAge } from './PriceAge.tsx';

afterEach(() => void vi.useRealTimers());

it('the window says when the prices behind its figures are old', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2099-01-01T12:00:00') });
  const { screen } = await renderInWindow(<PriceAge />);
  // Waiting for an element counts on a clock that goes.
  vi.useRealTimers();
  await expect.element(screen.getByText(/model prices that were sure until/)).toBeVisible();
});
