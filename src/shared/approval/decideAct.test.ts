import { expect, test } from 'vitest';
import { decideAct, type Act, type Standing } from './decideAct.ts';

const READS: Act = { effect: 'external_read' };
const SAVES: Act = { effect: 'internal_write' };
const CHANGES: Act = { effect: 'external_write' };
const PAYS: Act = { effect: 'financial' };
const mail = (reaches: Act['reaches']): Act => ({ effect: 'external_send', reaches });

const here: Standing = { isOwnerHere: true, hasOutsideText: false };
const away: Standing = { ...here, isOwnerHere: false };
const marked = (standing: Standing): Standing => ({ ...standing, hasOutsideText: true });
const allowed = (standing: Standing, what: Standing['allowed']): Standing => ({ ...standing, allowed: what });
const room = (standing: Standing): Standing => ({ ...standing, isInRoom: true });

test.each<[string, Act, Standing, string]>([
  ['reading', READS, marked(away), 'do'],
  ['saving a document', SAVES, marked(away), 'do'],
  ['a change outside', CHANGES, here, 'ask'],
  ['a change outside at night', CHANGES, away, 'leave'],
  ['a change that is always allowed, at night', CHANGES, allowed(away, 'this_kind'), 'do'],
  ['what nobody describes', { effect: undefined }, here, 'ask'],
  ['a payment', PAYS, allowed(room(here), 'this_kind'), 'ask'],
  ['a payment that was approved to the cent, at night', PAYS, allowed(room(away), 'this_act'), 'do'],

  ['a mail to the owner at night', mail('only_the_owner'), marked(away), 'do'],
  ['a mail to a customer', mail('people_he_knows'), here, 'ask'],
  ['a mail to a customer, always allowed', mail('people_he_knows'), allowed(marked(here), 'this_kind'), 'do'],
  ['the same at night', mail('people_he_knows'), allowed(away, 'this_kind'), 'leave'],
  ['a mail to a new address, always allowed', mail('strangers'), allowed(room(here), 'this_kind'), 'ask'],
  ['a mail to a new address after "approve all"', mail('strangers'), allowed(here, 'everything'), 'do'],
  ['a post to a channel, always allowed, at night', mail('unnamed'), allowed(away, 'this_kind'), 'do'],

  ['a new job', { ...SAVES, setsUp: 'something_new' }, here, 'do'],
  [
    'a new job after a mail was read',
    { ...SAVES, setsUp: 'something_new' },
    allowed(marked(here), 'everything'),
    'ask',
  ],
  ['a new job after a mail was read, at night', { ...SAVES, setsUp: 'something_new' }, marked(away), 'leave'],
  ['a changed workflow', { ...SAVES, setsUp: 'a_change' }, allowed(here, 'everything'), 'ask'],
  ['an address of its own making', { ...READS, tellsAWebsite: true }, here, 'do'],
  ['the same after a page was read', { ...READS, tellsAWebsite: true }, marked(here), 'ask'],
  ['the same at night', { ...READS, tellsAWebsite: true }, allowed(marked(away), 'this_kind'), 'leave'],
  [
    'a repetition without a known end',
    { ...CHANGES, asksEachTime: true },
    allowed(here, 'everything'),
    'ask',
  ],
])('%s', (_, act, standing, answer) => {
  expect(decideAct(act, standing).answer).toBe(answer);
});

test('only what may be repeated unseen can be allowed for good', () => {
  const mayStand = (act: Act, standing: Standing) => decideAct(act, standing).mayStand;
  expect([mayStand(CHANGES, room(here)), mayStand(PAYS, room(here))]).toEqual([true, false]);
  expect(mayStand(mail('strangers'), here)).toBe(false);
});
