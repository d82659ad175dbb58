import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { ApiKeyButton } from './ApiKeyDialog.tsx';

it('keeps a key that works, and none that the provider refuses', async () => {
  const refused = {
    ok: false,
    latencyMs: 1,
    rejected: true,
    error: 'The saved API key was rejected as invalid. Re-paste it.',
  };
  const { screen, main } = await renderInWindow(<ApiKeyButton />, {
    answers: {
      'settings.setApiKey': () => ({ success: true }),
      'settings.testApiKey': () => refused,
      'settings.deleteApiKey': () => ({ success: true }),
    },
  });
  const kept = () =>
    main.calls.flatMap(({ path, input }) => (/(set|delete)ApiKey/.test(path) ? [[path, input]] : []));
  await screen.getByRole('button', { name: 'Enter a key' }).click();
  const key = screen.getByLabelText('Key');
  await expect.element(key).toHaveFocus();
  expect(accessibilityFindings(document.body)).toEqual([]);
  await userEvent.keyboard('sk-half{Enter}');
  await expect.element(screen.getByRole('alert')).toMatchTextContent(/Anthropic did not accept this key/);
  expect(kept().at(-1)).toEqual(['settings.deleteApiKey', { provider: 'anthropic' }]);

  main.answer('settings.testApiKey', () => ({ ok: true, latencyMs: 1 }));
  await key.fill('sk-whole');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('Anthropic accepted your key')).toBeVisible();
  await expect.element(key).not.toBeInTheDocument();
  expect(kept().at(-1)).toEqual(['settings.setApiKey', { provider: 'anthropic', key: 'sk-whole' }]);
});
