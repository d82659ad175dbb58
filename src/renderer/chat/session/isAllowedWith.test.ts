/*
 * Checks, for pairs of cards, whether allowing everything on the first also answers the second.
 */
import { expect, test } from 'vitest';
import { isAllowedWith } from './usePanels.ts';

/**
 * The effect serves as the input id too. Further props are spread beside `known`, which is how one
 * case gets its forceConfirm.
 */
const card = (effect: string, props: object = {}) => ({
  panelType: 'tool_approval',
  inputId: effect,
  props: { known: { effect }, ...props },
});

// Order matters in each pair: the card already allowed comes first, the one that follows second.
test.each([
  ['another change', card('external_write'), card('external_write'), true],
  ['a file that is replaced', card('external_write'), card('destructive'), false],
  ['one more of them', card('destructive'), card('destructive'), true],
  ['what is asked each time', card('destructive'), card('financial', { forceConfirm: true }), false],
  ['a question', card('destructive'), { ...card(''), panelType: 'ask_user' }, false],
])('whoever allows everything on a card is not asked about %s: %o, %o, %s', (_, allowed, next, isAllowed) => {
  expect(isAllowedWith(allowed, next)).toBe(isAllowed);
});
