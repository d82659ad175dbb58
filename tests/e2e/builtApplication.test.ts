import { expect, test } from 'vitest';
import { builtTavrin, signIn } from '../support/builtTavrin.ts';

test('what `npm start` builds opens its window, and a new owner comes to Home', async () => {
  const tavrin = builtTavrin();
  try {
    const { page } = await tavrin.start('main', { TAVRIN_AUTO_CONNECT: '0' });
    await signIn(page);
    expect(new URL(page.url()).pathname).toBe('/');
    await page.waitForSelector('::-p-text(What should Tavrin find for you?)');
    await page.waitForSelector('[aria-label="What should get done?"]');
  } finally {
    await tavrin.remove();
  }
});
