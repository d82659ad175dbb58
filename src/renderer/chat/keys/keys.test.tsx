import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { ApiKeyButton } from './ApiKeyDialog.tsx';

it('takes a key that works, and says so when the provider refuses it', async () => {
  const refused = () => {
    throw new Error('Anthropic did not accept this key. Copy it again, all of it.');
  };
  const { screen, main } = await renderInWindow(<ApiKeyButton />, {
    answers: { 'settings.tryApiKey': refused },
  });
  await screen.getByRole('button', { name: 'Enter a key' }).click();
  const key = screen.getByLabelText('Key');
  await expect.element(key).toHaveFocus();
  expect(accessibilityFindings(document.body)).toEqual([]);
  await userEvent.keyboard('sk-half{Enter}');
  await expect.element(screen.getByRole('alert')).toMatchTextContent(/Anthropic did not accept this key/);

  main.answer('settings.tryApiKey', () => ({ ok: true, latencyMs: 1 }));
  await key.fill('sk-whole');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('Anthropic accepted your key')).toBeVisible();
  await expect.element(key).not.toBeInTheDocument();
  expect(main.calls.findLast(({ path }) => path === 'settings.tryApiKey')?.input).toEqual({
    provider: 'anthropic',
    key: 'sk-whole',
  });
});
