/*
 * Starts the app with a locked keychain, checks that the window says so, then unlocks it and
 * expects both the setup screen and the stored key.
 */
import { expect, onTestFinished, test } from 'vitest';
import { getApiKey } from '#main/models/index.ts';
import { expectAccessible } from '#tests/support/expectAccessible.ts';
import { testApp } from '#tests/support/testApp.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';

test('a keychain that takes its time is waited for in the window, and so is the work that needs it', async () => {
  const unlocked = Promise.withResolvers<void>();
  let isUnlocked = false;
  const { page, stop } = await testApp({
    env: { TAVRIN_OFFLINE: '1', ANTHROPIC_API_KEY: 'offline-key' },
    keychain: {
      ...testKeychain(),
      // These are functions, so the app sees the change once the flag flips.
      isEncryptionAvailable: () => isUnlocked,
      isLocked: () => !isUnlocked,
      ready: unlocked.promise,
      close: unlocked.resolve,
    },
  });
  onTestFinished(stop);
  await page.locator('::-p-text(Waiting for your keychain)').wait();
  await expectAccessible(page);

  // The flag changes before the promise resolves, so whoever was waiting finds the keychain open.
  isUnlocked = true;
  unlocked.resolve();
  await page.locator('::-p-text(Set up on this computer)').wait();
  // With the variable gone, the key can only come from the store.
  delete process.env.ANTHROPIC_API_KEY;
  expect(getApiKey('anthropic')).toBe('offline-key');
});
