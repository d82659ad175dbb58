/*
 * Pins the hashes, the face that a text gets from them, and how written avatars are read.
 */
import { expect, it } from 'vitest';
import { AVATAR_PALETTES, avatarFromSeed, hashText, parseAvatar, serializeAvatar } from './avatars.ts';

it('always gives a text the same face', () => {
  expect([hashText(''), hashText('a'), hashText('ä😀')]).toEqual([2166136261, 3826002220, 3800846462]);
  // 2166136261 leaves 1 when divided by 3, which is "fringe". A third of it, 722045420, leaves 2
  // when divided by 6, which is the third palette.
  expect(avatarFromSeed('')).toBe(serializeAvatar('fringe', AVATAR_PALETTES[2].colors));
  const faces = ['Odile', 'Suri', 'Bram', 'Teo', 'Zoë', '陈'].map(avatarFromSeed);
  expect(new Set(faces).size).toBeGreaterThan(3);
  for (const face of faces) expect(parseAvatar(face).type).toBe('generated');
});

it.each([
  [
    'avatar:beam:1,2,3,4,5:rest',
    { type: 'generated', style: 'beam', colors: ['#1', '#2', '#3', '#4', '#5'] },
  ],
  ['avatar:beam:1,2,3,4,5,6', { type: 'emoji' }],
  ['avatar:marble:1,2,3,4,5', { type: 'emoji' }],
  ['avatar:beam', { type: 'emoji' }],
  ['🦉', { type: 'emoji', emoji: '🦉' }],
])('reads %s', (text, parsed) => expect(parseAvatar(text)).toMatchObject(parsed));
