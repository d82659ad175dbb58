/*
 * Saves, lists and removes website passwords against a test database and a test keychain, and
 * checks the text that tells agents about them. A sign-in lives in two places, a row in a setting
 * and a credential named after the website, so the tests look at both after a change.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { approveCredentialHost, getApprovedHosts, getNamedCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import {
  listBrowserSignIns,
  removeBrowserSignIn,
  savedSignInGuidance,
  saveBrowserSignIn,
} from './browserSignIns.ts';

useTestDatabase();
// What `provide` returns is run when the test finishes, so no keychain is carried over to the next
// one.
beforeEach(() => onTestFinished(provide(keychain, testKeychain())));

test('a password is kept for one website and named to agents, never shown', () => {
  const site = 'https://ann@Portal.example.com:8443/login?x=1';
  const first = saveBrowserSignIn({ site, username: ' ann ', password: 'old secret' });
  expect(first).toMatchObject({ site: 'portal.example.com', username: 'ann' });
  // Both saves lead to the same credential, because the address is reduced to its host. The second
  // save must drop this extra approval, or the new password could go to the other website too.
  approveCredentialHost('default', first.id, 'elsewhere.example', { source: 'user_approval' });
  const second = saveBrowserSignIn({
    site: 'portal.example.com',
    username: 'bob',
    password: 'new secret',
  });
  expect(listBrowserSignIns()).toEqual([second]);
  expect(getNamedCredential('default', second.id, 'password')).toBe('new secret');
  expect(getApprovedHosts('default', second.id)).toEqual(['portal.example.com']);

  expect(savedSignInGuidance()).toBe(
    `Saved sign-ins you may use: portal.example.com: sign in as bob; get the password with use_credential(name "${second.id}", field "password") and type the value you are given. Tavrin types it only on portal.example.com. If the page is not one of these websites, hand off to the person instead.`,
  );
});

// The bare website and the full credential name must both find the row and the password.
test.each(['portal.example.com', 'browser-sign-in-portal.example.com'])('%s is removed', (id) => {
  const { id: credential } = saveBrowserSignIn({
    site: 'portal.example.com',
    username: 'a',
    password: '12345678',
  });
  removeBrowserSignIn(id);
  expect(savedSignInGuidance()).toBeUndefined();
  expect(getNamedCredential('default', credential, 'password')).toBeNull();
});

// A blank website or username is refused before anything is written. The short password fails only
// inside the transaction, ahead of the list being written.
test.each([
  [{ site: ' ', username: 'a', password: '12345678' }, 'Enter the website, for example'],
  [{ site: 'a.example', username: ' ', password: '12345678' }, 'Enter the username or email'],
  [{ site: 'a.example', username: 'a', password: 'short' }, 'at least 8 characters'],
])('%j is refused and leaves nothing behind', (input, message) => {
  expect(() => saveBrowserSignIn(input)).toThrow(message);
  expect(listBrowserSignIns()).toEqual([]);
});

test('a broken list is an empty one', () => {
  upsertSetting('default', 'browser.savedSignIns', '{');
  expect(savedSignInGuidance()).toBeUndefined();
  // Rows are checked one by one: the number as a website drops the first, while the second stays
  // although it lacks `savedAt`, which falls back to an empty text.
  upsertSetting('default', 'browser.savedSignIns', '[{"site":1},{"site":"a.example","username":"ann"}]');
  expect(listBrowserSignIns()).toHaveLength(1);
});
