/*
 * Checks how the owner's identity is resolved and drawn, how an avatar is picked, and how the
 * profile form saves. The components run in a browser, and calls are answered by the functions
 * handed to renderInWindow. For the profile tests showProfile reads and writes one stored object,
 * so that a save shows up in the next fetch, and saved() lists what was sent.
 */
import { expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { avatarFromSeed, serializeAvatar, AVATAR_PALETTES } from '#shared/avatars.ts';
import { AvatarPicker } from './AvatarPicker.tsx';
import { resolveUserIdentity } from './resolveUserIdentity.ts';
import { UserAvatarView } from './UserAvatarView.tsx';
import { UserProfileForm } from './UserProfileForm.tsx';

// The last row gives both a choice and an account: the choice wins, and the picture's address is
// left empty although there is one.
it.each([
  [{}, { kind: 'fallback', name: '', seed: 'you' }],
  [{ chosenName: ' Ada ' }, { kind: 'fallback', name: 'Ada', seed: 'Ada' }],
  [
    { accountName: 'A. Lovelace', accountAvatarUrl: 'https://a.test/a.png' },
    { kind: 'account_picture', name: 'A. Lovelace', avatarUrl: 'https://a.test/a.png' },
  ],
  [
    { chosenName: 'Ada', chosenAvatar: '🦉', accountName: 'A.', accountAvatarUrl: 'https://a.test/a.png' },
    { kind: 'chosen', name: 'Ada', avatar: '🦉', avatarUrl: '' },
  ],
])('%j appears as %j', (inputs, identity) => {
  // Rows name only the inputs they are about, over empty defaults, and toMatchObject ignores the
  // fields they leave out.
  expect(resolveUserIdentity({ chosenName: '', chosenAvatar: '', ...inputs })).toMatchObject(identity);
});

it('falls back to initials when the account’s picture does not load', async () => {
  // A data address that holds no image fails without any network.
  const identity = resolveUserIdentity({
    chosenName: '',
    chosenAvatar: '',
    accountName: 'Ada Byron King',
    accountAvatarUrl: 'data:image/png,broken',
  });
  const { screen } = await renderInWindow(<UserAvatarView identity={identity} />);
  // The initials are drawn by ::before from an attribute, so there is no text to look for. The
  // computed content carries its own quotes, hence '"AK"'.
  const drawn = () => getComputedStyle(screen.container.firstElementChild!, '::before').content;
  // Polled, because the picture has to fail first.
  await expect.poll(drawn).toBe('"AK"');
});

it('offers styles, colours and any emoji', async () => {
  const onSelect = vi.fn<(avatar: string) => void>();
  const { screen } = await renderInWindow(
    <AvatarPicker avatar={avatarFromSeed('Odile')} name="Odile" onSelect={onSelect} />,
  );
  const open = () => userEvent.click(screen.getByRole('button', { name: 'Choose an avatar for Odile' }));
  await open();
  await userEvent.click(screen.getByRole('button', { name: 'Glasses' }));
  // A style alone is not yet a choice.
  expect(onSelect).not.toHaveBeenCalled();
  await userEvent.click(screen.getByRole('button', { name: 'Tide' }));
  // Built from both clicks: the style 'glasses' and the palette at index 5. The test therefore
  // relies on 'Tide' being sixth in the list.
  expect(onSelect).toHaveBeenLastCalledWith(serializeAvatar('glasses', AVATAR_PALETTES[5].colors));

  // The choice closed the popover.
  await open();
  expect(accessibilityFindings(document.body)).toEqual([]);
  const field = screen.getByRole('textbox', { name: 'Or use an emoji' });
  await userEvent.fill(field, '  ');
  await expect.element(screen.getByRole('button', { name: 'Set' })).toBeDisabled();
  await userEvent.fill(field, ' 🤖 ');
  await userEvent.keyboard('{Enter}');
  expect(onSelect).toHaveBeenLastCalledWith('🤖');
});

async function showProfile(stored: { name: string; avatar: string }) {
  const user = { name: 'Ada Lovelace', avatarUrl: null };
  // The profile is answered with a copy, because a save changes stored in place and data already
  // handed out should not change with it.
  const window = await renderInWindow(<UserProfileForm />, {
    answers: {
      'settings.getUserProfile': () => ({ ...stored }),
      'settings.setUserProfile': (changes) => void Object.assign(stored, changes),
      'auth.getStatus': () => ({ tier: 'registered', user }),
    },
  });
  const saved = () =>
    window.main.calls.flatMap(({ path, input }) => (path === 'settings.setUserProfile' ? [input] : []));
  return { ...window, saved, name: window.screen.getByRole('textbox', { name: 'Your name' }) };
}

it('saves the owner’s name when they leave the field, and only a new one', async () => {
  const { screen, saved, name } = await showProfile({ name: 'Ada', avatar: '' });
  await expect.element(name).toHaveValue('Ada');
  // Trimmed, this equals the stored name, so leaving the field must send nothing; the list of
  // saves below starts with 'Countess'.
  await userEvent.fill(name, ' Ada ');
  await userEvent.keyboard('{Enter}');
  // Enter leaves the field, which is what commits it. The next text is typed only once that has
  // happened.
  await expect.element(name).not.toHaveFocus();
  await userEvent.fill(name, ' Countess  ');
  await expect.element(screen.getByText('Unsaved changes')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('Saved', { exact: true })).toBeVisible();
  await expect.element(name).toHaveValue('Countess');
  expect(saved()).toEqual([{ name: 'Countess' }]);

  await userEvent.click(screen.getByRole('button', { name: 'Reset to default' }));
  await expect.element(name).toHaveValue('');
  await expect.element(name).toHaveAttribute('placeholder', 'As in your account: Ada Lovelace');
  await expect.element(screen.getByRole('button', { name: 'Reset to default' })).not.toBeInTheDocument();
  expect(saved().at(-1)).toEqual({ name: '', avatar: '' });
});

it('keeps what was typed when saving fails, and saves it when the form closes', async () => {
  const { screen, main, saved, name } = await showProfile({ name: '', avatar: '' });
  // From here on saving fails. The error holds the same message twice, and the exact match below
  // wants it shown once.
  main.answer('settings.setUserProfile', () => {
    throw new Error('[{"message":"The name is too long"},{"message":"The name is too long"}]');
  });
  await userEvent.fill(name, 'Ada');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('The name is too long', { exact: true })).toBeVisible();
  await expect.element(name).toHaveValue('Ada');
  // No Enter this time, so only closing the form can send 'Ad'.
  await userEvent.fill(name, 'Ad');
  await screen.unmount();
  // The failed attempt counts as a call too, so both names are listed. Polled, since unmounting
  // does not wait for the save.
  await vi.waitFor(() => expect(saved()).toEqual([{ name: 'Ada' }, { name: 'Ad' }]));
});
